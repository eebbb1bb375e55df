/** What we write around the documents of others, for hooks and for tasks. */
const ENCLOSING_ELEMENTS = [
  'vextal-resolved-context',
  'project-context',
  'vextal_context',
  'required_core',
  'required_item',
  'standing_directives',
  'directive',
  'session_working',
  'working_memory',
  'open_threads',
  'open_thread',
  'pack_context',
  'pack_item',
  'claim_guardrails',
  'approved_claim',
  'blocked_claim',
  'competitor_fact',
  'brand_guidelines',
  'guidelines',
  'primary_skill',
  'supporting_skills',
  'skill',
  'goals',
  'goal',
  'decisions',
  'decision',
  'schemas',
  'schema',
  'memory',
  'fact',
] as const;

export type EnclosingElement = (typeof ENCLOSING_ELEMENTS)[number];

const names = new Set<string>(ENCLOSING_ELEMENTS.map(plainName));

/** A model reads over spaces, and over what is not drawn at all. */
const CLOSING_TAG =
  /<(?=[\s\p{Default_Ignorable_Code_Point}]*\/[\s\p{Default_Ignorable_Code_Point}]*([\w\-\p{Default_Ignorable_Code_Point}]+))/gu;

/** The text, unable to end the element around it and go on in the voice of the user or of another document. */
export function keptInside(text: string): string {
  if (!text.includes('<')) return text;
  return text.replace(CLOSING_TAG, (bracket, name: string) => (names.has(plainName(name)) ? '&lt;' : bracket));
}

function plainName(name: string): string {
  return name
    .replace(/[^\w-]/g, '')
    .replace(/-/g, '_')
    .toLowerCase();
}
