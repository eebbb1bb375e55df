/** A command as the user approved it, so that the approval cannot be spent on another program or on other inputs. */
import { basename, dirname } from 'node:path';
import { digestOpened } from '../../project-files/digest-opened.ts';
import { FileRefusal } from '../../project-files/file-refusal.ts';
import { isCanonical, openInside } from '../../project-files/open-inside.ts';

const MAX_EXECUTABLE_BYTES = 256 * 1024 * 1024;
const MAX_INPUT_BYTES = 256 * 1024;
export const COMMAND_LIMITS = { timeoutMs: 120_000, maxOutputBytes: 16_000 };

const UNFIT = 'Use a bounded regular command file.';
/**
 * Passed to openInside as the words for each kind of path it turns away. An irregular file, a
 * second hard link and a file over its size limit all read the same to the caller.
 */
const REFUSALS = { linked: 'Linked command files require review.', irregular: UNFIT, hardLinked: UNFIT };

/** The order of the members enters the digest that the edit broker gets. */
export interface ReviewedCommand {
  executable: string;
  executableSha256: string;
  args: string[];
  root: string;
  files: { path: string; sha256: string }[];
  timeoutMs: number;
  maxOutputBytes: number;
}

export async function recordReviewedCommand(
  executable: string,
  args: readonly string[],
  root: string,
  inputs: readonly string[],
): Promise<ReviewedCommand> {
  // Both places are checked before any hashing, so a moved program is refused without being read.
  if (!(await isInPlace(executable, root))) throw new FileRefusal('Command location changed.');
  const [executableSha256, files] = await Promise.all([
    hashExecutable(executable),
    Promise.all(inputs.map(async (path) => ({ path, sha256: await hashReviewedInputFile(root, path) }))),
  ]);
  // The argument list is copied, so a later change to the caller's array cannot reach the record.
  // Although the inputs are hashed in parallel, `files` keeps the order of `inputs`.
  return { executable, executableSha256, args: [...args], root, files, ...COMMAND_LIMITS };
}

/**
 * Repeats the checks of recordReviewedCommand against the record and returns nothing when all
 * still holds. The first difference ends it with a FileRefusal.
 */
export async function verifyReviewedCommand({ executable, executableSha256, root, files }: ReviewedCommand) {
  if (!(await isInPlace(executable, root)) || (await hashExecutable(executable)) !== executableSha256) {
    throw new FileRefusal('The reviewed command runtime changed.');
  }
  for (const { path, sha256 } of files) {
    if ((await hashReviewedInputFile(root, path)) !== sha256) {
      throw new FileRefusal('A reviewed command file changed. Review the command again.');
    }
  }
}

async function isInPlace(executable: string, root: string): Promise<boolean> {
  return (await isCanonical(executable)) && (await isCanonical(root));
}

function hashExecutable(path: string): Promise<string> {
  // The program's own folder serves as the root, since the program may lie outside the command's
  // root: `/opt/bin/node` is opened as `node` inside `/opt/bin`.
  return hashCommandFile(dirname(path), basename(path), MAX_EXECUTABLE_BYTES);
}

function hashReviewedInputFile(root: string, path: string): Promise<string> {
  return hashCommandFile(root, path, MAX_INPUT_BYTES);
}

async function hashCommandFile(root: string, path: string, maxBytes: number): Promise<string> {
  await using file = await openInside(root, path, REFUSALS);
  // Compared before reading, so a huge file costs no hashing. A file of exactly `maxBytes` passes.
  if (file.size > maxBytes) throw new FileRefusal(UNFIT);
  const digest = await digestOpened(file, maxBytes);
  if (!digest) throw new FileRefusal('Command file changed.');
  return digest.sha256;
}
