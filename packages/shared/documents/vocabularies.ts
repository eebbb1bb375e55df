/** The closed vocabularies of the service's documents and accounts, in their fixed order. They need no validator. */

export const DOCUMENT_KINDS = [
  'memory',
  'skill',
  'goal',
  'schema',
  'brand_guidelines',
  'plan',
  'decision',
  'action',
  'file',
  'todo',
  'feedback',
] as const;
export const DOCUMENT_SCOPES = ['personal', 'project', 'team'] as const;
export const DOCUMENT_STATUSES = ['draft', 'in_review', 'approved', 'archived'] as const;
export const MEMORY_KINDS = ['correction', 'preference', 'fact', 'reference', 'episodic', 'working'] as const;

/** Who can write a document. The last one is this app. */
export const AGENT_HOSTS = [
  'claude-code',
  'claude-ai',
  'codex',
  'cursor',
  'windsurf',
  'vscode',
  'gemini',
  'grok',
  'hermes',
  'openclaw',
  'antigravity',
  'mcp',
  'tarrowind',
] as const;
export type AgentHostKind = (typeof AGENT_HOSTS)[number];

export const ACCOUNT_ROLES = ['owner', 'admin', 'member', 'viewer'] as const;
export const ACCOUNT_PLANS = ['free', 'starter', 'pro', 'team', 'enterprise'] as const;
export type AccountPlan = (typeof ACCOUNT_PLANS)[number];

export const PROJECT_KINDS = ['code', 'general'] as const;
export type ProjectKind = (typeof PROJECT_KINDS)[number];

export const FEATURE_NOUN_CHOICES = ['feature', 'workstream', 'highlight'] as const;
export type FeatureNounChoice = (typeof FEATURE_NOUN_CHOICES)[number];

export interface FeatureNoun {
  singular: string;
  plural: string;
}

/** The words for a group of related work. */
export const FEATURE_NOUNS = {
  code: { singular: 'Feature', plural: 'Features' },
  general: { singular: 'Workstream', plural: 'Workstreams' },
  highlight: { singular: 'Highlight', plural: 'Highlights' },
} as const;

/** The noun that a project chose, or else the one that suits its kind. */
export function featureNoun(projectKind: ProjectKind = 'code', noun?: FeatureNounChoice): FeatureNoun {
  if (noun === 'highlight') return FEATURE_NOUNS.highlight;
  if (noun === 'feature') return FEATURE_NOUNS.code;
  return noun === 'workstream' || projectKind === 'general' ? FEATURE_NOUNS.general : FEATURE_NOUNS.code;
}

export const USAGE_METERS = [
  { key: 'document.write', label: 'Document writes', unit: 'writes', limit: 1000, eventTypes: ['document.write'] },
  { key: 'search', label: 'Searches', unit: 'queries', limit: 200, eventTypes: ['search.semantic', 'search.hybrid'] },
] as const;

export const METERED_EVENT_TYPES: ReadonlySet<string> = new Set(USAGE_METERS.flatMap((meter) => meter.eventTypes));
