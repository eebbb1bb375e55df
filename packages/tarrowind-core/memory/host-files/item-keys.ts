/** What an item's key tells of its place. */

/** One of several memories in a file. Its key has its title in it, and so need not be its own for long. */
const PART = /^(.*\.md|cursor:memory:[^#]*)#/;

export function sharesItsFile(itemKey: string): boolean {
  return PART.test(itemKey);
}

/** The same for all items of one file. */
export function fileOf(itemKey: string): string {
  return PART.exec(itemKey)?.[1] ?? itemKey;
}

/** The same for all items of one folder. */
export function folderOf(itemKey: string): string {
  return /^.*[/:]/.exec(fileOf(itemKey))?.[0] ?? '';
}

/** Whether an item with this key can have come from the path, whichever its folder. */
export function hasNameOf(itemKey: string, path: string): boolean {
  const name = fileOf(itemKey).slice(folderOf(itemKey).length);
  return `${path}/`.includes(`/${name}/`);
}
