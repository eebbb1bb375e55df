import { type FolderPicture, pictureOf } from '@tarrowind/shared/testing/folder-picture.ts';

/** What a kill may leave behind. Not among it: a journal, a write-ahead, holding, rollback or rejected name. */
const HARMLESS = new RegExp(
  [
    /(^|\/)\.vextal\.(native-)?stage-[^/]+$/,
    /\.(tmp|publish|overlay)$/,
    // Backups and archives; the journals beside them have hidden names.
    /\/vextal-tarrowind-backups\/[^./][^/]*$/,
    /\/stand-in\.(log|json)$/,
  ]
    .map(({ source }) => source)
    .join('|'),
);

/** The folders that are made on the way to a plugin or a backup, and stay. */
const ON_THE_WAY =
  /^\.(cursor(\/plugins(\/local)?)?|gemini(\/(config|antigravity-cli)(\/plugins)?)?)$|\/vextal-tarrowind-backups$/;

/** A home as Cursor and Antigravity see it: after any kill and a recovery it is the old picture or the new. */
export function pictureOfHome(home: string): FolderPicture {
  return Object.fromEntries(Object.entries(pictureOf(home, HARMLESS)).filter(([path]) => !ON_THE_WAY.test(path)));
}
