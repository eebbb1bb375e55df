/** What one context resolve yields for one agent turn, in the service's own field names. */
export interface ResolvePayload {
  bundle: ResolveBundle;
  token_budget: TokenBudget;
  /** "reference_only" adds a notice that the memories authorize nothing. */
  context_policy?: string;
  /** The component that the resolve boosted. */
  active_component?: { name: string } | null;
  /** Carried, never rendered. */
  active_repo?: unknown;
  resolved_at: string;
  /** Empty or null when the service could not write its audit record; "local" for a payload built here. */
  audit_id?: string | null;
  /** Only in the reply of a one-shot resolve. */
  latency_ms?: { total?: number };
}

export interface TokenBudget {
  used: number;
  limit: number;
  /** Lower-priority items were dropped. */
  truncated: boolean;
}

/** The selected content, lane by lane. An absent list reads as empty, an absent object as null. */
export interface ResolveBundle {
  primary_skill?: BundleDocument | null;
  supporting_skills: BundleDocument[];
  memory: BundleDocument[];
  goals: BundleDocument[];
  schemas: BundleDocument[];
  decisions?: BundleDocument[];
  open_threads?: BundleDocument[];
  session_working?: BundleDocument[];
  pack_context?: BundleDocument[];
  brand_guidelines?: BrandGuidelines | null;
  claim_guardrails?: ClaimGuardrails | null;
  required_core?: BundleDocument[];
  required_core_status?: RequiredCoreReceipt | undefined;
  pinned?: BundleDocument[];
  architecture?: ArchitectureContext | null;
  concurrent_work?: ConcurrentWork[];
  collision_warnings?: CollisionWarning[];
  deploy_in_progress?: DeployInProgress[];
  deploy_waiters?: DeployWaiter[];
  queued_deploy?: QueuedDeploy | null;
  recent_file_edits?: RecentFileEdit[];
  edit_conflicts?: EditConflict[];
  work_in_flight?: WorkInFlight[];
  feature_context?: FeatureContext;
}

export interface BundleDocument {
  id: string;
  /** "memory", "skill", "goal", "schema" or "decision". */
  kind: string;
  title: string;
  /** Markdown; a body that was cut ends with the truncation marker. */
  body: string;
  similarity: number;
  citation: BundleCitation;
  component_id?: string | null;
  component_name?: string | null;
  /** How many near-duplicates were folded into this item. */
  collapsed_duplicates?: number;
  verification?: VerificationRecord;
  /** "paths" or "author"; anything else means similarity. */
  match_source?: string;
  overlap_paths?: string[];
  author_match?: { name: string };
  /** The best match was below the service's confidence gate. */
  below_gate?: boolean;
  source_currency?: SourceCurrency;
  task_origin?: TaskOriginView;
  /** Open threads only. */
  thread?: OpenThread;
  /** Items of subscribed packs only. */
  pack?: SubscribedPack;
}

export interface OpenThread {
  /** "open" when absent. */
  status?: string;
  occurred_at?: string | null;
  entities?: string[];
}

export interface SubscribedPack {
  slug: string;
  name: string;
  version: number | string;
  publisher_name?: string | null;
}

export interface BundleCitation {
  path: string | null;
  version_number: number;
  updated_at: string;
  author_id?: string | null;
}

export interface VerificationRecord {
  verdict: string;
  observed_at: string;
  count: number;
  model_attribution?: ModelAttribution;
}

/** Empty texts count as absent. */
export interface ModelAttribution {
  provider?: string;
  model?: string;
  agent?: string;
  agent_kind?: string;
}

/** Whether a document's cited sources changed since it was saved. */
export interface SourceCurrency {
  /** "changed", "current", "partly_checked", "unchecked", "unverified" or "unavailable". */
  status: string;
  checked?: number;
  unchecked?: number;
  unverified?: number;
  changed?: number;
  /** "edited", "retracted" and "access_revoked" are known. */
  reasons?: string[];
}

/** The task that saved a document. */
export interface TaskOriginView {
  runId: string;
  version?: number | null;
  state: string;
  verified: boolean;
  accepted: boolean;
}

/** Which of the governance-required documents were delivered. */
export interface RequiredCoreReceipt {
  complete: boolean;
  expected_ids: string[];
  delivered_ids: string[];
  missing_ids: string[];
  errors: string[];
  pin_expected_ids?: string[];
  pin_delivered_ids?: string[];
  pin_missing_ids?: string[];
}

export interface ClaimGuardrails {
  approved: BundleDocument[];
  blocked: BundleDocument[];
  competitor_facts: BundleDocument[];
}

export interface BrandGuidelines {
  /** "pointer": on file but not loaded; anything else: loaded. */
  mode?: string;
  brand_guidelines_id: string;
  source: string;
  updated_at: string;
  frontmatter: {
    name?: string;
    tagline?: string;
    description?: string;
    colors?: GuidelineColor[];
    typography?: BrandTypography;
  };
  logo_urls: Record<string, string>;
  body: string;
}

export interface GuidelineColor {
  role: string;
  name: string;
  hex: string;
  usage?: string;
}

export type BrandTypography = Partial<Record<'heading' | 'body' | 'mono', { family: string }>>;

export interface ArchitectureContext {
  component_name: string;
  depends_on: { component: string; edge_kinds: string[] }[];
  depended_on_by: { component: string }[];
  data: { table: string; access: string[]; schema?: { path?: string | null } | null }[];
  api_calls?: ApiCall[];
  functions: { name: string; kind: string; purpose?: string | null }[];
  /** More functions exist than are listed. */
  functions_truncated: boolean;
}

export interface ApiCall {
  method?: string | null;
  path: string;
  served_by?: ApiRoute | null;
}

export interface ApiRoute {
  route: string;
  component?: string | null;
  tables: string[];
}

export interface FeatureContext {
  /** "pointer", "full" or another value. */
  mode: string;
  /** The project's word for a feature. */
  noun: string;
  total_active: number;
  proposed_count: number;
  active: ActiveFeature | null;
  features: { id: string; title: string; status: string }[];
}

export interface ActiveFeature {
  title: string;
  id: string;
  /** How it was matched. */
  via: string;
  doc_pointer: { document_id: string; stale_since?: string | null } | null;
  attachments: { total: number };
  summary: string;
  doc_digest?: string | null;
  members: { kind: string; title: string; id: string }[];
}

/** Whose session an activity entry tells of. */
export interface Actor {
  same_user?: boolean;
  session_short?: string | null;
  agent_kind?: string | null;
}

export interface DeployInProgress {
  session_short: string;
  component?: string | null;
  minutes_ago?: number;
  task: string;
}

export interface QueuedDeploy {
  /** "ready" once the lease is free. */
  status: string;
  minutes_queued: number;
  release_id?: string | null;
  service?: string | null;
  /** The parked command line. */
  task: string;
  git_sha?: string | null;
}

export interface DeployWaiter extends Omit<QueuedDeploy, 'git_sha'> {
  session_short: string;
}

/** A pull request that may already cover the task. */
export interface WorkInFlight {
  state: string;
  number: number;
  title: string;
  author_login?: string | null;
  head_ref?: string | null;
  url?: string | null;
  /** "paths" or "both"; anything else is a similarity match. */
  match?: string;
  similarity: number;
  repo_full_name: string;
  age_days: number;
  overlap_paths?: string[];
  proposals?: { title: string; kind: string }[];
}

export interface EditConflict {
  id: string;
  path: string;
  /** "owner" or another role. */
  role: string;
  contender_session_short: string;
  owner_session_short: string;
  reason: string;
}

export interface CollisionWarning {
  component?: string | null;
  guidance: string;
  entries: (Actor & { minutes_ago?: number; task: string })[];
}

export interface ConcurrentWork extends Actor {
  component?: string | null;
  /** "live" when absent, "open_pr" or another value. */
  presence?: string;
  open_pr_number?: number | null;
  minutes_ago?: number;
  task: string;
}

export interface RecentFileEdit extends Actor {
  path: string;
  minutes_ago?: number;
}
