import { close, constants, open, read } from 'node:fs';
import { homedir } from 'node:os';
import { join, posix } from 'node:path';
import { isSameOrInside } from '@tarrowind/shared/files/paths.ts';
import { userConfigPath } from '@tarrowind/shared/files/user-config.ts';
import { firstUnits } from '@tarrowind/shared/text/cut-text.ts';
import { readSyncState, type SyncedDocumentEntry } from '../state/sync-state.ts';

const MAX_CONTENT_UNITS = 16_000;
/** A UTF-16 unit takes three bytes at most; the rest completes a character at the cut. */
const MAX_CONTENT_BYTES = 3 * MAX_CONTENT_UNITS + 4;
const READERS = 16;
const HEADING = /^#[^\S\r\n]+(\S.*)/m;

export interface SyncedDocument {
  id: string;
  title: string;
  kind: string;
  scope: string;
  /** The document's key, such as "plans/<file name>". */
  path: string;
  /** The beginning of the file's text. */
  content: string;
  version_number: number;
  last_synced_at: string;
}

/** Every synced document whose file can be read now, in the order of the sync state. */
export async function loadSyncedDocumentIndex(): Promise<SyncedDocument[]> {
  const entries = Object.entries((await readSyncState()).documents);
  const roots = [join(homedir(), '.claude'), userConfigPath()];
  const documents = new Array<SyncedDocument | undefined>(entries.length);
  const unread = entries.entries();
  const reader = async () => {
    const buffer = Buffer.allocUnsafe(MAX_CONTENT_BYTES);
    for (const [index, [key, entry]] of unread) {
      const content = await readContent(roots, key, buffer);
      if (content !== undefined) documents[index] = documentOf(key, entry, content);
    }
  };
  await Promise.all(Array.from({ length: Math.min(READERS, entries.length) }, reader));
  return documents.filter((document) => document !== undefined);
}

export function newestSyncTime(documents: SyncedDocument[]): string | null {
  let newest = '';
  for (const { last_synced_at } of documents) if (last_synced_at > newest) newest = last_synced_at;
  return newest || null;
}

async function readContent(roots: string[], key: string, buffer: Buffer): Promise<string | undefined> {
  for (const root of roots) {
    const path = join(root, key);
    // Other programs write keys too; one with "../" must not make any file of the user's readable.
    if (key.includes('\0') || !isSameOrInside(path, root)) continue;
    const content = await readBeginning(path, buffer);
    if (content !== undefined) return content;
  }
  return undefined;
}

/** Undefined for what cannot be read. Callbacks, because file handles cost too much at a thousand files a call. */
function readBeginning(path: string, buffer: Buffer): Promise<string | undefined> {
  return new Promise((resolve) => {
    // Without O_NONBLOCK, a pipe in a document's place would hold a file thread for ever.
    open(path, constants.O_RDONLY | constants.O_NONBLOCK, (openError, file) => {
      if (openError) return resolve(undefined);
      read(file, buffer, 0, buffer.length, 0, (readError, size) => {
        close(file, () => {});
        resolve(readError ? undefined : firstUnits(buffer.toString('utf8', 0, size), MAX_CONTENT_UNITS));
      });
    });
  });
}

function documentOf(path: string, entry: SyncedDocumentEntry, content: string): SyncedDocument {
  const { document_id: id, kind, scope, version_number, last_synced_at } = entry;
  const title = HEADING.exec(content)?.[1]?.trim() ?? titleFromKey(path);
  return { id, title, kind, scope, path, content, version_number, last_synced_at };
}

function titleFromKey(key: string): string {
  const name = posix.basename(key).replace(/\.(?:md|json)$/i, '');
  return name.toLowerCase() === 'skill' ? posix.basename(posix.dirname(key)) : name;
}
