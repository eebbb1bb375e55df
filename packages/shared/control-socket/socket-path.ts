import { userInfo } from 'node:os';
import { join } from 'node:path';
import { userConfigPath } from '../files/user-config.ts';
import { TARROWIND_SOCKET_ENV } from './protocol.ts';

/** The usual folder of the socket, its owner lock and the pid file. It does not follow the socket override. */
export function tarrowindRunDir(): string {
  return userConfigPath('run');
}

/** Where the app listens: a Unix socket, or on Windows a named pipe. */
export function tarrowindSocketPath(env: NodeJS.ProcessEnv = process.env): string {
  const override = env[TARROWIND_SOCKET_ENV];
  if (override) return override;
  if (process.platform === 'win32') return `\\\\.\\pipe\\vextal-tarrowind-${userInfo().username}`;
  return join(tarrowindRunDir(), 'tarrowind.sock');
}
