import { readFile } from 'node:fs/promises';
import { homedir, userInfo } from 'node:os';
import { join, relative } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import { buildSettings } from '@tarrowind/shared/build-settings.ts';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import { settingsFailures } from '@tarrowind/shared/failures/settings.ts';
import { removeFile } from '@tarrowind/shared/files/removing/remove-file.ts';
import { replaceFile } from '@tarrowind/shared/files/writing/replace-file.ts';
import type { LoginItem } from '../desktop-platform.ts';
import { escapeMarkup } from './escape-markup.ts';
import { startCommand } from './start-command.ts';
import { exitedWith, outputOf, windowsProgram } from './system-programs.ts';

const NAME = buildSettings.productId;
const RUN_KEY = 'HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Run';
const APPROVAL_KEY = 'HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Explorer\\StartupApproved\\Run';

/** Where a system keeps the one item that starts this app. */
interface Registration {
  /** `enabled` is false when the user switched the item off in the system's settings. */
  find(): Promise<{ program?: string | undefined; args: string[]; enabled: boolean } | undefined>;
  add(executable: string, args: string[]): Promise<void>;
  remove(): Promise<void>;
}

/**
 * The login item of macOS and Windows. Linux has none: there the app writes an autostart entry itself. Nor has an app
 * that runs in a trial home folder, since the system's one item belongs to the app of the person's own.
 */
export function createLoginItem(executable: string, platform = process.platform): LoginItem {
  const ofSystem = registrations[platform];
  const registration = ofSystem && relative(homedir(), userInfo().homedir) === '' ? ofSystem : undefined;
  return {
    async read(args) {
      const item = await registration?.find();
      return {
        openAtLogin: item?.enabled === true && (!args || isDeepStrictEqual(item.args, args)),
        // launchd tells the programs it starts which of its jobs they are.
        openedAtLogin: process.env.XPC_SERVICE_NAME === NAME,
        launchItems: item ? [{ program: item.program, args: item.args }] : [],
      };
    },
    async set(openAtLogin, args) {
      if (!registration) throw new Failure(settingsFailures.notOwnHome);
      await (openAtLogin ? registration.add(executable, args) : registration.remove());
    },
  };
}

const launchAgent: Registration = {
  async find() {
    const args = ['-extract', 'ProgramArguments', 'json', '-o', '-', launchAgentPath()];
    const words = await outputOf({ program: '/usr/bin/plutil', args }).catch(absent);
    if (words === undefined) return undefined;
    const command = JSON.parse(words) as string[];
    const isOurs = (await readFile(launchAgentPath(), 'utf8')) === launchAgentFor(command);
    const overrides = await launchctl('print-disabled', userDomain());
    const disabled = ['disabled', 'true'].some((word) => overrides.includes(`"${NAME}" => ${word}`));
    return { program: isOurs ? command[0] : undefined, args: command.slice(1), enabled: !disabled };
  },
  async add(executable, args) {
    await replaceFile(launchAgentPath(), launchAgentFor([executable, ...args]));
    await launchctl('enable', `${userDomain()}/${NAME}`);
  },
  async remove() {
    await removeFile(launchAgentPath());
  },
};

const runKey: Registration = {
  async find() {
    const value = await reg('query', RUN_KEY).catch(absent);
    if (value === undefined) return undefined;
    // An earlier version named the shell script, which Windows cannot start. Without its arguments it is registered anew.
    const [, program, args = ''] = /REG_SZ\s+"[^"]*wscript\.exe" .*"(.*)"(.*)/i.exec(value) ?? [];
    // Task Manager marks an item as switched off with an odd first byte.
    const disabled = /REG_BINARY\s+.[13579BDF]/.test((await reg('query', APPROVAL_KEY).catch(absent)) ?? '');
    return { program, args: args.match(/\S+/g) ?? [], enabled: !disabled };
  },
  async add(executable, args) {
    const { program, args: options } = startCommand(executable, 'win32');
    const paths = [program, ...options].map((word) => (word.startsWith('//') ? word : `"${word}"`));
    await reg('add', RUN_KEY, '/t', 'REG_SZ', '/d', [...paths, ...args].join(' '), '/f');
    await reg('delete', APPROVAL_KEY, '/f').catch(absent);
  },
  async remove() {
    await reg('delete', RUN_KEY, '/f').catch(absent);
  },
};

const registrations: Partial<Record<NodeJS.Platform, Registration>> = { darwin: launchAgent, win32: runKey };

function launchAgentFor(command: string[]): string {
  const words = command.map((word) => `<string>${escapeMarkup(word)}</string>`).join('');
  return `<?xml version="1.0" encoding="UTF-8"?>
<plist version="1.0"><dict>
  <key>Label</key><string>${NAME}</string>
  <key>ProgramArguments</key><array>${words}</array>
  <key>RunAtLoad</key><true/>
  <key>AbandonProcessGroup</key><true/>
  <key>ProcessType</key><string>Interactive</string>
</dict></plist>
`;
}

function launchAgentPath(): string {
  return join(homedir(), 'Library', 'LaunchAgents', `${NAME}.plist`);
}

function userDomain(): string {
  return `gui/${process.getuid?.()}`;
}

function launchctl(...args: string[]): Promise<string> {
  return outputOf({ program: '/bin/launchctl', args });
}

function reg(verb: string, key: string, ...options: string[]): Promise<string> {
  return outputOf({ program: windowsProgram('System32', 'reg.exe'), args: [verb, key, '/v', NAME, ...options] });
}

/** Both systems' tools end with code 1 when the item is not there. */
function absent(error: unknown): undefined {
  if (!exitedWith(error, 1)) throw error;
}
