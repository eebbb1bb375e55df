import { homedir } from 'node:os';
import { literally } from './sentence.ts';

/** Words in quotation marks; an absolute path with what follows it up to a colon, as names may hold spaces; a word. */
const PARTS = /(?<!\w)(["'`])([^"'`\n]*)\1|(?<![^\s"'`])(?:~|[A-Za-z]:)?[\\/](?! )[^:"'`\n]*|[^\s"'`]+/g;

/**
 * What another program said, without the folders in it. Windows judge such a text by its words, and a folder may be
 * called "network". The names of files and web addresses stay, since they tell what is wrong.
 *
 * @param folders those that the program was given: a name with spaces that ends a path can't be told from what follows
 * @example programWords('/home/ann/network/mcp.json is missing') // 'mcp.json is missing'
 */
export function programWords(text: string, folders: readonly string[] = []): string {
  const known = [...folders, homedir()].filter((folder) => folder.length > 1).sort((a, b) => b.length - a.length);
  const short = known.reduce((rest, folder) => rest.replace(patternOf(folder), '~'), text);
  return short.replace(PARTS, (part, mark, quoted, place) => {
    const path: string = mark ? quoted : part;
    if (!/[\\/]/.test(path) || /^\W*(?!file:)\w{2,}:\/\//.test(path)) return part;
    return withoutFolders(path, Boolean(mark) || short[place + part.length] === ':');
  });
}

/** As any program may print it: Git for Windows uses slashes, and JSON doubles each backslash. */
function patternOf(folder: string): RegExp {
  const names = folder.split(/[\\/]+/).map(literally);
  return new RegExp(`${names.join('[\\\\/]+')}(?![\\w-])`, 'gi');
}

/** @param isWhole the path does not go over into a sentence */
function withoutFolders(path: string, isWhole: boolean): string {
  const end = path.split(/[\\/]/).at(-1) ?? '';
  // Only an ending tells a file from a folder.
  if (/\w\.[a-z]\w{0,5}\b/i.test(end)) return end;
  return isWhole ? '…' : end.replace(/^\S*/, '…');
}
