/*
 * Checks the credential store at two levels. The first group puts it over a storage that only
 * reverses bytes, so the rules for its files can be tested without a keyring. The second runs a
 * script in a new process for each list of steps, against a real keyring daemon on a session bus,
 * so what one run leaves for the next is in the credentials folder and the keyring. That group is
 * skipped where the daemons are not installed.
 */
import { type ChildProcess, execFile } from 'node:child_process';
import { readdirSync, readFileSync, rmSync, statSync, symlinkSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';
import type { ProtectedStorage } from '@tarrowind/platform/desktop/desktop-platform.ts';
import {
  joinBus,
  lacksPrograms,
  startKeyring,
  startSessionBus,
} from '@tarrowind/platform/desktop/testing/private-session.ts';
import { sha256Hex } from '@tarrowind/shared/sha256.ts';
import { readFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import { describe, expect, test, vi } from 'vitest';
import { createProtectedCredentialStore } from './protected-credentials.ts';
import type { VaultStep } from './testing/use-vault.ts';

const UNAVAILABLE = 'TARROWIND_PROTECTED_STORAGE_UNAVAILABLE';
const DAMAGED = 'A protected value is damaged or was stored under another keyring.';
const folder = () => join(homedir(), 'credentials');
/**
 * Must name files just as the store does, since the tests change, link and measure them directly.
 */
const fileOf = (key: string) => join(folder(), `${sha256Hex(key)}.bin`);

describe('the files of the vault', () => {
  function vaultOver(backend: string) {
    const storage: ProtectedStorage = {
      isAvailable: async () => true,
      backend: () => backend,
      // Reversing keeps the length, so a text of 16,384 ASCII characters makes a file of exactly
      // the largest size allowed.
      encrypt: async (text) => Buffer.from(text).reverse(),
      decrypt: async (bytes) => Buffer.from(bytes).reverse().toString(),
    };
    return createProtectedCredentialStore(folder(), storage);
  }

  test('a store that protects nothing is refused, but secrets can still be deleted', async () => {
    await vaultOver('secret-service').set('token', 'secret');
    // This storage also says that it is available; its backend name alone gets it refused.
    const vault = vaultOver('basic_text');
    const refusal = { message: 'OS protected credential storage is unavailable.', code: UNAVAILABLE };
    await expect(vault.get('token')).rejects.toMatchObject(refusal);
    await expect(vault.set('token', 'other')).rejects.toMatchObject(refusal);
    await vault.delete('token');
    // Deleting a secret that is already gone succeeds.
    await vault.delete('token');
    expect(readdirSync(folder())).toEqual([]);
  });

  test('a linked or oversized file is not read, and a value that would make one is not stored', async () => {
    const vault = vaultOver('secret-service');
    await vault.set('token', 'x'.repeat(16_384));
    // The size is checked after encryption and before the file is replaced, so the earlier secret
    // survives the refusal.
    await expect(vault.set('token', 'y'.repeat(16_385))).rejects.toThrow('Invalid protected credential.');
    expect(await vault.get('token')).toBe('x'.repeat(16_384));

    // The link leads to a file that can be read, so it is refused for being a link.
    symlinkSync(fileOf('token'), fileOf('linked'));
    writeFileSync(fileOf('large'), 'x'.repeat(16_385));
    for (const key of ['linked', 'large'])
      await expect(vault.get(key)).rejects.toThrow('Invalid protected credential.');
  });
});

describe.skipIf(lacksPrograms('dbus-daemon', 'gnome-keyring-daemon'))('under a real keyring', () => {
  // The run in progress, kept so that a prompt's handler can kill it while it waits.
  let app: ChildProcess;
  // A step of one element reads that key, and a step of two stores the value. The answers come
  // back in the order of the steps.
  async function runApp(...steps: VaultStep[]): Promise<{ answers: unknown[]; log: string[] }> {
    const script = join(import.meta.dirname, 'testing', 'use-vault.ts');
    const running = promisify(execFile)(process.execPath, [script, folder(), JSON.stringify(steps)]);
    app = running.child;
    return JSON.parse((await running).stdout);
  }
  // Fits runs of two steps only: both are refused, but the log gets a single line.
  const refused = {
    answers: [UNAVAILABLE, UNAVAILABLE],
    log: [expect.stringContaining('protected storage unavailable')],
  };

  test('secrets outlive a restart, are unreadable on disk, and survive a keyring that is gone or locked', async () => {
    await startSessionBus();
    let keyring = await startKeyring();
    const first = await runApp(['token'], ['token', 'first-secret'], ['device', 'zweites-Geheimnis-✓']);
    expect(first).toEqual({ answers: [null, 'stored', 'stored'], log: [] });
    expect([folder(), fileOf('token')].map((path) => statSync(path).mode & 0o777)).toEqual([0o700, 0o600]);
    expect(JSON.stringify(readFiles(homedir()))).not.toMatch(/first-secret|Geheimnis/);
    const stored = readFiles(folder());

    await keyring.lock();
    expect(await runApp(['token'], ['token', 'other'])).toEqual(refused);
    await keyring.stop();
    expect(await runApp(['token'], ['token', 'other'])).toEqual(refused);
    // The refused writes left the stored files as they were, which is why the first secret can be
    // read again below.
    expect(readFiles(folder())).toEqual(stored);

    keyring = await startKeyring();
    expect((await runApp(['token'], ['device'])).answers).toEqual(['first-secret', 'zweites-Geheimnis-✓']);
  });

  test('a changed byte or another keyring is an error, never a wrong value', async () => {
    await startSessionBus();
    const keyring = await startKeyring();
    await runApp(['changed', 'secret'], ['kept', 'secret']);
    const bytes = readFileSync(fileOf('changed'));
    // Flips the lowest bit of the last byte. The other secret must still be readable.
    writeFileSync(fileOf('changed'), bytes.with(-1, bytes.at(-1)! ^ 1));
    expect((await runApp(['changed'], ['kept'])).answers).toEqual([DAMAGED, 'secret']);

    await keyring.stop();
    // Removes the old keyring's data but not the credentials folder, so the next keyring meets a
    // file that was encrypted under another key.
    rmSync(join(homedir(), '.local'), { recursive: true });
    await startKeyring();
    expect((await runApp(['kept'])).answers).toEqual([DAMAGED]);
  });

  test('where nobody has made a keyring yet, the first secret has the system ask for one', async () => {
    await startSessionBus();
    let keyring = await startKeyring({ isMade: false });
    const prompter = await joinBus('org.gnome.keyring.SystemPrompter');
    const ask = vi.fn();
    await prompter.serve('/org/gnome/keyring/Prompter', {
      name: 'org.gnome.keyring.internal.Prompter',
      methods: { BeginPrompting: { in: { callback: 'o' }, handler: ask } },
    });
    const decline = () => {
      throw new Error('declined');
    };
    // The second step follows at once, and must not ask again.
    const storeAndRead = () => runApp(['token', 'secret'], ['token']);

    ask.mockImplementationOnce(decline);
    expect(await storeAndRead()).toEqual(refused);
    // The app is killed while the prompt is open. It still prints its answers, but logs nothing.
    ask.mockImplementationOnce(() => void app.kill());
    expect(await storeAndRead(), 'to an app that quits while it asks').toEqual({ ...refused, log: [] });
    ask.mockImplementationOnce(() => void keyring.stop());
    expect(await storeAndRead()).toEqual(refused);
    keyring = await startKeyring({ isMade: false });
    // The prompt fails, but by then a keyring exists, and that is enough for the secret to be
    // stored.
    ask.mockImplementationOnce(() => keyring.make().then(decline));
    expect(await storeAndRead()).toEqual({ answers: ['stored', 'secret'], log: [] });
    // Four runs of two steps each make four prompts, so the second step never asked.
    expect(ask).toHaveBeenCalledTimes(4);
  });

  test('an empty entry, as a killed keyring leaves it, gets a new key; one that holds anything is never replaced', async () => {
    await startSessionBus();
    const keyring = await startKeyring();
    await runApp(['token', 'lost']);
    await keyring.overwrite('no key');
    // The entry has content that is no key. It is refused like a locked keyring, not overwritten.
    expect(await runApp(['token'], ['token', 'new'])).toEqual(refused);
    await keyring.overwrite('');
    // The new key cannot decrypt the old file, so the first read fails; storing replaces that
    // file, and the last read succeeds.
    expect((await runApp(['token'], ['token', 'new'], ['token'])).answers).toEqual([DAMAGED, 'stored', 'new']);
  });
});
