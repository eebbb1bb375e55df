/** The one setting of Claude Code that turns its own memory off. */
import { readlink, stat } from 'node:fs/promises';
import { homedir } from 'node:os';
import { basename, dirname, join, resolve } from 'node:path';
import { errorCode, errorMessage } from '@tarrowind/shared/errors.ts';
import { appFailures } from '@tarrowind/shared/failures/app.ts';
import { Failure, sentenceOf } from '@tarrowind/shared/failures/failure.ts';
import { memoryFailures } from '@tarrowind/shared/failures/memory.ts';
import { setMode } from '@tarrowind/shared/files/disk.ts';
import { linkStatus } from '@tarrowind/shared/files/link-status.ts';
import { realpathOrResolved } from '@tarrowind/shared/files/real-path.ts';
import { removeFile } from '@tarrowind/shared/files/removing/remove-file.ts';
import { replaceFile } from '@tarrowind/shared/files/writing/replace-file.ts';
import { fieldsOf, parseAgentSettings } from '@tarrowind/shared/json.ts';
import { readMemoryFile } from './memory-files.ts';

/** "disable" turns Claude Code's own memory off; "off" takes that setting away again. */
export type AutoMemoryMode = 'disable' | 'off';

/**
 * `failure` exists only on the failed variant, so a caller has to look at `status` before it can
 * use it.
 */
type AutoMemorySwitchResult =
  { status: 'applied' | 'unchanged'; detail: string } | { status: 'failed'; detail: string; failure: unknown };

const DETAILS = {
  disable: {
    applied: 'set autoMemoryEnabled: false — native auto-memory is off',
    unchanged: 'native auto-memory already disabled',
  },
  off: {
    applied: 'removed Vextal-managed autoMemoryEnabled — reverted to host default',
    unchanged: 'no Vextal-managed memory setting to revert',
  },
};

/**
 * Worked out at each call, so a change of the home folder is followed.
 */
const settingsPath = () => join(homedir(), '.claude', 'settings.json');

export async function readNativeMemoryManaged(): Promise<{ managed: boolean; settingsFile: string }> {
  const settingsFile = settingsPath();
  // The file is read through a link as well, so the target need not be resolved here. Any failure,
  // be it broken JSON or a refused permission, ends as "not managed".
  const settings = await readClaudeUserSettings(settingsFile).catch(() => undefined);
  return { managed: settings?.autoMemoryEnabled === false, settingsFile };
}

/** Never fails, and never overwrites a file that it cannot parse. */
export async function setNativeAutoMemory(mode: AutoMemoryMode): Promise<AutoMemorySwitchResult> {
  try {
    // Resolved once, inside the try, so that the read and the write concern the same file and a
    // failure here is reported like the others.
    const file = await realSettingsFile();
    const settings = await readClaudeUserSettings(file);
    // "disable" asks for the value, "off" for the presence of the key. Settings with
    // `autoMemoryEnabled: true` are thus changed by both modes: one makes it false, the other
    // removes it.
    const isSo = mode === 'disable' ? settings.autoMemoryEnabled === false : !('autoMemoryEnabled' in settings);
    if (isSo) return { status: 'unchanged', detail: DETAILS[mode].unchanged };
    // The spread keeps the other settings and their order. `undefined` is what removes the key,
    // since JSON.stringify leaves out such fields.
    await writeSettings(file, { ...settings, autoMemoryEnabled: mode === 'disable' ? false : undefined });
    return { status: 'applied', detail: DETAILS[mode].applied };
  } catch (error) {
    // Only a refused permission gets a sentence of its own. Other errors pass as they are, among
    // them the one for damaged settings, which already carries its sentence.
    const isLocked = sentenceOf(error) === appFailures.notPermitted;
    const failure = isLocked ? new Failure(memoryFailures.claudeSettingsLocked, errorMessage(error)) : error;
    return { status: 'failed', detail: errorMessage(error), failure };
  }
}

/** The settings are often a link into the user's own repository. It stays one, even when it leads nowhere yet. */
async function realSettingsFile(): Promise<string> {
  const path = await realpathOrResolved(settingsPath());
  // A path that is still a link after resolving leads to something that does not exist yet.
  if (!(await linkStatus(path))?.isSymbolicLink()) return path;
  // A relative target counts from the folder that holds the link: "../dotfiles/claude.json" in
  // "~/.claude" becomes "~/dotfiles/claude.json". An absolute target is taken as it is.
  return resolve(await realpathOrResolved(dirname(path)), await readlink(path));
}

async function readClaudeUserSettings(file: string): Promise<Record<string, unknown>> {
  try {
    return fieldsOf(parseAgentSettings((await readMemoryFile(file)).toString()));
  } catch (error) {
    // No file means no settings, so "disable" goes on to create one while "off" finds nothing to
    // do.
    if (errorCode(error) === 'ENOENT') return {};
    // Only a syntax error means damaged settings. Throwing in either case stops
    // `setNativeAutoMemory` before its write, which is what keeps an unreadable file intact.
    if (!(error instanceof SyntaxError)) throw error;
    throw new Failure(
      memoryFailures.claudeSettingsDamaged,
      `existing settings.json isn't valid JSON: ${error.message}`,
    );
  }
}

async function writeSettings(file: string, settings: object): Promise<void> {
  // The mask drops the file type from the mode, so 0o100644 becomes 0o644. A file that does not
  // exist yet is made readable by its owner only.
  const mode = ((await stat(file).catch(() => undefined))?.mode ?? 0o600) & 0o777;
  // One name for every attempt, so that what a kill left is found again.
  const temporary = join(dirname(file), `.${basename(file)}.vextal.tmp`);
  // Clears what an earlier run may have left under this name before the name is used again.
  await removeFile(temporary);
  await replaceFile(file, `${JSON.stringify(settings, null, 2)}\n`, { mode, temporary });
  // The umask can narrow the mode a file is created with, for instance 0o666 to 0o644 under 022,
  // so the mode is set once more on the finished file.
  await setMode(file, mode);
}
