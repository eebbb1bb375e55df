/**
 * The everyday terms in which a team talks about how it works, each with the forms under which it shows up in text.
 * The service has the same table, so that a term is normalised the same way everywhere.
 */

export type TermFacet = 'process' | 'commercial' | 'people' | 'product' | 'operations';

/**
 * One row of the table. The forms are what text is matched against and the term is the name they
 * all lead to. The two may overlap: "standup" is both, while "planning" is reached only through
 * "sprint planning" and three other phrases, one of which, "refinement session", does not even
 * contain the word.
 */
export interface VocabularyEntry {
  /** Not always one of its own forms: a common word such as "contract" is found only through longer phrases. */
  term: string;
  /**
   * A single value, so a term that touches two areas still has to be filed under one of them.
   */
  facet: TermFacet;
  /** In lower case. No form belongs to two terms. */
  forms: readonly string[];
}

/**
 * Takes the fields by position to keep the rows short. A term and a facet given in the wrong order
 * do not type-check, because the second argument must be one of the five facet names.
 */
const entry = (term: string, facet: TermFacet, forms: string[]): VocabularyEntry => ({ term, facet, forms });

/**
 * Variants are spelled out by hand, as nothing here derives them: "sev1" and "sev-1" are separate
 * forms, and so are "invoice" and "invoicing". A form may contain a form of another term.
 * "incident" leads to incident, "incident review" to postmortem and "incident playbook" to
 * runbook, and the table sets no precedence between them, so code that searches text has to
 * choose. A form repeated in a second row raises no error when the module loads: the later row
 * takes it over in the form lookup. The test beside this table catches that through its counts,
 * which change with any added form.
 */
export const TERM_VOCABULARY: readonly VocabularyEntry[] = [
  entry('standup', 'process', ['standup', 'stand-up', 'daily standup', 'daily scrum', 'daily sync']),
  entry('retro', 'process', ['retro', 'retrospective', 'sprint retro']),
  entry('planning', 'process', ['sprint planning', 'iteration planning', 'planning meeting', 'refinement session']),
  entry('onboarding', 'process', ['onboarding', 'new hire', 'onboarding checklist']),
  entry('offboarding', 'process', ['offboarding', 'departure checklist']),
  entry('code-review', 'process', [
    'code review',
    'code-review',
    'pr review',
    'pull request review',
    'review checklist',
  ]),
  entry('release-process', 'process', [
    'release process',
    'release checklist',
    'release cadence',
    'release train',
    'cut a release',
  ]),
  entry('oncall', 'process', ['oncall', 'on-call', 'on call rotation', 'pager rotation']),
  entry('incident', 'process', ['incident', 'outage', 'sev1', 'sev-1', 'sev2', 'sev-2']),
  entry('postmortem', 'process', ['postmortem', 'post-mortem', 'root cause analysis', 'rca', 'incident review']),
  entry('triage', 'process', ['triage', 'bug triage', 'triage rotation']),
  entry('handoff', 'process', ['handoff', 'hand-off', 'handover', 'shift handoff']),
  entry('convention', 'process', [
    'convention',
    'working agreement',
    'style guide',
    'house rule',
    'ground rule',
    'user directive',
    'standing instruction',
  ]),
  entry('pricing', 'commercial', ['pricing', 'price list', 'pricing tier', 'rate card', 'list price']),
  entry('billing', 'commercial', ['billing', 'invoice', 'invoicing', 'billing cycle']),
  entry('renewal', 'commercial', ['renewal', 'renewal date', 'contract renewal', 'subscription renewal']),
  entry('contract', 'commercial', [
    'msa',
    'statement of work',
    'sow',
    'contract negotiation',
    'signed contract',
    'countersigned',
  ]),
  entry('procurement', 'commercial', ['procurement', 'purchase order', 'po number']),
  entry('customer', 'commercial', [
    'customer account',
    'customer contact',
    'customer meeting',
    'key customer',
    'enterprise customer',
  ]),
  entry('churn', 'commercial', [
    'churn rate',
    'customer churn',
    'churned',
    'account cancellation',
    'subscription cancellation',
  ]),
  entry('sales', 'commercial', ['sales', 'sales cycle', 'sales pipeline', 'win rate']),
  entry('trial', 'commercial', ['free trial', 'trial period', 'trial account', 'trial conversion', 'pilot program']),
  entry('discount', 'commercial', ['discount', 'promo code', 'coupon']),
  entry('competitor', 'commercial', ['competitor', 'competitive analysis', 'competitive landscape']),
  entry('partnership', 'commercial', ['partnership', 'partner program', 'reseller']),
  entry('support', 'commercial', ['customer support', 'support ticket', 'support queue', 'help desk']),
  entry('hiring', 'people', ['hiring', 'recruiting', 'job opening', 'headcount']),
  entry('interview', 'people', [
    'interview loop',
    'interview panel',
    'interview debrief',
    'hiring interview',
    'take-home exercise',
  ]),
  entry('performance-review', 'people', [
    'performance review',
    'perf review',
    'career ladder',
    'one-on-one',
    'promotion cycle',
  ]),
  entry('ownership', 'people', ['code owner', 'code ownership', 'owning team', 'dri', 'accountable for', 'raci']),
  entry('escalation', 'people', ['escalation', 'escalation path']),
  entry('team-structure', 'people', ['team structure', 'org chart', 'reporting line']),
  entry('availability', 'people', ['time off', 'pto', 'vacation', 'working hours', 'holiday schedule']),
  entry('roadmap', 'product', ['roadmap', 'quarterly plan', 'product plan']),
  entry('requirement', 'product', ['requirement', 'acceptance criteria', 'user story', 'product spec']),
  entry('decision', 'product', [
    'decision record',
    'architecture decision',
    'adr',
    'decision log',
    'we decided',
    'decided to',
  ]),
  entry('tradeoff', 'product', ['tradeoff', 'trade-off', 'trade off', 'pros and cons']),
  entry('deprecation', 'product', ['deprecation', 'deprecated', 'sunset', 'end of life', 'eol']),
  entry('feedback', 'product', ['user feedback', 'customer feedback', 'feature request']),
  entry('launch', 'product', [
    'product launch',
    'launch plan',
    'launch date',
    'go-live',
    'general availability',
    'beta program',
  ]),
  entry('prioritization', 'product', ['prioritization', 'priority order', 'must-have']),
  entry('backlog', 'product', ['backlog', 'icebox']),
  entry('runbook', 'operations', ['runbook', 'run book', 'operating procedure', 'ops playbook', 'incident playbook']),
  entry('sla', 'operations', ['sla', 'slo', 'uptime target', 'service level']),
  entry('budget', 'operations', ['annual budget', 'budget approval', 'budget owner', 'cost cap', 'burn rate']),
  entry('compliance', 'operations', ['compliance', 'soc 2', 'soc2', 'gdpr', 'hipaa', 'iso 27001']),
  entry('audit', 'operations', ['compliance audit', 'external audit', 'audit finding', 'audit evidence', 'auditor']),
  entry('security-policy', 'operations', [
    'security policy',
    'security review',
    'threat model',
    'vulnerability disclosure',
  ]),
  entry('data-retention', 'operations', [
    'data retention',
    'retention policy',
    'purge policy',
    'right to be forgotten',
  ]),
  entry('access-control', 'operations', [
    'access control',
    'access review',
    'least privilege',
    'permissions policy',
    'rbac',
  ]),
  entry('privacy', 'operations', [
    'privacy policy',
    'data privacy',
    'pii',
    'personal data',
    'data processing agreement',
    'dpa',
  ]),
  entry('legal', 'operations', ['legal review', 'legal counsel', 'legal team', 'terms of service', 'nda', 'liability']),
  entry('licensing', 'operations', ['license', 'licence', 'licensing', 'license compatibility']),
  entry('vendor', 'operations', ['vendor', 'third-party provider', 'subprocessor', 'supplier']),
  entry('disaster-recovery', 'operations', ['disaster recovery', 'backup policy', 'business continuity', 'rto', 'rpo']),
  entry('governance', 'operations', ['governance', 'approval policy', 'change control', 'sign-off']),
];

/**
 * The terms in table order, for asking whether a name is a term at all. "planning" is in this set
 * although the form lookup does not know it. A term entered in two rows would appear once here,
 * with the forms of both rows still leading to it.
 */
export const VOCABULARY_TERMS: ReadonlySet<string> = new Set(TERM_VOCABULARY.map(({ term }) => term));

/**
 * Each row becomes one pair per form, and flatMap removes just the outer nesting, so the pairs
 * stay whole. The licensing row gives "license", "licence", "licensing" and "license
 * compatibility", each paired with "licensing". The lookup is exact: it neither trims nor changes
 * case, so "GDPR" finds nothing where "gdpr" finds compliance. Callers must lower the case first
 * and be ready for undefined.
 */
export const VOCABULARY_FORM_TERMS: ReadonlyMap<string, string> = new Map(
  TERM_VOCABULARY.flatMap(({ term, forms }) => forms.map((form) => [form, term])),
);

/**
 * Keyed by term and not by form, so getting from text to a facet takes two steps: "sev-1" gives
 * "incident" in the form lookup, and "incident" gives "process" here. Asking for "sev-1" directly
 * gives undefined.
 */
export const VOCABULARY_TERM_FACETS: ReadonlyMap<string, TermFacet> = new Map(
  TERM_VOCABULARY.map(({ term, facet }) => [term, facet]),
);
