import fs from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';

const BY_PATH = ['readdir', 'readFile', 'link', 'unlink', 'rename', 'mkdir', 'rmdir'] as const;

/** For files that stand in for others: what to tell for their inodes. */
export const toldInodes = new Map<bigint, bigint>();

/**
 * Until the result is disposed of, `node:fs/promises` makes its commonest calls on this thread. They are the same
 * calls on the same files; but a guarded transaction makes thousands, and on a busy machine each waits for the thread
 * pool many times longer than it works.
 */
export function instantFiles(): Disposable {
  const original = { ...fs.promises };
  const instant = BY_PATH.map((name) => [
    name,
    async (...args: unknown[]) => withoutStack(() => Reflect.apply(fs[`${name}Sync`], fs, args)),
  ]);
  const realpath = async (path: string) => withoutStack(() => fs.realpathSync.native(path));
  replaceCalls({ ...Object.fromEntries(instant), lstat, stat, realpath, open, opendir });
  return { [Symbol.dispose]: () => replaceCalls(original) };
}

/** For all that import `node:fs/promises`, until it is called again. */
export function replaceCalls(calls: object): void {
  for (const [name, call] of Object.entries(calls)) Reflect.set(fs.promises, name, call);
  syncBuiltinESMExports();
}

/** Many calls ask for what is not there, and the stack of that answer would take longer than the call. */
function withoutStack<T>(call: () => T): T {
  const { stackTraceLimit } = Error;
  Error.stackTraceLimit = 0;
  try {
    return call();
  } finally {
    Error.stackTraceLimit = stackTraceLimit;
  }
}

async function lstat(path: string, options?: fs.StatOptions) {
  return telling(withoutStack(() => fs.lstatSync(path, options)!));
}

async function stat(path: string, options?: fs.StatOptions) {
  return telling(withoutStack(() => fs.statSync(path, options)!));
}

function telling<T extends fs.Stats | fs.BigIntStats>(status: T): T {
  const told = toldInodes.get(BigInt(status.ino));
  if (told !== undefined) status.ino = typeof status.ino === 'bigint' ? told : Number(told);
  return status;
}

async function opendir(path: string) {
  return fs.readdirSync(path, { withFileTypes: true });
}

async function open(path: string, flags: string | number = 'r', mode?: number) {
  const fd = withoutStack(() => fs.openSync(path, flags, mode));
  let isOpen = true;
  async function close() {
    if (isOpen) fs.closeSync(fd);
    isOpen = false;
  }
  return {
    stat: async (options?: fs.StatOptions) => telling(fs.fstatSync(fd, options)),
    async read(buffer: Buffer, offset = 0, length = buffer.length - offset, position: number | null = null) {
      return { buffer, bytesRead: fs.readSync(fd, buffer, offset, length, position) };
    },
    readFile: async (encoding?: BufferEncoding) => fs.readFileSync(fd, { encoding }),
    writeFile: async (contents: string | Uint8Array) => fs.writeFileSync(fd, contents),
    truncate: async (length: number) => fs.ftruncateSync(fd, length),
    chmod: async (permissions: number) => fs.fchmodSync(fd, permissions),
    sync: async () => fs.fsyncSync(fd),
    close,
    [Symbol.asyncDispose]: close,
  };
}
