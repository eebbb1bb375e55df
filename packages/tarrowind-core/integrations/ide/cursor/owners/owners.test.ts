import { mkdirSync, readFileSync, renameSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { buildSettings } from '@tarrowind/shared/build-settings.ts';
import { writeFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import {
  CURSOR_PATHS,
  changeCursorState,
  smallCursorPlugin,
  writeRetiredImport,
} from '@tarrowind/stand-ins/agents/homes/cursor-plugins.ts';
import { describe, expect, test } from 'vitest';
import { readCursorBackendOwnership } from './backend-owner.ts';
import { readLegacyCursorCompatibilityPlugin } from './exact-import.ts';
import { readCursorInstalledPlugin } from './installed-plugin.ts';
import { readCursorMarketplaceInventory } from './marketplace-cache.ts';
import { OVERLAY_MARKER, overlayMarker } from './overlay-marker.ts';
import { RETIRED_CACHE_ROOT } from './retired-import-paths.ts';
import { captureCursorLegacyCompatibilityCacheDirectories } from './retired-imports.ts';

const inHome = (...path: string[]) => join(homedir(), ...path);
const capture = async (holdings?: string[]) =>
  (await captureCursorLegacyCompatibilityCacheDirectories(homedir(), holdings)).map((found) => found.relativeHomePath);

describe('a retired import', () => {
  const remote = { vextal: { type: 'http', url: buildSettings.remoteMcpUrl } };
  const elsewhere = { mcpServers: { vextal: { command: 'node', args: ['/x.js'], env: { VEXTAL_HOST: 'cursor' } } } };

  test.each<[string, Record<string, unknown>, boolean]>([
    ['as Cursor made it', {}, true],
    ['with the remote server', { '.mcp.json': remote }, true],
    ['with a server elsewhere', { '.mcp.json': elsewhere }, false],
    ['of another author', { '.claude-plugin/plugin.json': { name: 'vextal', author: { name: 'Robin' } } }, false],
    ['without its hooks', { 'hooks/hooks.json': {} }, false],
    ['half overlaid', { 'hooks/hooks.json': {}, [OVERLAY_MARKER]: overlayMarker('0.0.0') }, true],
    ['with a marker of no version', { 'hooks/hooks.json': {}, [OVERLAY_MARKER]: overlayMarker('next') }, false],
    ['with a marker but another package', { 'package.json': {}, [OVERLAY_MARKER]: overlayMarker('1.0.0') }, false],
  ])('%s', async (_, changes, isImport) => {
    writeRetiredImport(homedir());
    const folder = inHome(CURSOR_PATHS.cachedImport);
    for (const [path, value] of Object.entries(changes)) writeFileSync(join(folder, path), JSON.stringify(value));
    expect(await readLegacyCursorCompatibilityPlugin(folder)).toBe(isImport);
  });

  test('is captured in the cache and the registration, but not in the registration alone', async () => {
    writeRetiredImport(homedir());
    writeFiles(inHome(RETIRED_CACHE_ROOT), { 'main/notes.md': 'Not an import.', '.DS_Store': 'x' });
    expect(await capture()).toEqual([CURSOR_PATHS.cachedImport, CURSOR_PATHS.registeredImport]);
    rmSync(inHome('.cursor/plugins/cache'), { recursive: true });
    expect(await capture()).toEqual([]);
    expect((await readCursorMarketplaceInventory(homedir())).legacyCompatibilityState).toBe('registered');
  });

  test('under another name stops everything, unless we hold it there ourselves', async () => {
    writeRetiredImport(homedir(), { registered: false });
    writeFileSync(inHome(CURSOR_PATHS.cachedImport, '.mcp.json'), JSON.stringify(remote));
    const held = CURSOR_PATHS.cachedImport.replace(/\w+$/, `.$&.vextal-tarrowind-hold-${crypto.randomUUID()}-0`);
    renameSync(inHome(CURSOR_PATHS.cachedImport), inHome(held));
    await expect(capture()).rejects.toThrow('uses an unrecognized revision path');
    expect(await capture([held])).toEqual([]);
    expect((await readCursorMarketplaceInventory(homedir(), [held])).legacyCompatibilityState).toBe('absent');
    await expect(capture([CURSOR_PATHS.cachedImport])).rejects.toThrow('holding allowlist is invalid');
  });
});

describe("Cursor's marketplace cache", () => {
  test('gives its newest copy', async () => {
    for (const [revision, version] of Object.entries({ a: '1.4.0', b: '1.10.0', c: '1.9.0' })) {
      writeFiles(inHome(RETIRED_CACHE_ROOT, revision), smallCursorPlugin(version));
    }
    writeFiles(inHome('.cursor/plugins/cache'), { 'shop/linter/1/readme.md': 'Of another.', 'index.json': '{}' });
    expect((await readCursorMarketplaceInventory(homedir())).native?.version).toBe('1.10.0');
  });

  test('is in conflict with itself when it holds a copy and an import', async () => {
    writeFiles(inHome('.cursor/plugins/cache/shop/vextal/1'), smallCursorPlugin('1.4.0'));
    expect(await readCursorInstalledPlugin(homedir())).toMatchObject({ mode: 'marketplace', localManaged: false });
    writeRetiredImport(homedir(), { registered: false });
    expect(await readCursorInstalledPlugin(homedir())).toMatchObject({ mode: 'conflict', localManaged: false });
  });

  test.each<[string, (path: string) => void, string]>([
    [CURSOR_PATHS.cachedImport, mkdirSync, 'ownership is incomplete or unrecognized'],
    [CURSOR_PATHS.registeredImport, mkdirSync, 'registration ownership is incomplete or unrecognized'],
    [CURSOR_PATHS.cachedImport, (path) => symlinkSync(homedir(), path), 'revision is unsafe'],
    [dirname(CURSOR_PATHS.registeredImport), (path) => symlinkSync(homedir(), path), 'revision is unsafe'],
    [RETIRED_CACHE_ROOT, (path) => symlinkSync(homedir(), path), 'is unsafe|contains a symlink'],
    [`${CURSOR_PATHS.cachedImport}/package.json`, (path) => writeFileSync(path, '[]'), 'metadata is invalid'],
  ])('is refused with something odd at %s', async (path, place, refusal) => {
    writeRetiredImport(homedir());
    rmSync(inHome(path), { recursive: true });
    place(inHome(path));
    await expect(readCursorMarketplaceInventory(homedir())).rejects.toThrow(new RegExp(refusal));
    await expect(capture()).rejects.toThrow(new RegExp(refusal));
  });
});

describe('the backend owner', () => {
  const id = buildSettings.cursorMarketplacePluginId;
  const ours = (...sources: string[]) =>
    JSON.stringify([7, { id: '1', sources: ['user'] }, { id: Number(id), sources }]);
  const read = (env = {}) => readCursorBackendOwnership({ home: homedir(), platform: process.platform, env });

  test.each<[Record<string, string | Uint8Array>, string]>([
    [{ '.a': '[]', '.b': ours('team') }, 'active'],
    [{ '.a': ours('imported') }, 'inactive'],
    [{ 'Backup.a': ours('user'), '/': ours('user') }, 'inactive'],
    [{ '.a': 'no JSON', '.b': ours('user') }, 'unknown'],
    [{ '.a': Buffer.from(ours('user')) }, 'unknown'],
  ])('with the rows %j is %s', async (rows, ownership) => {
    const keyed = Object.entries(rows).map(([key, value]) => [`cursor.plugins.installedIds${key}`, value]);
    changeCursorState(homedir(), Object.fromEntries(keyed));
    const bytes = readFileSync(inHome(CURSOR_PATHS.database));
    expect(await read()).toBe(ownership);
    expect(readFileSync(inHome(CURSOR_PATHS.database))).toEqual(bytes);
  });

  test('is still confirmed when Cursor is just writing', async () => {
    writeRetiredImport(homedir(), { active: true });
    using cursor = new DatabaseSync(inHome(CURSOR_PATHS.database));
    cursor.exec('BEGIN EXCLUSIVE');
    setTimeout(() => cursor.exec('COMMIT'), 20);
    expect(await read()).toBe('active');
  });

  test.runIf(process.platform === 'linux')('is read where XDG_CONFIG_HOME says, and from a database only', async () => {
    writeRetiredImport(homedir(), { active: true });
    renameSync(inHome('.config'), inHome('settings'));
    expect(await read({ XDG_CONFIG_HOME: inHome('settings') })).toBe('active');
    expect(await read({ XDG_CONFIG_HOME: 'settings' })).toBe('unknown');
    writeFiles(homedir(), { [CURSOR_PATHS.database]: 'no database' });
    expect(await read()).toBe('unknown');
  });
});
