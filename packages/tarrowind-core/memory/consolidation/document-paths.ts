/** The paths at which the service takes a project's notes, plans and skills. */

const LONGEST_PATH = 256;

export function isNoteDocumentPath(path: string): boolean {
  return hasForm(path, /^memory\/[A-Za-z0-9][\w.-]*\.md$/);
}

export function isPlanDocumentPath(path: string): boolean {
  return hasForm(path, /^plans\/[A-Za-z0-9][\w.-]*\.md$/);
}

export function isSkillDocumentPath(path: string): boolean {
  return hasForm(path, /^skills\/[A-Za-z0-9][\w.-]*\/SKILL\.md$/);
}

function hasForm(path: string, form: RegExp): boolean {
  return path.length <= LONGEST_PATH && !path.includes('..') && form.test(path);
}
