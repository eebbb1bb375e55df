/*
 * Runs the folder checks of the inventory against real temporary folders and links instead of
 * mocks. First it settles which place counts as Codex's home, then which plugin folder may be
 * captured and later compared, and last which leftovers still count once the agent is gone. Each
 * test builds a home of its own, so none depends on another. Within a test the order matters,
 * because later steps add files or links to the same home and change what the next call sees.
 */
import { mkdirSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { writeFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import { temporaryFolder } from '@tarrowind/shared/testing/temporary-folder.ts';
import { describe, expect, test } from 'vitest';
import { resolveCodexHome } from './codex-home.ts';
import {
  claudeCacheHasLiveVersion,
  claudeSettingsListProductPlugin,
  codexConfigMentionsLegacyCache,
  directoryHasEntries,
} from './leftover-files.ts';
import { assertConfinedFile, assertNativePluginUnchanged, captureNativePluginTree } from './plugin-tree.ts';

test("Codex's home is a folder of its own inside the home, whatever names and links lead there", async () => {
  // The home handed to the resolver is itself a link, so a result spelled with the real path
  // proves that the link was followed.
  const realHome = temporaryFolder();
  const home = join(temporaryFolder(), 'linked');
  symlinkSync(realHome, home);
  writeFiles(realHome, { 'work/codex/config.toml': '' });
  symlinkSync(join(realHome, 'work'), join(realHome, 'link'));
  // This link leads to a folder that does not exist. It must give null, as for a home not yet
  // made, while the link after it leads outside and must be refused.
  symlinkSync(join(realHome, 'gone'), join(realHome, 'nowhere'));
  symlinkSync(temporaryFolder(), join(realHome, 'away'));
  const at = (CODEX_HOME: string) => resolveCodexHome(home, { CODEX_HOME });

  const codexHome = join(realHome, 'work/codex');
  const paths = {
    realHome,
    codexHome,
    codexHomeRelative: 'work/codex',
    codexHomeNamed: codexHome,
    codexCacheRelative: 'work/codex/plugins/cache',
  };
  expect([await at(` ${home}/work/codex/`), await at(codexHome), await at('')]).toEqual([paths, paths, null]);
  // Only `codexHomeNamed` keeps the link inside the home, as Codex's files may spell the path that
  // way. The other paths are the real ones, so both spellings end at `work/codex`.
  expect(await at(`${home}/link/codex`)).toEqual({ ...paths, codexHomeNamed: join(realHome, 'link/codex') });
  expect(await at(`${home}/nowhere`)).toBeNull();
  await expect(at('work/codex')).rejects.toThrow('must be an absolute directory');
  await expect(at(`${home}/../other`)).rejects.toThrow('must stay inside the user home');
  await expect(at(`${home}/away`)).rejects.toThrow('must stay inside the user home');
  await expect(at(home)).rejects.toThrow('must be a dedicated directory');
  await expect(at(`${home}/work/codex/config.toml`)).rejects.toThrow('not a safe regular directory');
  // This has to come last: once `plugins` leads out of the home, the same Codex home that was
  // accepted above is refused.
  symlinkSync(temporaryFolder(), join(codexHome, 'plugins'));
  await expect(at(codexHome)).rejects.toThrow('CODEX_HOME/plugins must stay inside the user home');
});

describe("the plugin's folder", () => {
  // Lays out a home with one installed plugin of version 1.0.0. The environment is a function
  // because it may need the home's path, which exists only from here on. The usual cache root is
  // made even when the plugin lies elsewhere, so a refusal cannot come from its absence.
  function installedAt(folder: string, environment: (home: string) => NodeJS.ProcessEnv = () => ({})) {
    const home = temporaryFolder();
    const installPath = join(home, folder);
    mkdirSync(join(home, '.claude/plugins/cache'), { recursive: true });
    writeFiles(installPath, {
      '.claude-plugin/plugin.json': '{"name":"vextal"}',
      'package.json': '{"name":"vextal","version":"1.0.0"}',
    });
    const capture = (version = '1.0.0') =>
      captureNativePluginTree(
        home,
        'claude-code',
        { pluginId: '', fingerprint: '', version, installPath },
        environment(home),
      );
    return { installPath, capture };
  }
  const cached = 'plugins/cache/vextal-ai/vextal/1.0.0';

  test.each([`.claude/${cached}`, '.config/vextal/native-marketplaces/claude-code/1.0.0-ab/vextal'])(
    'is pinned in %s, and any later change is seen',
    async (folder) => {
      const { installPath, capture } = installedAt(folder);
      // The folder's `package.json` says 1.0.0, so a record that claims 1.0.1 does not describe
      // this folder.
      await expect(capture('1.0.1')).rejects.toThrow('not the exact installed Vextal version');
      const tree = await capture();
      expect(tree.files).toHaveLength(2);
      // Neither captured file is touched here; one file more is enough to make the tree differ.
      writeFiles(installPath, { notes: 'mine' });
      await expect(assertNativePluginUnchanged('claude-code', '1.0.0', tree)).rejects.toThrow('tree changed');
    },
  );

  test('may lie in a configuration folder that the user moved, but nowhere else that the agent names', async () => {
    // With `.` the configuration folder is the home itself, so the plugin lies directly in
    // `plugins/cache` there.
    for (const folder of ['work', '.']) {
      const moved = installedAt(`${folder}/${cached}`, (home) => ({ CLAUDE_CONFIG_DIR: join(home, folder) }));
      expect((await moved.capture()).pluginPath).toBe(moved.installPath);
    }
    // The first folder was fine above, but here no `CLAUDE_CONFIG_DIR` vouches for it. The second
    // is the cache root itself and not a version inside it.
    for (const folder of [`work/${cached}`, '.claude/plugins/cache']) {
      await expect(installedAt(folder).capture()).rejects.toThrow('escaped its exact host cache root');
    }
  });

  test('holds a needed file only if no link leads to it', async () => {
    const root = temporaryFolder();
    writeFiles(root, { 'dist/main.js': '' });
    symlinkSync('dist', join(root, 'linked'));
    await assertConfinedFile(root, 'dist/main.js', 'File');
    // In turn: a real file reached through a linked folder, a folder instead of a file, and a name
    // that does not exist.
    for (const path of ['linked/main.js', 'dist', 'dist/none.js']) {
      await expect(assertConfinedFile(root, path, 'File')).rejects.toThrow('File is missing or unsafe');
    }
  });
});

describe('what is left when the agent is gone', () => {
  test("in Claude Code's settings, even a disabled plugin counts", async () => {
    const home = temporaryFolder();
    const listedIn = (text: string) => {
      writeFiles(home, { '.claude/settings.json': text });
      return claudeSettingsListProductPlugin(home);
    };
    // Must run before the first `listedIn`, while there is no settings file at all.
    expect(await claudeSettingsListProductPlugin(home)).toBe(false);
    expect(await listedIn('{"enabledPlugins":{"other":true}}')).toBe(false);
    // The byte order mark must not spoil the parse, and the value `false` does not matter, since
    // only the key is looked up.
    expect(await listedIn('\uFEFF{"enabledPlugins":{"vextal@vextal-ai":false}}')).toBe(true);
    await expect(listedIn('{"enabledPlugins":[]}')).rejects.toThrow('enabledPlugins settings are invalid');
    await expect(listedIn('{')).rejects.toThrow('could not be safely inspected');
  });

  test('in its cache, a version that it has removed does not', async () => {
    const home = temporaryFolder();
    const cache = join(home, '.claude/plugins/cache/vextal-ai/vextal');
    writeFiles(cache, { '1.0.0/.orphaned_at': '1' });
    expect(await claudeCacheHasLiveVersion(home)).toBe(false);
    // The marked 1.0.0 stays beside it: one version without the mark is enough.
    writeFiles(cache, { '1.1.0/package.json': '{}' });
    expect(await claudeCacheHasLiveVersion(home)).toBe(true);
  });

  test('a folder is not read to any length', async () => {
    const home = temporaryFolder();
    expect(await directoryHasEntries(home, ['cache'], 'Cache')).toBe(false);
    // Exactly 512 entries, named 0 to 511, are still allowed. The file added below is the 513th,
    // at which the listing gives up.
    writeFiles(join(home, 'cache'), Object.fromEntries(Array.from({ length: 512 }, (_, n) => [n, ''])));
    expect(await directoryHasEntries(home, ['cache'], 'Cache')).toBe(true);
    writeFiles(home, { 'cache/more': '' });
    await expect(directoryHasEntries(home, ['cache'], 'Cache')).rejects.toThrow('Cache is unexpectedly large');
  });

  test("Codex's files count if they mention the cache; an empty one is no obstacle", async () => {
    const home = temporaryFolder();
    writeFiles(home, { '.codex/config.toml': '' });
    expect(await codexConfigMentionsLegacyCache(home, ['.codex'])).toBe(false);
    // The file holds two backslashes and `.CODEX` in capitals. The search works on the raw text,
    // turns each run of slashes into one `/` and ignores case, so this still matches the cache
    // below `.codex`.
    writeFiles(home, { '.codex/hooks.json': `"${home}\\\\.CODEX/plugins/cache/vextal/vextal/1.0.0"` });
    expect(await codexConfigMentionsLegacyCache(home, ['.codex'])).toBe(true);
  });
});
