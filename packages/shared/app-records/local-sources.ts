/** A document that the latest scan of a folder offers for syncing. */
export interface LocalDocumentCandidate {
  /** Relative to the source's root. */
  path: string;
  title: string;
  size: number;
  preview: string;
  /** One of the agents' rule files. */
  is_rule: boolean;
  component_slug: string | null;
  selected: boolean;
  missing: boolean;
}

/** The user's choice to sync a document, and what was last sent of it. */
export interface DocumentConsent {
  document_id: string;
  version_number: number;
  content_hash: string;
  selected_at: string;
  selected: boolean;
  missing: boolean;
}

interface LocalFolder {
  root: string;
  displayName: string;
  sourceType: 'git' | 'directory';
  provider: string;
  remoteIdentity: string | null;
  fingerprint: string;
}

/** A folder of this computer that is linked to a project as a source. */
export interface LocalSource extends LocalFolder {
  sourceId: string;
  accountId: string;
  projectId: string;
  autoRefresh: boolean;
  /** Nobody turned it off: the service did not know the source. What it accepts next turns it on again. */
  autoRefreshPaused?: boolean;
  lastScanAt: string | null;
  lastChangedAt: string | null;
  documents: LocalDocumentCandidate[];
  /** By document path. */
  consent: Record<string, DocumentConsent>;
}

/** A folder offered for linking. */
export interface LocalSourceCandidate extends LocalFolder {
  clientKey: string;
  bindingFile: string;
  existingBinding: { accountId: string; projectId: string } | null;
}

/** The preview of what linking a folder would do. */
export interface LocalSourcePlan {
  planId: string;
  selectedRoot: string;
  candidates: LocalSourceCandidate[];
  bindingFiles: string[];
  expiresAt: string;
}

/** Links a preview's folders to a project, or to a new one named `projectName`. */
export interface LocalSourceLinkRequest {
  planId: string;
  accountId: string;
  projectId?: string | null;
  projectName?: string | null;
}

export interface LocalSourceLinkResult {
  projectId: string;
  sources: LocalSource[];
}

export type LocalSourceScanPhase =
  | 'idle'
  | 'discovering'
  | 'analyzing'
  | 'preparing'
  | 'uploading'
  | 'indexing'
  | 'completed'
  | 'queued'
  | 'cancelled'
  | 'failed';

export interface LocalSourceScanStatus {
  sourceId: string;
  phase: LocalSourceScanPhase;
  message: string;
  startedAt: string;
  finishedAt: string | null;
  error?: string;
  components?: number;
  functions?: number;
}

/** What became of each chosen document, by path. */
export interface DocumentSelectionResult {
  synced: string[];
  unchanged: string[];
  missing: string[];
  failed: string[];
}
