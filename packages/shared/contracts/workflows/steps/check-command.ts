import { isAbsolute } from 'node:path';
import { z } from 'zod';
import { closed, int, list, Sha256Hex, text, Uuid, unique } from '../../fields.ts';

const AbsolutePath = z.string().refine(isAbsolute, 'must be an absolute path');
const Argument = text(0, 4096).refine((argument) => !argument.includes('\0'), 'must not hold a NUL character');
const PinnedFile = closed({ path: AbsolutePath, sha256: Sha256Hex });

/** The command that answers one required check of a persona, pinned to the very files that the user reviewed. */
export const CheckCommand = closed({
  id: Uuid,
  check: text(1, 1000),
  cwd: AbsolutePath,
  executable: AbsolutePath,
  executableSha256: Sha256Hex,
  args: list(Argument, 0, 64),
  files: unique(list(PinnedFile, 1, 32), (file) => file.path, 'must name each file once'),
  timeoutMs: int(100, 600_000),
  maxOutputBytes: int(1, 4096),
});
export type CheckCommand = z.output<typeof CheckCommand>;
