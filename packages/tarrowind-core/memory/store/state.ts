/** What memory sync remembers of one workspace between its passes. */
import type {
  AgentsMdPrompt,
  FerylSyncReport,
  ItemPick,
  MemorySyncSuggestion,
  SyncKind,
} from '@tarrowind/shared/app-records/memory-sync.ts';
import { storedSentence } from '@tarrowind/shared/failures/catalogue.ts';
import { fieldsOf, isRecord, textOrNull, textsOf } from '@tarrowind/shared/json.ts';
import { memoryHosts, type PreviewHost } from '@tarrowind/shared/memory-agents.ts';
import { isDeviceId } from './device-id.ts';

export const MOST_DISMISSED = 500;
const MOST_ARCHIVED = 500;

export interface HostPreference {
  included: boolean;
  /** Codex alone has memories that belong to no repository. */
  includeGlobal?: boolean;
  previewedAt?: string;
}

/** What this computer knows of the document behind a note, plan or skill. */
export interface MemorySyncDocRecord {
  document_id: string;
  version: number;
  /** Of the source text that the document stood for when it was last written or seen. */
  content_hash: string;
  /** Of this computer's own text when it last agreed with the document, or yielded to it. Else `content_hash` is. */
  source_hash?: string;
  path: string;
  title: string;
  /** Null while this computer has never changed the document. */
  uploaded_at: string | null;
  hosts: string[];
  provenance: string;
  /** Both sides changed: nothing is written until the user resumes. */
  conflict?: true;
  source_updated_at?: string | null;
  /** The items that it was last made of. */
  item_keys?: string[];
  /** Whether the plan was left out or made room for others. False while it, or a note that is not shared, has yet to go. */
  archived?: boolean;
  /** It stays away until its source changes. */
  archived_by_user?: true;
  /** The paid service has made a plan of the document. */
  plans_row?: true;
}

/** A text that the user left out or forgot, or a later wording of one. */
export interface HeldText {
  /** The content hash of the text that the decision was about. */
  of: string;
  /** Else it is held back only while the service lists `of` as forgotten. */
  left_out?: true;
  /** It was forgotten on another computer, and has not stood here. */
  elsewhere?: true;
  /** The last pass found it nowhere, in whichever checkout. */
  gone?: true;
  /** Where it stands, or stood last. None is left once another text stands there, or a later wording of it elsewhere. */
  item_keys: string[];
  /** By which it is known again when it has been reworded. */
  trace: string;
}

/** What a text is to others. */
export interface Relation {
  /** Where it stood first. */
  item_keys: string[];
  from: string[];
  /** By which it is known again when it has been reworded. What waits has one only if it says much the same as the first. */
  trace?: string;
}

/** What the user decided. It holds for the project, in whichever checkout it was said. */
export interface MemorySyncChoices {
  /** Grows with every change, so that a checkout can tell that another has later choices. */
  choicesRevision: number;
  hosts: Partial<Record<PreviewHost, HostPreference>>;
  plansEnabled: boolean;
  skillsEnabled: boolean;
  /** By item key. */
  items: Record<string, NonNullable<ItemPick>>;
  /** By content hash. */
  heldTexts: Record<string, HeldText>;
  /**
   * By content hash, where a text stood when the user shared it again, newest last. While it stands, it is no later
   * wording of what is still held.
   */
  sharedAgain: Record<string, string[]>;
  /**
   * Likewise what stays shared beside a like text that is held back. Nobody was asked about it, so it may be forgotten as
   * any other. It is another than the texts of the decisions that `from` names, and says nothing about a later one.
   */
  toldApart: Record<string, Relation>;
  /**
   * Likewise what waits for the user, since it is like a held-back text or has one in it. `from` names those, the most
   * likely one first.
   */
  undecided: Record<string, Relation>;
  delivery: { agentsMd: boolean | null; prompt: AgentsMdPrompt };
  /** Keys of the suggestions that were dismissed on this computer only, newest last. */
  dismissed: string[];
  /** The notes that the user archived, newest last, for the other checkouts. */
  archivedNotes: MemorySyncDocRecord[];
  /** By setting or content hash, how often the user has decided about it, on whichever computer. */
  decided: Record<string, number>;
}

export interface MemorySyncState extends MemorySyncChoices {
  schemaVersion: 1;
  /** Whose it is, if another computer came to this folder first. */
  device_id?: string;
  account_id: string | null;
  project_id: string | null;
  /** The note or plan that each item became, so that keys stay the same from pass to pass. */
  keys: Record<'memory' | 'plan', Record<string, string>>;
  /** The start of the hash of each text that the last pass in this checkout found. Others are new. */
  knownTexts: string[] | null;
  docs: Record<SyncKind, Record<string, MemorySyncDocRecord>>;
  /** The records of writes that got no reply: they count once the service lists what was sent. */
  unconfirmed: { kind: SyncKind; key: string; record: MemorySyncDocRecord }[];
  /** Plans and skills whose new text is still settling, by kind, colon and key. */
  pending: Record<string, { content_hash: string; first_seen_at: string }>;
  /** Keys whose freeze the user lifted; their next write drops it. */
  resume: string[];
  cadence: { lastRunAt: string | null; lastUploadAt: string | null; day: string | null; dayWrites: number };
  cursorImports: string[];
  lastReport: FerylSyncReport | null;
  suggestions: MemorySyncSuggestion[];
  /** The file before this one was malformed, so choices may be lost: uploads wait for the user's "Sync now". */
  damaged?: true;
}

/** Of this computer's own text when it last agreed with the document, or yielded to it. */
export function lastSourceHash(record: Pick<MemorySyncDocRecord, 'content_hash' | 'source_hash'>): string {
  return record.source_hash ?? record.content_hash;
}

export function isHostIncluded(state: Pick<MemorySyncChoices, 'hosts'>, host: string): boolean {
  const known = memoryHosts.find((name) => name === host);
  return known !== undefined && (state.hosts[known]?.included ?? known === 'claude');
}

export function emptyState(): MemorySyncState {
  return stateFrom({});
}

/** Takes each field that has its own type, and the default of every other. */
export function stateFrom(stored: Record<string, unknown>): MemorySyncState {
  const [keys, docs, cadence] = [fieldsOf(stored.keys), fieldsOf(stored.docs), fieldsOf(stored.cadence)];
  return {
    schemaVersion: 1,
    // It becomes part of a file's name.
    ...(isDeviceId(stored.device_id) && { device_id: stored.device_id }),
    account_id: textOrNull(stored.account_id),
    project_id: textOrNull(stored.project_id),
    ...choicesFrom(stored),
    keys: { memory: tableOf(keys.memory), plan: tableOf(keys.plan) },
    knownTexts: Array.isArray(stored.knownTexts) ? textsOf(stored.knownTexts) : null,
    docs: { memory: tableOf(docs.memory), plan: tableOf(docs.plan), skill: tableOf(docs.skill) },
    unconfirmed: Array.isArray(stored.unconfirmed) ? stored.unconfirmed : [],
    pending: tableOf(stored.pending),
    resume: textsOf(stored.resume),
    cadence: {
      lastRunAt: textOrNull(cadence.lastRunAt),
      lastUploadAt: textOrNull(cadence.lastUploadAt),
      day: textOrNull(cadence.day),
      dayWrites: typeof cadence.dayWrites === 'number' ? cadence.dayWrites : 0,
    },
    cursorImports: textsOf(stored.cursorImports),
    lastReport: isRecord(stored.lastReport) ? reportFrom(stored.lastReport as unknown as FerylSyncReport) : null,
    suggestions: Array.isArray(stored.suggestions) ? stored.suggestions : [],
    ...(stored.damaged === true && { damaged: true }),
  };
}

function reportFrom(stored: FerylSyncReport): FerylSyncReport {
  const { errors, hosts, delivery } = stored;
  const error = delivery?.error ? storedSentence(delivery.error) : null;
  return {
    ...stored,
    // That of another computer tells which agents it has.
    hosts: Array.isArray(hosts) ? hosts.filter(isRecord) : [],
    errors: textsOf(errors).map(storedSentence),
    delivery: { ...delivery, error },
  };
}

export function choicesFrom(value: unknown): MemorySyncChoices {
  const stored = fieldsOf(value);
  const { agentsMd, prompt } = fieldsOf(stored.delivery);
  return {
    choicesRevision: typeof stored.choicesRevision === 'number' ? stored.choicesRevision : 0,
    hosts: tableOf<HostPreference>(stored.hosts),
    plansEnabled: stored.plansEnabled !== false,
    skillsEnabled: stored.skillsEnabled !== false,
    items: tableOf(stored.items),
    heldTexts: tableOf(stored.heldTexts),
    sharedAgain: tableOf(stored.sharedAgain),
    toldApart: tableOf(stored.toldApart),
    undecided: tableOf(stored.undecided),
    delivery: {
      agentsMd: typeof agentsMd === 'boolean' ? agentsMd : null,
      prompt: prompt === 'pending' || prompt === 'answered' ? prompt : 'none',
    },
    dismissed: textsOf(stored.dismissed).slice(-MOST_DISMISSED),
    archivedNotes: Array.isArray(stored.archivedNotes) ? stored.archivedNotes.slice(-MOST_ARCHIVED) : [],
    decided: tableOf(stored.decided),
  };
}

/** Without a prototype: a skill may well be called "constructor". */
export function tableOf<Entry>(value?: unknown): Record<string, Entry> {
  return Object.setPrototypeOf(fieldsOf(value), null);
}
