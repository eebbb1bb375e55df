import { join } from 'node:path';
import type { HostReadStatus, SkipReason, SkipRecord } from '@tarrowind/shared/app-records/agent-files.ts';
import type { SyncKind } from '@tarrowind/shared/app-records/memory-sync.ts';
import { restWhenDue } from '@tarrowind/shared/async/rest.ts';
import { errorCode } from '@tarrowind/shared/errors.ts';
import { assertDriveAnswers } from '@tarrowind/shared/files/drive-answers.ts';
import { isSameOrInside } from '@tarrowind/shared/files/paths.ts';
import { realpathOrResolved } from '@tarrowind/shared/files/real-path.ts';
import { firstUnits } from '@tarrowind/shared/text/cut-text.ts';
import { toDisplayPath } from './display-paths.ts';
import {
  type DirEntry,
  digestOfFile,
  type FileText,
  isAbsentPathError,
  lookAt,
  namesIn,
  readFileText,
} from './file-access.ts';
import type { HostItem, HostReadResult, ReaderHost } from './host-items.ts';
import { secretFreeBody, secretFreeTitle, TITLE_UNITS } from './secret-free.ts';

const KIB = 1024;
const MIB = 1024 * KIB;
const LOOKS_AT_ONCE = 32;

export const hostReadLimits = Object.freeze({
  maxDepth: 3,
  filesPerHost: 200,
  memoryFileBytes: 128 * KIB,
  planFileBytes: 64 * KIB,
  skillFileBytes: 64 * KIB,
  settingsFileBytes: 256 * KIB,
  hostBytes: 2 * MIB,
  skillFoldersPerHost: 200,
  resourcesPerSkill: 200,
  resourceHashBytes: 16 * MIB,
});

/** Follows a link, as of dotfiles; one that a repository brings could lead to anything. Fails while the drive is silent. */
export async function ownSettingsFile(path: string): Promise<string> {
  await assertDriveAnswers(path);
  return realpathOrResolved(path);
}

type ItemInput = Pick<HostItem, 'item_key' | 'title' | 'body' | 'scope' | 'updated_at' | 'plan' | 'skill'> & {
  /** The file or folder that the item came from. */
  abs: string;
  experimental?: boolean;
};

/**
 * One reading of one agent's memories, plans or skills: it refuses links, keeps to the limits, and gathers the items
 * and the reasons for all that it passed over. No trouble with a file makes it fail.
 */
export class HostReader {
  readonly host: ReaderHost;
  readonly kind: SyncKind;
  readonly home: string;
  readonly ferylRoot: string | null;
  readonly skipped: SkipRecord[] = [];
  readonly sources: string[] = [];
  readonly notes: string[] = [];
  readonly files: DirEntry[] = [];
  readonly items: HostItem[] = [];
  readonly counts: Record<string, number> = {};
  keyPrefix: string | undefined;
  #files = 0;
  #bytes = 0;
  /** An index gives thousands of items from one path. */
  #lastDisplayed = { abs: '', path: '' };

  constructor(host: ReaderHost, kind: SyncKind, home: string, ferylRoot: string | null = null) {
    this.host = host;
    this.kind = kind;
    this.home = home;
    this.ferylRoot = ferylRoot;
  }

  /** So many times as much may be read from now on. */
  renewLimits(times: number): void {
    this.#files = hostReadLimits.filesPerHost * (1 - times);
    this.#bytes = hostReadLimits.hostBytes * (1 - times);
  }

  display(abs: string): string {
    if (abs !== this.#lastDisplayed.abs) {
      this.#lastDisplayed = { abs, path: toDisplayPath(abs, this.home, this.ferylRoot) };
    }
    return this.#lastDisplayed.path;
  }

  skip(abs: string, reason: SkipReason, detail?: string): null {
    this.skipped.push({ displayPath: this.display(abs), reason, ...(detail !== undefined && { detail }) });
    return null;
  }

  addSource(abs: string): void {
    const path = this.display(abs);
    if (!this.sources.includes(path)) this.sources.push(path);
  }

  addItem(input: ItemInput): HostItem {
    const title = secretFreeTitle(input.title);
    const body = secretFreeBody(input.body);
    const item: HostItem = {
      host: this.host,
      kind: this.kind,
      item_key: input.item_key,
      title: firstUnits(title.text, TITLE_UNITS),
      body: body.text,
      content_hash: body.hash,
      displayPath: this.display(input.abs),
      scope: input.scope,
      updated_at: input.updated_at,
      bytes: body.bytes,
      redactions: title.redactions + body.redactions,
      experimental: input.experimental ?? false,
    };
    if (input.plan) item.plan = input.plan;
    if (input.skill) item.skill = input.skill;
    this.items.push(item);
    return item;
  }

  /** The entry itself, not what it links to; null when it is absent or, with a record, unreadable. */
  lstat(abs: string): Promise<DirEntry | null> {
    return lookAt(abs).catch((error) => this.#failed(abs, error));
  }

  /** Only a real folder is one. */
  async isDir(abs: string, recordLinks = true): Promise<boolean> {
    const entry = await this.lstat(abs);
    if (entry?.kind === 'symlink' && recordLinks) this.skip(abs, 'symlink');
    return entry?.kind === 'dir';
  }

  /** A repository may bring a link that leads out of it, and what lies there must not be uploaded unasked. */
  async liesInWorkspace(folder: string): Promise<boolean> {
    if (!this.ferylRoot) return false;
    return isSameOrInside(await realpathOrResolved(folder), await realpathOrResolved(this.ferylRoot));
  }

  /** A folder's entries, by name. */
  async list(folder: string): Promise<DirEntry[]> {
    await restWhenDue();
    const names = (await namesIn(folder).catch((error) => this.#failed(folder, error)))?.sort() ?? [];
    const entries: DirEntry[] = [];
    for (let start = 0; start < names.length; start += LOOKS_AT_ONCE) {
      const looks = names
        .slice(start, start + LOOKS_AT_ONCE)
        .map((name) => lookAt(join(folder, name)).catch(() => null));
      entries.push(...(await Promise.all(looks)).filter((entry) => entry !== null));
    }
    return entries;
  }

  /** The accepted files down to a depth, where the folder's own files lie at depth 1. */
  async walk(
    root: string,
    accept: (name: string, relativePath: string) => boolean,
    { maxDepth = hostReadLimits.maxDepth }: { maxDepth?: number } = {},
  ): Promise<DirEntry[]> {
    const files: DirEntry[] = [];
    const visit = async (folder: string, prefix: string, levelsLeft: number): Promise<void> => {
      for (const entry of await this.list(folder)) {
        if (entry.kind === 'dir') {
          if (levelsLeft > 1) await visit(entry.abs, `${prefix}${entry.name}/`, levelsLeft - 1);
          else this.skip(entry.abs, 'too_deep');
        } else if (accept(entry.name, prefix + entry.name)) {
          if (entry.kind === 'symlink') this.skip(entry.abs, 'symlink');
          if (entry.kind === 'file') files.push(entry);
        }
      }
    };
    await visit(root, '', Math.min(maxDepth, hostReadLimits.maxDepth));
    return files;
  }

  /** The text of a regular file, named by its path or by an entry just listed. Settings don't count toward the budget. */
  async readText(file: string | DirEntry, cap: number, { countTowardBudget = true } = {}): Promise<FileText | null> {
    await restWhenDue();
    const entry = typeof file === 'string' ? await this.lstat(file) : file;
    if (entry?.kind === 'symlink') return this.skip(entry.abs, 'symlink');
    if (entry?.kind !== 'file') return null;

    const { abs, size } = entry;
    const { filesPerHost, hostBytes } = hostReadLimits;
    if (countTowardBudget) this.files.push(entry);
    if (size > cap) return this.skip(abs, 'too_large', `${size} bytes > ${cap}`);
    if (countTowardBudget) {
      if (this.#files >= filesPerHost) return this.skip(abs, 'file_cap', `>${filesPerHost} files`);
      if (this.#bytes + size > hostBytes) return this.skip(abs, 'host_byte_cap', `>${hostBytes} bytes`);
    }

    const read = await readFileText(entry, cap).then(
      (text) => text ?? this.skip(abs, 'too_large'),
      (error) => (errorCode(error) === 'ELOOP' ? this.skip(abs, 'symlink') : this.#failed(abs, error)),
    );
    if (read && countTowardBudget) {
      this.#files++;
      this.#bytes += read.bytes;
    }
    // UTF-16 read as UTF-8 is gibberish, in which no secret would be recognised. A memory may lack some characters, but
    // a plan would replace the sound text that the other agents go by.
    const isGarbled = read?.text.includes('\0') || (this.kind === 'plan' && read?.isUtf8 === false);
    return isGarbled ? this.skip(abs, 'format_unsupported', 'not UTF-8 text') : read;
  }

  /** Null for a file that is too large or unreadable. Nothing is recorded or counted. */
  async sha256File(entry: DirEntry, cap: number): Promise<string | null> {
    return entry.size > cap ? null : digestOfFile(entry, cap).catch(() => null);
  }

  /** The status that the items and the skips amount to. */
  itemsStatus(): HostReadStatus {
    if (this.items.length > 0) return this.items.every(({ scope }) => scope === 'unscoped') ? 'unscoped' : 'waiting';
    const hadTrouble = this.skipped.some(({ reason }) => reason !== 'other_root' && reason !== 'excluded');
    return hadTrouble ? 'needs_attention' : 'no_memories_yet';
  }

  result(
    status: HostReadStatus,
    { flags = [], experimental = false }: { flags?: HostReadStatus[]; experimental?: boolean } = {},
  ): HostReadResult {
    const { host, kind, items, keyPrefix, files, skipped, sources, notes, counts } = this;
    const others = [...new Set(flags)].filter((flag) => flag !== status);
    return {
      host,
      kind,
      status,
      flags: others,
      items,
      keyPrefix,
      files,
      skipped,
      sources,
      experimental,
      notes,
      counts,
    };
  }

  #failed(abs: string, error: unknown): null {
    return isAbsentPathError(error) ? null : this.skip(abs, 'unreadable');
  }
}
