/** The project context that a run may rely on. It is made once and never refreshed: the journal's digests cover it. */

import type { ContextProvenance } from '@tarrowind/shared/agent/views/run-status.ts';
import type { ResolvePayload } from '@tarrowind/shared/app-records/resolve-payload.ts';
import { serviceNow } from '@tarrowind/shared/network/service-clock.ts';
import type { ContextDocument, ContextKind } from '../../run-context/context-document.ts';
import type { SavedRun } from '../run/run.ts';

export type Boundary = Pick<SavedRun, 'accountId' | 'projectId' | 'subject' | 'cwd'>;

export interface FrozenContext extends Boundary {
  context: ContextProvenance & { bundle: ResolvePayload };
  documents: ContextDocument[];
  /** Null when a model's run goes on without the service, to which it then reports nothing. */
  sessionId: string | null;
  /** The hosted resolver ran out of time for the optional context. */
  limitedEnrichment: boolean;
}

export function frozenContextKey(runId: string): string {
  return `context-run:${runId}`;
}

export function boundaryOf({ accountId, projectId, subject, cwd }: Boundary): Boundary {
  return { accountId, projectId, subject, cwd };
}

export function hasSameBoundary(a: Boundary, b: Boundary): boolean {
  return a.accountId === b.accountId && a.projectId === b.projectId && a.subject === b.subject && a.cwd === b.cwd;
}

/** Documents that were chosen here, the best match first, in the form that the hosted resolver gives. */
export function localBundle(documents: ContextDocument[], maxTokens: number): ResolvePayload {
  const items = (isWanted: (document: ContextDocument) => boolean) =>
    documents.filter(isWanted).map(({ id, kind, title, body, path, version, updatedAt }) => ({
      id,
      kind,
      title,
      body,
      similarity: 0,
      match_source: 'local',
      citation: { path, version_number: version, updated_at: updatedAt, author_id: null },
      component_id: null,
      component_name: null,
    }));
  const lane = (wanted: ContextKind) => items(({ kind, required }) => kind === wanted && !required);
  const [bestSkill = null, ...otherSkills] = lane('skill');
  return {
    bundle: {
      pinned: items(({ required }) => required),
      primary_skill: bestSkill,
      supporting_skills: otherSkills,
      memory: lane('memory'),
      goals: lane('goal'),
      schemas: lane('schema'),
      decisions: lane('decision'),
      brand_guidelines: null,
    },
    audit_id: 'local',
    active_component: null,
    resolved_at: new Date(serviceNow()).toISOString(),
    token_budget: { limit: maxTokens, used: 0, truncated: false },
  };
}
