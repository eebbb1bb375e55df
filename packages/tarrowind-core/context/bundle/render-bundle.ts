import { type ResolvePayload, readPayload } from '@tarrowind/shared/app-records/resolve-payload.ts';
import { frameFor } from './frame.ts';
import { renderMarkdownForm } from './markdown-form.ts';
import { renderTaggedForm } from './tagged-form.ts';

/**
 * The text that a coding agent reads as its context for one turn: tagged for "claude-code", Markdown for every other
 * host. `compact` drops the header details and the replay hints. The size is the caller's to bound.
 */
export function renderBundle(payload: ResolvePayload, task: string, host: string, { compact = false } = {}): string {
  const sound = readPayload(payload);
  return bundleRenderer(sound, task, host, compact)(sound);
}

/**
 * `renderBundle` for trying out many selections from one payload that has passed `readPayload`.
 * A selection may differ from that payload in anything but its feature map, time and audit id.
 */
export function bundleRenderer(payload: ResolvePayload, task: string, host: string, compact: boolean) {
  const frame = frameFor(payload, task, compact);
  const renderForm = host === 'claude-code' ? renderTaggedForm : renderMarkdownForm;
  return (selection: ResolvePayload): string =>
    [...renderForm(selection, frame, { provenanceTokens: 0 }), ...frame.footer, ''].join('\n');
}
