/** A Linux desktop session of the running test's own. All that it starts ends with the test. */
import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, writeFileSync } from 'node:fs';
import { delimiter, join } from 'node:path';
import { temporaryFolder } from '@tarrowind/shared/testing/temporary-folder.ts';
import { expect, onTestFinished } from 'vitest';
import type { DesktopSystem } from '../desktop-platform.ts';
import { createSystem } from '../system/create-system.ts';
import { busDaemon, SessionBus } from '../system/session-bus.ts';

const START_TIMEOUT_MS = 60_000;
const PASSWORD = 'password of the test';

const secrets = {
  destination: 'org.freedesktop.secrets',
  path: '/org/freedesktop/secrets',
  interface: 'org.freedesktop.Secret.Service',
};

/** Whether tests that need these programs must be skipped. Under CI none may be, so there it fails instead. */
export function lacksPrograms(...programs: string[]): boolean {
  const folders = (process.env.PATH ?? '').split(delimiter);
  const missing = programs.filter((program) => !folders.some((folder) => existsSync(join(folder, program))));
  if (missing.length > 0 && process.env.CI) throw new Error(`Install ${missing.join(' and ')} to run these tests.`);
  return missing.length > 0;
}

/** Starts a message bus that starts no service by itself, and makes it this test's session bus. */
export async function startSessionBus(folder = temporaryFolder()): Promise<{ stop(): Promise<void> }> {
  const address = `unix:path=${join(folder, 'bus')}`;
  const policy =
    '<policy context="default"><allow send_destination="*"/><allow receive_sender="*"/><allow own="*"/></policy>';
  writeFileSync(join(folder, 'bus.conf'), `<busconfig><listen>${address}</listen>${policy}</busconfig>`);
  const daemon = spawn('dbus-daemon', ['--config-file', join(folder, 'bus.conf'), '--nofork', '--print-address'], {
    stdio: ['ignore', 'pipe', 'ignore'],
  });
  const stop = stopWithTest(daemon);
  await once(daemon.stdout, 'data');
  Object.assign(process.env, { DBUS_SESSION_BUS_ADDRESS: address, XDG_RUNTIME_DIR: folder });
  return { stop };
}

/** Another program's connection to the test's bus, owning the given names. */
export async function joinBus(...names: string[]): Promise<SessionBus> {
  const bus = new SessionBus(() => {});
  onTestFinished(() => bus.dispose());
  for (const name of names) await bus.call(busDaemon, 'RequestName', 'su', name, 0);
  return bus;
}

/** Starts GNOME's keyring with its files in the test's home: unlocked, or as it is where nobody has made one yet. */
export async function startKeyring({ isMade = true } = {}) {
  const options = ['--foreground', '--components=secrets', ...(isMade ? ['--unlock'] : [])];
  const daemon = spawn('gnome-keyring-daemon', options, { stdio: ['pipe', 'ignore', 'ignore'] });
  const stop = stopWithTest(daemon);
  daemon.stdin.end(PASSWORD);
  const bus = await joinBus();
  const defaultCollection = () => bus.call<string>(secrets, 'ReadAlias', 's', 'default').catch(() => '');
  await expect.poll(defaultCollection, { timeout: START_TIMEOUT_MS }).toMatch(isMade ? /^\/./ : /^\/$/);
  const secret = async (text: string) => {
    const [, session] = await bus.call<[string, string]>(secrets, 'OpenSession', 'sv', 'plain', ['s', '']);
    return [session, Buffer.of(), Buffer.from(text), 'text/plain'];
  };
  return {
    stop,
    lock: async () => bus.call(secrets, 'Lock', 'ao', [await defaultCollection()]),
    /** Makes the default keyring without a question. */
    async make() {
      const maker = { ...secrets, interface: 'org.gnome.keyring.InternalUnsupportedGuiltRiddenInterface' };
      const properties = { 'org.freedesktop.Secret.Collection.Label': 'Made by the test' };
      const body = [properties, await secret(PASSWORD)];
      const collection = await bus.call(maker, 'CreateWithMasterPassword', 'a{sv}(oayays)', ...body);
      await bus.call(secrets, 'SetAlias', 'so', 'default', collection);
    },
    /** Overwrites the one entry. */
    async overwrite(text: string) {
      const [[path = '']] = await bus.call<[string[], string[]]>(secrets, 'SearchItems', 'a{ss}', {});
      const entry = { ...secrets, path, interface: 'org.freedesktop.Secret.Item' };
      await bus.call(entry, 'SetSecret', '(oayays)', await secret(text));
    },
  };
}

/** The desktop's windowless half, with the lines that it logs. */
export function startSystem(): { system: DesktopSystem; log: string[] } {
  const log: string[] = [];
  const system = createSystem({ executable: '/opt/tarrowind/tarrowind', log: (line) => log.push(line) });
  onTestFinished(() => system.dispose());
  return { system, log };
}

function stopWithTest(child: ChildProcess): () => Promise<void> {
  const closed = once(child, 'close');
  const stop = async () => {
    child.kill();
    await closed;
  };
  onTestFinished(stop);
  return stop;
}
