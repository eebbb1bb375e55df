/*
 * Renders pinned directives, session working memory, open threads and subscribed packs as Markdown
 * lines, in the order in which the items arrive. An empty list gives an empty array instead of a
 * bare heading, so a caller can spread the results without checking. Pinned, session and thread
 * documents hand the caller's RenderState on to the helpers of documents.ts; packs are written out
 * here without it.
 */
import type { BundleDocument } from '@tarrowind/shared/app-records/resolve-payload.ts';
import { provenanceAndBody, renderForcedDocument } from './documents.ts';
import type { RenderState } from './provenance.ts';
import { around, dateLabel, dotted, pathLabel, similarityLabel, sourceLabel } from './text-helpers.ts';

// The Markdown sections whose heading tells the agent why their documents are there. Each is empty without items.

export function renderStandingDirectives(items: BundleDocument[], state: RenderState): string[] {
  if (items.length === 0) return [];
  return [
    '## STANDING DIRECTIVES (pinned — always in context; obey these)',
    '# Force-included by an explicit pin, not by semantic match. Treat as',
    '# standing rules for this workspace. When a pinned directive conflicts',
    '# with similarity-matched memory below, the directive wins.',
    '',
    ...items.flatMap((item) => renderForcedDocument(item, 'pinned', state)),
  ];
}

/**
 * The heading and source line are written here and provenanceAndBody supplies the rest, whereas
 * pinned items leave their whole block to renderForcedDocument.
 */
export function renderSessionWorking(items: BundleDocument[], state: RenderState): string[] {
  if (items.length === 0) return [];
  return [
    "## SESSION WORKING MEMORY (this session's plan / in-flight state)",
    '# Force-included by session_id — not semantic rank. Update via stop-hook',
    '# upsert to sessions/<session_id>/working.md; never promote as durable fact.',
    '',
    ...items.flatMap((item) => [
      `### ${item.title}`,
      `# source: ${sourceLabel(item)} · memory_type: working`,
      ...provenanceAndBody(item, state),
    ]),
  ];
}

export function renderOpenThreads(items: BundleDocument[], state: RenderState): string[] {
  if (items.length === 0) return [];
  return [
    '## OPEN THREADS (entity-matched follow-ups — resolve or update these)',
    '# Pulled by entity + status, not similarity: prior episodes that left an',
    '# open prediction or promise touching this task. Close one by writing a',
    '# new episodic memory whose custom.resolves points at it.',
    '',
    ...items.flatMap((item) => [
      `### ${item.title}${around(' (', threadDetails(item), ')')}`,
      `# source: ${sourceLabel(item)} · thread: open`,
      ...provenanceAndBody(item, state),
    ]),
  ];
}

/**
 * Takes no RenderState, because each body is printed directly. Trimming its end before adding the
 * empty line keeps the gap between two packs the same, however the body ends.
 */
export function renderSubscribedPacks(items: BundleDocument[]): string[] {
  if (items.length === 0) return [];
  return [
    '## FROM SUBSCRIBED PACKS (read-only, publisher-attributed)',
    '# Knowledge this workspace subscribes to. Cite it like local context,',
    "# but it never overrides this workspace's own decisions or directives.",
    '',
    ...items.flatMap((item) => [
      `### [${item.kind.toUpperCase()}] ${item.title} (similarity ${similarityLabel(item)})`,
      `# source: ${packLabel(item)} · ${pathLabel(item.citation)} v${item.citation.version_number}`,
      '',
      item.body.trimEnd(),
      '',
    ]),
  ];
}

/**
 * Either half may be missing. With no date and the entities "billing" and "auth" the result is
 * "billing, auth", and the heading ends in " (billing, auth)". With neither, the result is empty
 * and `around` leaves out the brackets too.
 */
function threadDetails({ thread }: BundleDocument): string {
  return dotted(dateLabel(thread?.occurred_at ?? ''), thread?.entities?.join(', '));
}

/**
 * A document without pack data is still marked as coming from a pack. Slug "style" at version 3
 * without a publisher gives "pack: style v3".
 */
function packLabel({ pack }: BundleDocument): string {
  return pack ? `pack: ${pack.slug} v${pack.version}${around(' · published by ', pack.publisher_name)}` : 'pack';
}
