import type { BundleDocument, ResolvePayload } from '@tarrowind/shared/app-records/resolve-payload.ts';
import { bundleRenderer } from '../bundle/render-bundle.ts';

/** The UTF-8 bytes allowed for the body of a phase, without its envelope. */
export const HOOK_BODY_MAX_BYTES = 1840;

/** Ends a body that was cut. */
export const truncationMarker = '\n…[truncated]';

/** The body when nothing fits. */
export const CONTEXT_EXCEEDED = '# Context exceeded the safe hook envelope and was not delivered.';

/** A reduced payload and the documents in it that count as shown to the model. */
export interface Selection {
  payload: ResolvePayload;
  visibleDocumentIds: Set<string>;
}

export function fits(text: string, budget: number): boolean {
  return text.length <= budget && Buffer.byteLength(text) <= budget;
}

/** Renders selections from a payload in the form that the host's hook gets. */
export function hookRenderer(payload: ResolvePayload, task: string, host: string) {
  return bundleRenderer(payload, task, host, host === 'codex');
}

/**
 * The bytes that a document adds to a render at the least: every form writes its title and trimmed body, and no UTF-16
 * unit takes less than a byte. It lets a megabyte be refused without rendering it.
 */
export function leastBytes({ title, body }: BundleDocument): number {
  return title.length + body.trim().length;
}
