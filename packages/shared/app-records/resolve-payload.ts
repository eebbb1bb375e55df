/**
 * The context of one turn, as the service sends it. Each record is declared once, by the reader that makes it sound, and
 * the interface below that names what the reader gives.
 */
import { fieldsOf, isRecord } from '../json.ts';
import {
  asGiven,
  flag,
  ifRecord,
  nullable,
  number,
  optional,
  optionalNumber,
  optionalText,
  orNull,
  record,
  records,
  text,
  texts,
} from './lenient-readers.ts';

const nullableText = nullable(optionalText);

const citation = record(
  {
    path: (path): string | null => optionalText(path) ?? null,
    version_number: (version): number => optionalNumber(version) ?? 1,
    updated_at: text,
  },
  { author_id: nullableText },
);
export interface BundleCitation extends ReturnType<typeof citation> {}

const modelAttribution = record(
  {},
  { provider: optionalText, model: optionalText, agent: optionalText, agent_kind: optionalText },
);
/** Empty texts count as absent. */
export interface ModelAttribution extends ReturnType<typeof modelAttribution> {}

const verification = record(
  { verdict: text, observed_at: text, count: number },
  { model_attribution: ifRecord(modelAttribution) },
);
export interface VerificationRecord extends ReturnType<typeof verification> {}

const sourceCurrency = record(
  {
    /** "changed", "current", "partly_checked", "unchecked", "unverified" or "unavailable". */
    status: text,
  },
  {
    checked: optionalNumber,
    unchecked: optionalNumber,
    unverified: optionalNumber,
    changed: optionalNumber,
    /** "edited", "retracted" and "access_revoked" are known. */
    reasons: optional(texts),
  },
);

const taskOrigin = record(
  { runId: text, state: text, verified: flag, accepted: flag },
  { version: nullable(optionalNumber) },
);

const openThread = record(
  {},
  {
    /** "open" when absent. */
    status: optionalText,
    occurred_at: nullableText,
    entities: optional(texts),
  },
);

const subscribedPack = record(
  { slug: text, name: text, version: (version): number | string => optionalNumber(version) ?? text(version) },
  { publisher_name: nullableText },
);

const document = record(
  {
    id: text,
    /** "memory", "skill", "goal", "schema" or "decision". */
    kind: text,
    title: text,
    /** Markdown; a body that was cut ends with the truncation marker. */
    body: text,
    similarity: number,
    citation,
  },
  {
    component_id: nullableText,
    component_name: nullableText,
    /** How many near-duplicates were folded into this item. */
    collapsed_duplicates: optionalNumber,
    verification: ifRecord(verification),
    /** "paths", "author", or "local" in a payload built here; anything else means similarity. */
    match_source: optionalText,
    overlap_paths: optional(texts),
    author_match: ifRecord(record({ name: text })),
    /** The best match was below the service's confidence gate. */
    below_gate: optional(flag),
    /** Whether the document's cited sources changed since it was saved. */
    source_currency: ifRecord(sourceCurrency),
    /** The task that saved the document. */
    task_origin: ifRecord(taskOrigin),
    /** Open threads only. */
    thread: ifRecord(openThread),
    /** Items of subscribed packs only. */
    pack: ifRecord(subscribedPack),
  },
);
export interface BundleDocument extends ReturnType<typeof document> {}

const documents = records<BundleDocument>(document);

const requiredCoreReceipt = record(
  {
    /** A receipt that does not plainly say so must not pass for one that does. */
    complete: flag,
    expected_ids: texts,
    delivered_ids: texts,
    missing_ids: texts,
    errors: texts,
  },
  { pin_expected_ids: optional(texts), pin_delivered_ids: optional(texts), pin_missing_ids: optional(texts) },
);
/** Which of the governance-required documents were delivered. */
export interface RequiredCoreReceipt extends ReturnType<typeof requiredCoreReceipt> {}

const claimGuardrails = record({ approved: documents, blocked: documents, competitor_facts: documents });
export interface ClaimGuardrails extends ReturnType<typeof claimGuardrails> {}

const guidelineColor = record({ role: text, name: text, hex: text }, { usage: optionalText });
export interface GuidelineColor extends ReturnType<typeof guidelineColor> {}

const font = ifRecord(record({ family: text }));
const brandTypography = record({}, { heading: font, body: font, mono: font });
export interface BrandTypography extends ReturnType<typeof brandTypography> {}

const brandGuidelines = record(
  {
    brand_guidelines_id: text,
    source: text,
    updated_at: text,
    frontmatter: record(
      {},
      {
        name: optionalText,
        tagline: optionalText,
        description: optionalText,
        colors: optional(records(guidelineColor)),
        typography: ifRecord(brandTypography),
      },
    ),
    logo_urls: (urls): Record<string, string> =>
      Object.fromEntries(Object.entries(fieldsOf(urls)).map(([name, url]) => [text(name), text(url)])),
    body: text,
  },
  {
    /** "pointer": on file but not loaded; anything else: loaded. */
    mode: optionalText,
  },
);
export interface BrandGuidelines extends ReturnType<typeof brandGuidelines> {}

const apiCall = record(
  { path: text },
  {
    method: nullableText,
    served_by: nullable(ifRecord(record({ route: text, tables: texts }, { component: nullableText }))),
  },
);
export interface ApiCall extends ReturnType<typeof apiCall> {}

const tableSchema = record({}, { path: nullableText });

const architecture = record(
  {
    component_name: text,
    depends_on: records(record({ component: text, edge_kinds: texts })),
    depended_on_by: records(record({ component: text })),
    data: records(record({ table: text, access: texts }, { schema: nullable(ifRecord(tableSchema)) })),
    functions: records(record({ name: text, kind: text }, { purpose: nullableText })),
    /** More functions exist than are listed. */
    functions_truncated: flag,
  },
  { api_calls: optional(records(apiCall)) },
);
export interface ArchitectureContext extends ReturnType<typeof architecture> {}

const activeFeature = record(
  {
    title: text,
    id: text,
    /** How it was matched. */
    via: text,
    doc_pointer: orNull(record({ document_id: text }, { stale_since: nullableText })),
    attachments: record({ total: number }),
    summary: text,
    members: records(record({ kind: text, title: text, id: text })),
  },
  { doc_digest: nullableText },
);
export interface ActiveFeature extends ReturnType<typeof activeFeature> {}

const featureContext = record({
  /** "pointer", "full" or another value. */
  mode: text,
  /** The project's word for a feature. */
  noun: text,
  total_active: number,
  proposed_count: number,
  active: orNull(activeFeature),
  features: records(record({ id: text, title: text, status: text })),
});
export interface FeatureContext extends ReturnType<typeof featureContext> {}

const deployInProgress = record(
  { session_short: text, task: text },
  { component: nullableText, minutes_ago: optionalNumber },
);
export interface DeployInProgress extends ReturnType<typeof deployInProgress> {}

const parkedDeploy = {
  /** "ready" once the lease is free. */
  status: text,
  minutes_queued: number,
  /** The parked command line. */
  task: text,
};
const release = { release_id: nullableText, service: nullableText };

const deployWaiter = record({ ...parkedDeploy, session_short: text }, release);
export interface DeployWaiter extends ReturnType<typeof deployWaiter> {}

const queuedDeploy = record(parkedDeploy, { ...release, git_sha: nullableText });
export interface QueuedDeploy extends ReturnType<typeof queuedDeploy> {}

const workInFlight = record(
  { state: text, number, title: text, similarity: number, repo_full_name: text, age_days: number },
  {
    author_login: nullableText,
    head_ref: nullableText,
    url: nullableText,
    /** "paths" or "both"; anything else is a similarity match. */
    match: optionalText,
    overlap_paths: optional(texts),
    proposals: optional(records(record({ title: text, kind: text }))),
  },
);
/** A pull request that may already cover the task. */
export interface WorkInFlight extends ReturnType<typeof workInFlight> {}

const editConflict = record({
  id: text,
  path: text,
  /** "owner" or another role. */
  role: text,
  contender_session_short: text,
  owner_session_short: text,
  reason: text,
});
export interface EditConflict extends ReturnType<typeof editConflict> {}

const actor = {
  same_user: optional(flag),
  session_short: nullableText,
  agent_kind: nullableText,
  minutes_ago: optionalNumber,
};

const recentFileEdit = record({ path: text }, actor);
export interface RecentFileEdit extends ReturnType<typeof recentFileEdit> {}
/** Whose session an activity entry tells of, and when. */
export interface Actor extends Omit<RecentFileEdit, 'path'> {}

const collisionWarning = record(
  { guidance: text, entries: records(record({ task: text }, actor)) },
  { component: nullableText },
);
export interface CollisionWarning extends ReturnType<typeof collisionWarning> {}

const concurrentWork = record(
  { task: text },
  {
    ...actor,
    component: nullableText,
    /** "live" when absent, "open_pr" or another value. */
    presence: optionalText,
    open_pr_number: nullable(optionalNumber),
  },
);
export interface ConcurrentWork extends ReturnType<typeof concurrentWork> {}

const bundle = record(
  { supporting_skills: documents, memory: documents, goals: documents, schemas: documents },
  {
    primary_skill: nullable(ifRecord(document)),
    decisions: optional(documents),
    open_threads: optional(documents),
    session_working: optional(documents),
    pack_context: optional(documents),
    brand_guidelines: nullable(ifRecord(brandGuidelines)),
    claim_guardrails: nullable(ifRecord(claimGuardrails)),
    required_core: optional(documents),
    required_core_status: optional(requiredCoreReceipt),
    pinned: optional(documents),
    architecture: nullable(ifRecord(architecture)),
    concurrent_work: optional(records(concurrentWork)),
    collision_warnings: optional(records(collisionWarning)),
    deploy_in_progress: optional(records(deployInProgress)),
    deploy_waiters: optional(records(deployWaiter)),
    queued_deploy: nullable(ifRecord(queuedDeploy)),
    recent_file_edits: optional(records(recentFileEdit)),
    edit_conflicts: optional(records(editConflict)),
    work_in_flight: optional(records(workInFlight)),
    feature_context: ifRecord(featureContext),
  },
);
/** The selected content, lane by lane. An absent list reads as empty, an absent object as null. */
export interface ResolveBundle extends ReturnType<typeof bundle> {}

/**
 * A payload as the renderers may trust it. The service's payloads arrive unchecked and one odd field must not cost a
 * turn its context, so nothing is refused: a field of the wrong type reads as empty, and unknown fields pass.
 */
export const readPayload = record(
  {
    bundle,
    token_budget: record({
      used: number,
      limit: number,
      /** Lower-priority items were dropped. */
      truncated: flag,
    }),
    resolved_at: text,
  },
  {
    /** "reference_only" adds a notice that the memories authorize nothing. */
    context_policy: optionalText,
    /** The component that the resolve boosted. */
    active_component: nullable(ifRecord(record({ name: text }))),
    /** Carried, never rendered. */
    active_repo: asGiven,
    /** Empty or null when the service could not write its audit record; "local" for a payload built here. */
    audit_id: nullableText,
    /** Only in the reply of a one-shot resolve. */
    latency_ms: asGiven,
  },
);
/** What one context resolve yields for one agent turn, in the service's own field names. */
export interface ResolvePayload extends ReturnType<typeof readPayload> {}

/** Whether there is anything to read at all: a reply without a bundle is a failure, not an empty context. */
export function hasBundle(payload: unknown): boolean {
  return isRecord(payload) && isRecord(payload.bundle);
}
