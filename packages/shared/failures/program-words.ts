import { homedir } from 'node:os';

/** A path in quotation marks, which may hold spaces, or a word with a slash in it. */
const PATH = /(["'`])((?:\/|~\/|[A-Za-z]:[\\/])[^"'`\n]*)\1|(?<!\S)(?!\w+:\/\/)([^\s"'`]*[\\/][^\s"'`]*)/g;

/**
 * What another program said, without the folders in it. Windows judge such a text by its words, and a folder may be
 * called "network". The names of files stay, since they tell what is wrong.
 *
 * @param folders those that the program was given: without quotation marks, only so are names with spaces found
 * @example programWords('/home/ann/network/mcp.json is missing') // 'mcp.json is missing'
 */
export function programWords(text: string, folders: readonly string[] = []): string {
  const known = [...folders, homedir()].filter((folder) => folder.length > 1).sort((a, b) => b.length - a.length);
  const short = known.reduce((rest, folder) => rest.replaceAll(folder, '~'), text);
  return short.replace(PATH, (_match, _mark, quoted, bare) => fileIn(quoted ?? bare));
}

/** Only an ending tells a file from a folder. */
function fileIn(path: string): string {
  const name = path.split(/[\\/]/).at(-1) ?? '';
  return /.\.\w+[.,:;)]*$/.test(name) ? name : '…';
}
