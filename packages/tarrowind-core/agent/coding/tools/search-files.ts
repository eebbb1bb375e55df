/*
 * Gives the model a tool that lists paths by a glob or finds lines with a literal text. It walks
 * the worktree from the root with a stack of waiting folders, filters each entry, and reads a file
 * only when a text is asked for. Limits on matches, entries and bytes read bound the work; when
 * one cuts the walk short, the matches so far are returned and marked as truncated.
 */
import { restWhenDue } from '@tarrowind/shared/async/rest.ts';
import { firstUnits } from '@tarrowind/shared/text/cut-text.ts';
import { listInside } from '../../project-files/open-inside.ts';
import { type ToolContext, ToolRefusal } from '../../run-loop/tool.ts';
import { isWalked, MAX_FOLDER_DEPTH } from '../walk-rules.ts';
import {
  boundedLimit,
  defineStrictTool,
  isTextUpTo,
  refusing,
  strictFields,
  strictObjectSchema,
} from './strict-tool.ts';
import { assertOwnCall, requirePermission, type ToolAccess } from './tool-access.ts';
import { FileTooLarge, LINKED_WORKTREE_PATH, readWorktreeText } from './worktree-text.ts';

const MAX_GLOB_LENGTH = 256;
const MAX_TEXT_LENGTH = 1000;
const MAX_LINE_LENGTH = 1000;
/**
 * Counts all entries met, also those that are then skipped.
 */
const MAX_ENTRIES = 10_000;
const MAX_LIMIT = 200;
const DEFAULT_LIMIT = 50;
/** The text that one search reads, in files of the largest size. */
const MAX_SCANNED_FILES = 10;

interface Search {
  glob?: string;
  text?: string;
  limit?: number;
}

/**
 * `line` counts from 1 and, like `text`, is absent when just paths were asked for.
 */
interface SearchResult {
  matches: { path: string; line?: number; text?: string }[];
  truncated: boolean;
}

/**
 * Two dots in a row are refused anywhere, so `a..b` fails as well.
 */
export function isSearchGlob(glob: unknown): glob is string | undefined {
  return glob === undefined || (isTextUpTo(glob, MAX_GLOB_LENGTH) && !glob.includes('..'));
}

export function isSearchText(text: unknown): text is string | undefined {
  return text === undefined || isTextUpTo(text, MAX_TEXT_LENGTH);
}

/**
 * "*" stands for any text, "/" included, and a folder "**" also for no folder. As a regular expression, twenty
 * characters could freeze the app.
 */
export function globMatches(glob: string, path: string): boolean {
  // With every "/" written twice, the two around a folder "**" find their places also where the path has only one.
  const target = withDoubleSlashes(path);
  const pattern = withDoubleSlashes(glob).replace(/\/(\/\*\*\/)+\//g, '/*/');
  const [first = '', ...others] = pattern.split('*');
  const last = others.pop();
  if (last === undefined) return target === first;
  if (!target.startsWith(first)) return false;
  let place = first.length;
  // Taking the earliest place for each piece leaves the most room for the rest, so there is no
  // need to go back and try again.
  for (const piece of others) {
    const found = target.indexOf(piece, place);
    if (found < 0) return false;
    place = found + piece.length;
  }
  // The end may not overlap what is already used: `a*a` must not match `a`, where one letter would
  // serve twice.
  return target.endsWith(last) && target.length - last.length >= place;
}

function withDoubleSlashes(path: string): string {
  return `/${path}`.replaceAll('/', '//');
}

export function searchFilesTool(access: ToolAccess, maxFileBytes: number, isVisible: (path: string) => boolean) {
  const { root } = access.workspace;
  const list = (folder: string) => listInside(root, folder, LINKED_WORKTREE_PATH);

  async function search({ glob, text, limit = DEFAULT_LIMIT }: Search, call: ToolContext): Promise<SearchResult> {
    const matches: SearchResult['matches'] = [];
    const cutShort = { matches, truncated: true };
    // The empty string is the root. Folders are taken from the end, so the one found last is
    // searched first.
    const waiting = [''];
    let [seen, scannedBytes] = [0, 0];
    let truncated = false;
    for (let folder = waiting.pop(); folder !== undefined; folder = waiting.pop()) {
      // Checked again at each folder, so a long search ends soon after the call is no longer
      // valid.
      assertOwnCall(access, call);
      if (matches.length >= limit) return cutShort;
      // If the root cannot be listed, the search fails; a folder below it that cannot be listed,
      // perhaps because it has just been removed, counts as empty.
      for (const entry of await (folder ? list(folder).catch(() => []) : refusing(() => list('')))) {
        // Tested before a file is read, so the last one may go past the limit. With files of up to
        // 1 MiB, no further entry is taken once 10 MiB have been read.
        const isSpent = ++seen > MAX_ENTRIES || scannedBytes >= MAX_SCANNED_FILES * maxFileBytes;
        if (isSpent || matches.length >= limit) return cutShort;
        await restWhenDue();
        const path = folder ? `${folder}/${entry.name}` : entry.name;
        // Comes before the folder is put on the stack, so nothing beneath a hidden folder is met.
        if (!isWalked(entry) || !isVisible(path)) continue;
        if (entry.isDirectory() && path.split('/').length <= MAX_FOLDER_DEPTH) waiting.push(path);
        // An empty glob counts like a missing one and matches all paths.
        if (!entry.isFile() || !globMatches(glob || '**', path)) continue;
        if (!text) {
          matches.push({ path });
          continue;
        }
        const { content } = await readWorktreeText(root, path, maxFileBytes).catch((error) => {
          // A file that is too large might have held a match, so the result is marked as
          // incomplete. Other files that cannot be read are passed over.
          truncated ||= error instanceof FileTooLarge;
          return { content: '' };
        });
        scannedBytes += Buffer.byteLength(content);
        for (const [index, line] of content.split('\n').entries()) {
          if (!line.includes(text)) continue;
          // Reached when one more matching line is found than may be shown, so a file with exactly
          // `limit` matches is not cut short here.
          if (matches.length >= limit) return cutShort;
          matches.push({ path, line: index + 1, text: firstUnits(line, MAX_LINE_LENGTH) });
        }
      }
    }
    return { matches, truncated };
  }

  return defineStrictTool({
    name: 'search_files',
    description:
      'List matching worktree paths or search a literal text string. Results and scanned bytes are bounded; symlinks and Git state are excluded.',
    inputSchema: strictObjectSchema(
      {
        glob: { type: 'string', maxLength: MAX_GLOB_LENGTH },
        text: { type: 'string', maxLength: MAX_TEXT_LENGTH },
        limit: { type: 'integer', minimum: 1, maximum: MAX_LIMIT },
      },
      [],
    ),
    parse(input): Search {
      const fields = strictFields(input, [], ['glob', 'text', 'limit']);
      if (!isSearchGlob(fields.glob)) throw new ToolRefusal('Invalid glob.');
      if (!isSearchText(fields.text)) throw new ToolRefusal('Invalid literal text.');
      if (fields.limit !== undefined) boundedLimit(fields.limit, MAX_LIMIT);
      return { ...fields };
    },
    async run(input, call) {
      // One permission covers the whole search, including the files it reads.
      await requirePermission(access, { kind: 'read', input }, call);
      return search(input, call);
    },
  });
}
