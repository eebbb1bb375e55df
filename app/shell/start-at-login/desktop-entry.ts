/** Start at login on Linux: the app's entry in the user's autostart folder. */
import { randomUUID } from 'node:crypto';
import { access, constants, lstat, readFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { isAbsolute, join } from 'node:path';
import { UNEXPLAINED } from '@tarrowind/shared/failures/app.ts';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import { settingsFailures } from '@tarrowind/shared/failures/settings.ts';
import { linkStatus } from '@tarrowind/shared/files/link-status.ts';
import { removeFile } from '@tarrowind/shared/files/removing/remove-file.ts';
import { replaceFile } from '@tarrowind/shared/files/writing/replace-file.ts';
import { ownAppImage } from '../own-app-image.ts';
import { AUTOSTART_ARGUMENT, type Registration } from './registration.ts';

const ENTRY_NAME = 'vextal-tarrowind.desktop';
const MAIN_GROUP = '[Desktop Entry]';
/** The settings that turn an entry off, wherever in its main group they stand. */
const OFF_SWITCHES = new Map([
  ['hidden', 'true'],
  ['x-gnome-autostart-enabled', 'false'],
]);

export function desktopEntryRegistration(ownExecutable: string): Registration {
  return {
    // A missing or unreadable entry counts as off.
    isEnabled: () => isEntryEnabled().catch(() => false),
    hasMarker: () =>
      readFile(entryPath(), 'utf8').then(
        (text) => text.includes(AUTOSTART_ARGUMENT),
        () => true,
      ),
    async program() {
      const text = await readFile(entryPath(), 'utf8');
      // Undoes `quoteForExec`: `"/opt/a\$b%%c"` in the file gives `/opt/a$b%c`.
      const path = /^Exec="(.*)"/m.exec(text)?.[1]?.replace(/\\(.)/g, '$1').replaceAll('%%', '%');
      // The path counts only if writing it again gives this very text. An entry that was edited by
      // hand, even in another line, yields undefined.
      return path && text === entryFor(path) ? path : undefined;
    },
    async set(enabled) {
      // An AppImage runs from a mount that is gone by the next login; the image itself stays.
      if (enabled) await writeEntry(ownAppImage(ownExecutable, process.env) ?? ownExecutable);
      else await removeFile(entryPath());
    },
  };
}

/** The keys and values of an entry's main group, in lower case; undefined when it has no such group. */
export function parseDesktopEntry(text: string): Map<string, string> | undefined {
  // Stays undefined until the main group's header is met, which tells "no such group" from an
  // empty one.
  let keys: Map<string, string> | undefined;
  let inMainGroup = false;
  for (const line of text.split('\n').map((raw) => raw.trim())) {
    const equals = line.indexOf('=');
    if (line.startsWith('[') && line.endsWith(']')) {
      // Any other header ends the main group, so keys of an additional action are not mistaken for
      // the entry's own. A second main header goes on filling the same map.
      inMainGroup = line === MAIN_GROUP;
      if (inMainGroup) keys ??= new Map();
    } else if (keys && inMainGroup && equals > 0 && !line.startsWith('#')) {
      const key = line.slice(0, equals).trim().toLowerCase();
      const value = line
        .slice(equals + 1)
        .trim()
        .toLowerCase();
      // The first value of a key stands, except that a value turning the entry off always wins.
      // `Hidden=false` followed by `Hidden=true` gives `true`, and so does the reverse order.
      if (!keys.has(key) || OFF_SWITCHES.get(key) === value) keys.set(key, value);
    }
  }
  return keys;
}

async function isEntryEnabled(): Promise<boolean> {
  // `lstat` does not follow links, so a symbolic link in the entry's place counts as not enabled.
  if (!(await lstat(entryPath())).isFile()) return false;
  const keys = parseDesktopEntry(await readFile(entryPath(), 'utf8'));
  // A switch that is absent leaves the entry on.
  return keys !== undefined && [...OFF_SWITCHES].every(([key, off]) => keys.get(key) !== off);
}

async function writeEntry(executable: string): Promise<void> {
  // Comes first, so that a refused program leaves the present entry untouched.
  await checkExecutable(executable);
  // Ends in `.tmp`, not `.desktop`, so a leftover is not taken for an autostart entry.
  const temporary = join(autostartFolder(), `.${ENTRY_NAME}.${randomUUID()}.tmp`);
  await replaceFile(entryPath(), entryFor(executable), { temporary });
}

/**
 * `program` compares whole files with this text. After a change to any line here, entries written
 * earlier no longer match and their program is reported as undefined.
 */
function entryFor(executable: string): string {
  const lines = [
    MAIN_GROUP,
    'Type=Application',
    'Name=Vextal Tarrowind',
    `Exec=${quoteForExec(executable)} ${AUTOSTART_ARGUMENT}`,
    'X-GNOME-Autostart-enabled=true',
  ];
  return `${lines.join('\n')}\n`;
}

async function checkExecutable(path: string): Promise<void> {
  if (!isAbsolute(path)) throw new Failure(UNEXPLAINED, 'Tarrowind autostart executable must be an absolute path');
  // The rest of such a path would become keys of the entry, a second command among them.
  if (/[\r\n]/.test(path))
    throw new Failure(UNEXPLAINED, 'Tarrowind autostart executable must have no line break in its path');
  const status = await linkStatus(path);
  if (!status?.isFile()) {
    // Nothing at the path is explained to the user as an app that has moved; a folder or other
    // non-file there has no such explanation.
    const sentence = status ? UNEXPLAINED : settingsFailures.appMoved;
    throw new Failure(sentence, 'Tarrowind autostart executable is not a regular file');
  }
  // Rejects when this user may not execute the file.
  await access(path, constants.X_OK);
}

function quoteForExec(path: string): string {
  // A percent sign starts a field code in `Exec`, so it is doubled. Backslash, backtick, double
  // quote and dollar keep a special meaning inside the quotes and get a backslash. `program` must
  // undo both, so the two change together.
  return `"${path.replaceAll('%', '%%').replace(/[\\`"$]/g, '\\$&')}"`;
}

function entryPath(): string {
  return join(autostartFolder(), ENTRY_NAME);
}

function autostartFolder(): string {
  const configured = process.env.XDG_CONFIG_HOME?.trim() ?? '';
  // A relative `XDG_CONFIG_HOME` is ignored like an unset one, and `.config` in the home folder is
  // used instead.
  return join(isAbsolute(configured) ? configured : join(homedir(), '.config'), 'autostart');
}
