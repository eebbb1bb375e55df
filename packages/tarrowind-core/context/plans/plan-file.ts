/** The name and the text of a plan's Markdown file: a heading, two marker comments and the body. */
import { isUtf8 } from 'node:buffer';
import { PLAN_KEY_PREFIX } from '../state/sync-state.ts';

/** The document that a file belongs to. */
export interface PlanBinding {
  documentId: string;
  projectId: string | null;
}

export interface PlanFile {
  title: string;
  body: string;
  status: string | undefined;
  binding: PlanBinding | undefined;
}

const SLUG_LENGTH = 48;
/** What some system reads as a separator, a drive or a stream, or refuses in a name. */
const UNFIT_FOR_A_NAME = /[\\/:*?"<>|\p{Cc}]/u;
const OPENING_HEADING = /^\s*#[ \t]+([^\n]*)\n*/;
const STATUS_MARKER = /<!--\s*vextal-plan-status:\s*([a-z_]+)\s*-->/;
const BINDING_MARKER = /<!--\s*vextal-binding:\s*doc=([0-9a-f-]+)\s+project=(\S+)\s*-->/i;
/** It stops at a "<" too, or a text full of unclosed markers would take minutes to read. */
const ANY_MARKER = /<!--\s*vextal-(?:plan-status|binding):[^<>]*-->\s*/gi;

/**
 * A plain file name, or undefined when the id would make it a path.
 *
 * @example planFileName('5e1f0c3a-7b42', 'Guest checkout!') // '5e1f0c3a-guest-checkout.md'
 */
export function planFileName(documentId: string, title: string): string | undefined {
  const prefix = documentId.slice(0, 8);
  if (UNFIT_FOR_A_NAME.test(prefix)) return undefined;
  const words = title.toLowerCase().match(/[a-z0-9]+/g) ?? ['plan'];
  return `${prefix}-${words.join('-').slice(0, SLUG_LENGTH)}.md`;
}

/** The file's key in the sync state. */
export function planKey(fileName: string): string {
  return PLAN_KEY_PREFIX + fileName;
}

export const NOT_UTF8 = 'it is not saved as UTF-8, so it stays here until it is';

/** Undefined for a file in another encoding: taken for UTF-8, it would be garbled here and wherever it is sent. */
export function decodePlan(contents: Buffer): string | undefined {
  return isUtf8(contents) && !contents.includes(0) ? contents.toString() : undefined;
}

/** The file for a plan of the service. A heading that opens the body gives way to the title if it says the same. */
export function renderPlanFile(title: string, body: string, status: string, binding: PlanBinding): string {
  const [opening = '', heading = ''] = OPENING_HEADING.exec(body) ?? [];
  const repeatsTitle = opening !== '' && heading.trim() === title.trim();
  return planText(title, repeatsTitle ? body.slice(opening.length).trimEnd() : body.trim(), status, binding);
}

export function parsePlanFile(text: string): PlanFile {
  const [firstLine = ''] = text.split('\n', 1);
  const rest = text.slice(firstLine.length);
  const [, documentId, project] = BINDING_MARKER.exec(rest) ?? [];
  return {
    title: firstLine.replace(/^\uFEFF?#/, '').trim() || '(untitled plan)',
    body: rest.replace(ANY_MARKER, '').trim(),
    status: STATUS_MARKER.exec(rest)?.[1],
    binding: documentId && project ? { documentId, projectId: project === 'none' ? null : project } : undefined,
  };
}

/** The same plan with exactly one binding marker, the given one. */
export function withBinding(text: string, binding: PlanBinding): string {
  const { title, body, status } = parsePlanFile(text);
  return planText(title, body, status, binding);
}

/** The text with the markers that another one of the same plan has. */
export function withMarkersOf(other: string, text: string): string {
  const { status, binding } = parsePlanFile(other);
  const { title, body } = parsePlanFile(text);
  return binding ? planText(title, body, status, binding) : text;
}

function planText(title: string, body: string, status: string | undefined, binding: PlanBinding): string {
  const statusLine = status === undefined ? '' : `<!-- vextal-plan-status: ${status} -->\n`;
  const bindingLine = `<!-- vextal-binding: doc=${binding.documentId} project=${binding.projectId ?? 'none'} -->\n`;
  return `# ${title}\n\n${statusLine}${bindingLine}\n${body}\n`;
}
