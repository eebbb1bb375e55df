import { homedir, tmpdir } from 'node:os';
import { join } from 'node:path';
import { sha256Hex } from '@tarrowind/shared/sha256.ts';

/** Systems allow a socket's path 104 to 108 bytes. */
const LONGEST_SOCKET_PATH = 103;

/** Variables that would lead the app back to the person's own files, their agents' files or their running app. */
const OWN_PLACES = [
  /^XDG_\w+_HOME$/,
  /^(LOCAL)?APPDATA$/,
  /^VEXTAL_\w+_(FILE|DIR|SOCKET)$/,
  /^(CLAUDE_CONFIG_DIR|CODEX_HOME)$/,
];

/** The environment in which the app takes another folder for the user's home, and meets no app that runs for theirs. */
export function environmentWithHome(env: NodeJS.ProcessEnv, home: string): NodeJS.ProcessEnv {
  if (home === homedir()) return env;
  return {
    // The display's cookie is looked for in the home folder unless it is named.
    XAUTHORITY: join(homedir(), '.Xauthority'),
    VEXTAL_TARROWIND_SOCKET: socketPathFor(home),
    ...Object.fromEntries(Object.entries(env).filter(([name]) => !OWN_PLACES.some((own) => own.test(name)))),
    HOME: home,
    ...(process.platform === 'win32' && {
      USERPROFILE: home,
      APPDATA: join(home, 'AppData', 'Roaming'),
      LOCALAPPDATA: join(home, 'AppData', 'Local'),
    }),
  };
}

function socketPathFor(home: string): string {
  const name = `tarrowind-${sha256Hex(home).slice(0, 12)}`;
  if (process.platform === 'win32') return `\\\\.\\pipe\\${name}`;
  const usual = join(home, '.config', 'vextal', 'run', 'tarrowind.sock');
  if (Buffer.byteLength(usual) <= LONGEST_SOCKET_PATH) return usual;
  return join(process.env.XDG_RUNTIME_DIR ?? tmpdir(), name, 'tarrowind.sock');
}
