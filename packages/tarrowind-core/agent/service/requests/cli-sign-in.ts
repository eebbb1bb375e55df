/** Signs a coding CLI in on macOS: a script that removes itself runs the CLI's own login in the terminal. */
import { randomBytes } from 'node:crypto';
import { lstat, realpath } from 'node:fs/promises';
import { isAbsolute, join } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import type { CodingCliId } from '@tarrowind/shared/app-records/integrations.ts';
import { makeFolder, setMode } from '@tarrowind/shared/files/disk.ts';
import { ensureFolder } from '@tarrowind/shared/files/ensure-folder.ts';
import { removeTree } from '@tarrowind/shared/files/removing/remove-tree.ts';
import { writeNewFile } from '@tarrowind/shared/files/writing/write-new-file.ts';
import { cliEnvironment } from '../../cli/environment.ts';
import { CLI_NAMES } from '../../cli/locator/cli-names.ts';
import type { CliLoginPlan } from '../../cli/locator/locator.ts';

/** @param openPath opens a file with its default application, and answers "" or what went wrong */
export async function openCliSignIn(
  provider: CodingCliId,
  plan: CliLoginPlan,
  directory: string,
  openPath: (path: string) => Promise<string>,
  platform: NodeJS.Platform = process.platform,
): Promise<void> {
  // Checked before the disk is touched, so a refusal leaves nothing to remove.
  if (platform !== 'darwin' || !isSafePath(directory) || !isLoginOf(provider, plan)) {
    throw new Error('Coding agent sign-in is unavailable. Check its installation and try again.');
  }
  // Stays undefined until the folder is made, so the clean-up never removes something that this
  // call did not create.
  let folder: string | undefined;
  try {
    folder = await makeScriptFolder(directory);
    const script = join(folder, 'Sign in.command');
    await writeNewFile(script, scriptText(plan, folder, script));
    await setMode(script, 0o700);
    // Does not wait for the login to end. After a success the folder stays, and the script removes
    // it when it exits.
    const problem = await openPath(script);
    if (problem) throw new Error(problem);
  } catch (cause) {
    // A failed removal is ignored, so that the first failure remains the cause.
    if (folder) await removeTree(folder).catch(() => {});
    throw new Error('Could not open coding agent sign-in. Try again from Vextal Tarrowind.', { cause });
  }
}

function isLoginOf(provider: CodingCliId, { executable, args, env, cwd }: CliLoginPlan): boolean {
  // A login is the one run of a CLI that may open a browser.
  const { NO_OPEN_BROWSER, ...allowed } = cliEnvironment(env);
  // The environment must come through `cliEnvironment` unchanged: a variable that it drops or
  // alters no longer equals its own value. `NO_OPEN_BROWSER` was taken out of `allowed`, so a plan
  // that sets it is refused as well.
  return (
    [executable, cwd, env.HOME].every(isSafePath) &&
    isDeepStrictEqual(args, CLI_NAMES[provider].loginArguments) &&
    Object.entries(env).every(([name, value]) => isSafeValue(value) && allowed[name] === value)
  );
}

/**
 * Refuses control characters, line breaks among them, and DEL. The empty string passes.
 */
function isSafeValue(value: unknown): value is string {
  return typeof value === 'string' && value.length <= 32_768 && !/[^ -~\x80-\uffff]/.test(value);
}

function isSafePath(value: unknown): boolean {
  return isSafeValue(value) && isAbsolute(value);
}

async function makeScriptFolder(directory: string): Promise<string> {
  await ensureFolder(directory);
  // `lstat` does not follow a link, so a link to a real folder is refused too.
  if (!(await lstat(directory)).isDirectory()) throw new Error('The application data folder is a link or a file.');
  // Six random hex digits keep two sign-ins apart.
  const folder = join(await realpath(directory), `cli-sign-in-${randomBytes(3).toString('hex')}`);
  await makeFolder(folder);
  return folder;
}

function scriptText({ executable, args, env, cwd }: CliLoginPlan, folder: string, script: string): string {
  // Name and value form one word, which is quoted as a whole below.
  const variables = Object.entries(env).map(([name, value]) => `${name}=${value}`);
  // The signal traps turn a signal into an exit, such as 143 for TERM (128 + 15), so that the EXIT
  // trap still cleans up. `rmdir` removes the folder only when it is empty. `env -i` gives the
  // login nothing but the plan's variables, and its status is saved before the test overwrites it.
  return `#!/bin/sh
clean_up() { /bin/rm -f ${quoted(script)}; /bin/rmdir ${quoted(folder)} 2>/dev/null; }
trap clean_up EXIT
trap 'exit 129' HUP
trap 'exit 130' INT
trap 'exit 143' TERM
cd ${quoted(cwd)} || exit 1
${['/usr/bin/env', '-i', ...variables, executable, ...args].map(quoted).join(' ')}
status=$?
if [ "$status" -ne 0 ]; then
  /usr/bin/printf '%s\\n' 'Sign-in did not finish. Return to Vextal Tarrowind and try again.'
fi
exit "$status"
`;
}

/**
 * Within single quotes the shell expands nothing, so only the quote itself needs care: it closes
 * the quotes, adds an escaped one and opens them again. `Ann's` becomes `'Ann'\''s'`.
 */
function quoted(word: string): string {
  return `'${word.replaceAll("'", "'\\''")}'`;
}
