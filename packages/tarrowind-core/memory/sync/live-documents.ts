import type { SyncKind } from '@tarrowind/shared/app-records/memory-sync.ts';
import type { ListedDocument } from '../../engine/api/operations/documents.ts';
import { customText } from './document-metadata.ts';

export interface LiveDocument extends ListedDocument {
  /** The content hash of the text that it holds. */
  textHash: string;
  /** That of the source text which it says it stands for: another one when it was edited on the service. */
  recordedHash: string;
}

/** The project's documents that are not archived, and which of them this pass has matched to something. */
export class LiveDocuments {
  readonly #byId: Map<string, LiveDocument>;
  readonly #byPath: Map<string, LiveDocument[]>;
  readonly #byKey: Map<string, LiveDocument[]>;
  readonly #claimed = new Set<string>();

  constructor(documents: readonly LiveDocument[]) {
    this.#byId = new Map(documents.map((document) => [document.id, document]));
    this.#byPath = Map.groupBy(documents, ({ kind, path }) => `${kind} ${path}`);
    this.#byKey = Map.groupBy(documents, (document) => `${document.kind} ${customText(document, 'vextal_note_key')}`);
  }

  get(id: string | null | undefined): LiveDocument | undefined {
    return id ? this.#byId.get(id) : undefined;
  }

  all(kind: SyncKind): LiveDocument[] {
    return [...this.#byId.values()].filter((document) => document.kind === kind);
  }

  /** Those that were listed at the path, then those with the key. */
  named(kind: SyncKind, path: string, key: string): LiveDocument[] {
    return [...(this.#byPath.get(`${kind} ${path}`) ?? []), ...(this.#byKey.get(`${kind} ${key}`) ?? [])];
  }

  isFree({ id }: LiveDocument): boolean {
    return !this.#claimed.has(id);
  }

  /** Takes the first that is free. A claimed document is matched to nothing else. */
  claim(candidates: readonly (LiveDocument | undefined)[]): LiveDocument | undefined {
    const document = candidates.find((candidate) => candidate && this.isFree(candidate));
    if (document) this.#claimed.add(document.id);
    return document;
  }

  /** Follows a write, for the index that is made after it. */
  put(document: LiveDocument): void {
    this.#byId.set(document.id, document);
  }

  remove(id: string): void {
    this.#byId.delete(id);
  }
}
