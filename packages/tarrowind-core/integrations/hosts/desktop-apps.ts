/** The agents' desktop applications on macOS, and the command lines that some of them carry. */
import { execFile } from 'node:child_process';
import { readFile, stat } from 'node:fs/promises';
import { isAbsolute, join } from 'node:path';
import { promisify } from 'node:util';
import type { IntegrationHostId } from '@tarrowind/shared/app-records/integrations.ts';

const MAX_PROPERTY_LIST_BYTES = 128 * 1024;

const DESKTOP_APPS: Record<IntegrationHostId, { names: string[]; identifier: string }> = {
  'claude-code': { names: ['Claude.app'], identifier: 'com.anthropic.claudefordesktop' },
  codex: { names: ['ChatGPT.app', 'Codex.app'], identifier: 'com.openai.codex' },
  cursor: { names: ['Cursor.app'], identifier: 'com.todesktop.230313mzl4w4u92' },
  antigravity: { names: ['Antigravity.app'], identifier: 'com.google.antigravity' },
};

/** What was read from binary property lists. That starts a program, and the same few bundles are looked at all day. */
const converted = new Map<string, string>();

export const isAppBundleName = (path: string) => /\.app$/i.test(path);

/** The first bundle that says it is the agent's, the user's choice before the usual places. Never fails. */
export async function findDesktopApp(
  hostId: IntegrationHostId,
  home: string,
  chosen?: string,
  candidates?: readonly string[],
): Promise<string | undefined> {
  const { names, identifier } = DESKTOP_APPS[hostId];
  const usual = candidates ?? names.flatMap((name) => [`/Applications/${name}`, join(home, 'Applications', name)]);
  for (const path of new Set(chosen && isAppBundleName(chosen) ? [chosen, ...usual] : usual)) {
    if (isAbsolute(path) && (await readBundleProperty(path, 'CFBundleIdentifier')) === identifier) return path;
  }
  return undefined;
}

/** A text of a bundle's property list, or undefined if it cannot be read. */
export async function readBundleProperty(
  bundle: string,
  key: 'CFBundleIdentifier' | 'CFBundleShortVersionString',
): Promise<string | undefined> {
  try {
    const path = join(bundle, 'Contents', 'Info.plist');
    const status = await stat(path);
    if (!status.isFile() || status.size > MAX_PROPERTY_LIST_BYTES) return undefined;
    const text = await readFile(path, 'utf8');
    if (!text.startsWith('bplist')) return new RegExp(`<key>${key}</key>\\s*<string>([^<]*)</string>`).exec(text)?.[1];
    const question = [key, path, status.ino, status.size, status.ctimeMs].join();
    const known = converted.get(question);
    if (known !== undefined) return known;
    const limits = { timeout: 5000, killSignal: 'SIGKILL', maxBuffer: 1024 } as const;
    const { stdout } = await promisify(execFile)('/usr/bin/plutil', ['-extract', key, 'raw', '-o', '-', path], limits);
    converted.set(question, stdout.trim());
    return stdout.trim();
  } catch {
    return undefined;
  }
}

/** The command line inside an application that the user chose; any other path as it is. */
export async function cliInsideAppBundle(
  hostId: IntegrationHostId,
  path: string,
  platform: NodeJS.Platform = process.platform,
): Promise<string> {
  if (platform !== 'darwin' || !isAppBundleName(path)) return path;
  const resources = join(path, 'Contents', 'Resources');
  if (hostId === 'cursor') return join(resources, 'app', 'bin', 'cursor');
  if (hostId !== 'codex') return path;
  const packaged = join(resources, 'codex-cli', 'bin', 'codex');
  return stat(packaged).then(
    () => packaged,
    () => join(resources, 'codex'),
  );
}
