/**
 * The names that stand beside a journal while it is written. A text is written under a staging name, and gets its
 * write-ahead name only once it is whole and flushed; that name tells which file the text is meant for.
 */
import { randomUUID } from 'node:crypto';
import { basename, dirname, join } from 'node:path';
import { type FileIdentity, parseInode } from '../entry-identity.ts';
import { UUID_V4 } from '../home-paths.ts';
import { StoredIdentity, TransactionId } from './stored-records.ts';

export interface WriteIntent {
  id: string;
  /** The journal that is to be rewritten; none if it is to be created. */
  target?: FileIdentity | undefined;
}

const INTENT = new RegExp(`^(?:create-(${UUID_V4})|rewrite-(${UUID_V4})-(\\d+)-(\\d+))$`);
const STAGING = new RegExp(`^\\.(.+)\\.${UUID_V4}\\.staging$`);

export const writeAheadPrefix = (journal: string) => `${basename(journal)}.vextal-`;

export function writeAheadPath(journal: string, { id, target }: WriteIntent): string {
  if (!TransactionId.safeParse(id).success) {
    throw new Error('Cursor journal write-ahead transaction identity is invalid');
  }
  return `${journal}.vextal-${target ? `rewrite-${id}-${target.device}-${target.inode}` : `create-${id}`}`;
}

export function newStagingPath(writeAhead: string): string {
  return join(dirname(writeAhead), `.${basename(writeAhead)}.${randomUUID()}.staging`);
}

export function parseWriteAheadName(journal: string, name: string): WriteIntent | undefined {
  const prefix = writeAheadPrefix(journal);
  const [, created, rewritten, device, digits = ''] =
    (name.startsWith(prefix) && INTENT.exec(name.slice(prefix.length))) || [];
  if (created) return { id: created };
  const target = StoredIdentity.safeParse({ device: Number(device), inode: parseInode(digits) }).data;
  return rewritten && target ? { id: rewritten, target } : undefined;
}

/** The write-ahead name that a staging file was to get. */
export function parseStagingName(name: string): string | undefined {
  return STAGING.exec(name)?.[1];
}
