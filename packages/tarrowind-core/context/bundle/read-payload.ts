/*
 * Builds one nested reader that turns an unchecked resolve payload into the typed shape the
 * renderers use. Small readers for documents, receipts, brand, architecture, features and activity
 * are combined into `bundle`, and that into readPayload. These constants are evaluated from top to
 * bottom when the module loads, so a reader must stand above the one that uses it; orNull may
 * stand last because function declarations are hoisted. As reading does not reject a payload,
 * hasBundle is the separate test for a reply that holds none.
 */
import {
  flag,
  ifRecord,
  nullable,
  number,
  optional,
  optionalNumber,
  optionalText,
  type Reader,
  record,
  records,
  text,
  texts,
} from '@tarrowind/shared/app-records/lenient-readers.ts';
import type * as Payload from '@tarrowind/shared/app-records/resolve-payload.ts';
import { fieldsOf, isRecord } from '@tarrowind/shared/json.ts';

const nullableText = nullable(optionalText);

/**
 * The one reader for the primary skill, all document lanes and the three claim lists, so a changed
 * field here changes them all. The nested records below belong to certain kinds of item, such as
 * `thread` for open threads and `pack` for subscribed packs, and code that uses them must allow
 * for their absence.
 */
const document = record<Payload.BundleDocument>({
  id: text,
  kind: text,
  title: text,
  body: text,
  similarity: number,
  citation: record({
    // Settles on null for a path that cannot be read, which pathLabel then shows as "(no path)".
    path: (path) => optionalText(path) ?? null,
    // Falls back to 1, because source lines print the version directly after a "v" and would
    // otherwise read "vundefined".
    version_number: (version) => optionalNumber(version) ?? 1,
    updated_at: text,
    author_id: nullableText,
  }),
  component_id: nullableText,
  component_name: nullableText,
  collapsed_duplicates: optionalNumber,
  verification: ifRecord(
    record<Payload.VerificationRecord>({
      verdict: text,
      observed_at: text,
      count: number,
      model_attribution: ifRecord(
        record<Payload.ModelAttribution>({
          provider: optionalText,
          model: optionalText,
          agent: optionalText,
          agent_kind: optionalText,
        }),
      ),
    }),
  ),
  match_source: optionalText,
  overlap_paths: optional(texts),
  author_match: ifRecord(record<{ name: string }>({ name: text })),
  below_gate: optional(flag),
  source_currency: ifRecord(
    record<Payload.SourceCurrency>({
      status: text,
      checked: optionalNumber,
      unchecked: optionalNumber,
      unverified: optionalNumber,
      changed: optionalNumber,
      reasons: optional(texts),
    }),
  ),
  task_origin: ifRecord(
    record<Payload.TaskOriginView>({
      runId: text,
      version: nullable(optionalNumber),
      state: text,
      verified: flag,
      accepted: flag,
    }),
  ),
  thread: ifRecord(
    record<Payload.OpenThread>({ status: optionalText, occurred_at: nullableText, entities: optional(texts) }),
  ),
  pack: ifRecord(
    record<Payload.SubscribedPack>({
      slug: text,
      name: text,
      // Packs may be versioned by number or by text: the number is tried first, and the raw value
      // is read as text only if that yields nothing. `??` keeps a version of 0, which `||` would
      // pass on to the text reader.
      version: (version) => optionalNumber(version) ?? text(version),
      publisher_name: nullableText,
    }),
  ),
});

const documents = records(document);

/**
 * When `complete` reads as false, showsRequiredCore returns true even without items or expected
 * ids, and the summary line says INCOMPLETE with the number of missing ids and errors. The three
 * pin lists are optional, unlike the four lists before them.
 */
const receipt = record<Payload.RequiredCoreReceipt>({
  // A receipt that does not plainly say "complete" must not pass for one that does.
  complete: flag,
  expected_ids: texts,
  delivered_ids: texts,
  missing_ids: texts,
  errors: texts,
  pin_expected_ids: optional(texts),
  pin_delivered_ids: optional(texts),
  pin_missing_ids: optional(texts),
});

/**
 * Shared by the heading, body and mono fonts, each of which may be missing.
 */
const font = ifRecord(record<{ family: string }>({ family: text }));

const brandGuidelines = record<Payload.BrandGuidelines>({
  mode: optionalText,
  brand_guidelines_id: text,
  source: text,
  updated_at: text,
  frontmatter: record({
    name: optionalText,
    tagline: optionalText,
    description: optionalText,
    colors: optional(
      records(record<Payload.GuidelineColor>({ role: text, name: text, hex: text, usage: optionalText })),
    ),
    typography: ifRecord(record<Payload.BrandTypography>({ heading: font, body: font, mono: font })),
  }),
  // The logo names are keys chosen by the payload, so a `record` with fixed fields could not check
  // them. Every entry is rebuilt instead, with its URL read as text.
  logo_urls: (urls) => Object.fromEntries(Object.entries(fieldsOf(urls)).map(([name, url]) => [text(name), text(url)])),
  body: text,
});

/**
 * Of the lists at the top level only api_calls is optional, so code that uses it must allow for
 * undefined. Inside the entries, a table's `schema` and a call's `served_by` may be null.
 */
const architecture = record<Payload.ArchitectureContext>({
  component_name: text,
  depends_on: records(record({ component: text, edge_kinds: texts })),
  depended_on_by: records(record({ component: text })),
  data: records(
    record({
      table: text,
      access: texts,
      schema: nullable(ifRecord(record<{ path?: string | null }>({ path: nullableText }))),
    }),
  ),
  api_calls: optional(
    records(
      record<Payload.ApiCall>({
        method: nullableText,
        path: text,
        served_by: nullable(
          ifRecord(record<Payload.ApiRoute>({ route: text, component: nullableText, tables: texts })),
        ),
      }),
    ),
  ),
  functions: records(record({ name: text, kind: text, purpose: nullableText })),
  functions_truncated: flag,
});

const activeFeature = record<Payload.ActiveFeature>({
  title: text,
  id: text,
  via: text,
  doc_pointer: orNull(record({ document_id: text, stale_since: nullableText })),
  attachments: record({ total: number }),
  summary: text,
  doc_digest: nullableText,
  members: records(record({ kind: text, title: text, id: text })),
});

/**
 * `active` becomes null unless it is a record, while `features` is read either way, so a context
 * can list features without any of them being active.
 */
const featureContext = record<Payload.FeatureContext>({
  mode: text,
  noun: text,
  total_active: number,
  proposed_count: number,
  active: orNull(activeFeature),
  features: records(record({ id: text, title: text, status: text })),
});

/**
 * Spread into the readers for concurrent work, collision entries and recent file edits. The first
 * three fields are the ones actorLabel uses to say who did something, so dropping one here affects
 * all three kinds.
 */
const actorFields = {
  same_user: optional(flag),
  session_short: nullableText,
  agent_kind: nullableText,
  minutes_ago: optionalNumber,
};

/**
 * Common to deploy waiters and the queued deploy; a waiter adds its session, the queued deploy its
 * git_sha.
 */
const parkedDeployFields = {
  status: text,
  minutes_queued: number,
  release_id: nullableText,
  service: nullableText,
  task: text,
};

/**
 * The bare `number` entry is shorthand: the field called number is read by the reader of the same
 * name. Renaming that import would therefore break this field.
 */
const workInFlight = record<Payload.WorkInFlight>({
  state: text,
  number,
  title: text,
  author_login: nullableText,
  head_ref: nullableText,
  url: nullableText,
  match: optionalText,
  similarity: number,
  repo_full_name: text,
  age_days: number,
  overlap_paths: optional(texts),
  proposals: optional(records(record<{ title: string; kind: string }>({ title: text, kind: text }))),
});

const concurrentWork = record<Payload.ConcurrentWork>({
  ...actorFields,
  component: nullableText,
  presence: optionalText,
  open_pr_number: nullable(optionalNumber),
  task: text,
});

const collisionWarning = record<Payload.CollisionWarning>({
  component: nullableText,
  guidance: text,
  entries: records(record({ ...actorFields, task: text })),
});

const deployInProgress = record<Payload.DeployInProgress>({
  session_short: text,
  component: nullableText,
  minutes_ago: optionalNumber,
  task: text,
});

const editConflict = record<Payload.EditConflict>({
  id: text,
  path: text,
  role: text,
  contender_session_short: text,
  owner_session_short: text,
  reason: text,
});

/**
 * Supporting skills, memory, goals and schemas are read as plain lists, and bundleSummary takes
 * their length without a check. The lanes wrapped in `optional` can be undefined, which is why the
 * renderers write `?? []` or `?.` for them. Moving a lane from one group to the other means
 * changing its users too.
 */
const bundle = record<Payload.ResolveBundle>({
  primary_skill: nullable(ifRecord(document)),
  supporting_skills: documents,
  memory: documents,
  goals: documents,
  schemas: documents,
  decisions: optional(documents),
  open_threads: optional(documents),
  session_working: optional(documents),
  pack_context: optional(documents),
  brand_guidelines: nullable(ifRecord(brandGuidelines)),
  claim_guardrails: nullable(
    ifRecord(record<Payload.ClaimGuardrails>({ approved: documents, blocked: documents, competitor_facts: documents })),
  ),
  required_core: optional(documents),
  required_core_status: optional(receipt),
  pinned: optional(documents),
  architecture: nullable(ifRecord(architecture)),
  concurrent_work: optional(records(concurrentWork)),
  collision_warnings: optional(records(collisionWarning)),
  deploy_in_progress: optional(records(deployInProgress)),
  deploy_waiters: optional(records(record<Payload.DeployWaiter>({ ...parkedDeployFields, session_short: text }))),
  queued_deploy: nullable(ifRecord(record<Payload.QueuedDeploy>({ ...parkedDeployFields, git_sha: nullableText }))),
  recent_file_edits: optional(records(record<Payload.RecentFileEdit>({ ...actorFields, path: text }))),
  edit_conflicts: optional(records(editConflict)),
  work_in_flight: optional(records(workInFlight)),
  feature_context: ifRecord(featureContext),
});

/**
 * A payload as the renderers may trust it. The service's payloads arrive unchecked and one odd field must not cost a
 * turn its context, so nothing is refused: a field of the wrong type reads as empty, and unknown fields pass.
 */
export const readPayload: Reader<Payload.ResolvePayload> = record<
  Omit<Payload.ResolvePayload, 'active_repo' | 'latency_ms'>
>({
  bundle,
  token_budget: record({ used: number, limit: number, truncated: flag }),
  context_policy: optionalText,
  active_component: nullable(ifRecord(record<{ name: string }>({ name: text }))),
  resolved_at: text,
  audit_id: nullableText,
});

/** Whether there is anything to read at all: a reply without a bundle is a failure, not an empty context. */
export function hasBundle(payload: unknown): boolean {
  // The payload itself is tested first, because reading `bundle` from null or undefined would
  // throw. What the bundle contains does not matter here.
  return isRecord(payload) && isRecord(payload.bundle);
}

/**
 * Gives null for a value that is no record, such as undefined or a string, without calling the
 * wrapped reader. Handing such a value to that reader could instead produce a record of empty
 * fields that looks like a real feature or document pointer.
 */
function orNull<T>(read: Reader<T>): Reader<T | null> {
  return (value) => (isRecord(value) ? read(value) : null);
}
