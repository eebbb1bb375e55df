/** A document as a run may rely on it: one exact version, read back from the service. */

import type { SourceCurrency } from './source-currency.ts';
import type { TaskOriginSummary } from './task-origin.ts';

export const CONTEXT_KINDS = ['memory', 'skill', 'goal', 'schema', 'decision'] as const;
export type ContextKind = (typeof CONTEXT_KINDS)[number];

export const MAX_CONTEXT_DOCUMENTS = 256;
export const MAX_CONTEXT_BYTES = 8_000_000;

export interface ContextDocument {
  id: string;
  versionId: string;
  kind: ContextKind;
  title: string;
  body: string;
  path: string | null;
  version: number;
  updatedAt: string;
  /** Required or pinned: the task does not run without it. */
  required: boolean;
  /** A background note: material to consult, not an instruction. */
  referenceOnly?: boolean;
  taskOrigin?: TaskOriginSummary;
  sourceCurrency?: SourceCurrency;
}
