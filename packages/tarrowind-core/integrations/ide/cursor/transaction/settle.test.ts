import { readdirSync } from 'node:fs';
import { homedir } from 'node:os';
import { basename, join } from 'node:path';
import { CRASH_TEST_TIMEOUT, crashAtEveryEffect } from '@tarrowind/shared/testing/crash-harness.ts';
import { readFiles, writeFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import { CURSOR_PATHS, writeRetiredImport } from '@tarrowind/stand-ins/agents/homes/cursor-plugins.ts';
import { describe, expect, it } from 'vitest';
import { pictureOfHome } from '../../../testing/home-picture.ts';
import { CURSOR_BACKUPS } from '../legacy/snapshot.ts';
import { migrateWiring, settle, writeLegacyHome } from './testing/stepped-migration.ts';

/** Kills the settling of what `prepare` has left at every effect, settles again, and checks the home and the archives. */
function killSettling(prepare: (home: string) => Promise<void>, check: (home: string, archived: string[]) => void) {
  return crashAtEveryEffect({
    prepare(home) {
      writeLegacyHome(home, { registered: false });
      writeRetiredImport(home);
      return prepare(home);
    },
    work: settle,
    async outcome(home) {
      await settle(home);
      const [backup = '', ...others] = readdirSync(join(home, CURSOR_BACKUPS));
      check(home, Object.keys(readFiles(join(home, CURSOR_BACKUPS, backup, 'archives'))));
      return others;
    },
    allowed: [[]],
    samplePairs: true,
  });
}

describe('settling that is killed', { timeout: CRASH_TEST_TIMEOUT }, () => {
  it('still brings quarantined imports back, and keeps a plugin that was changed', async () => {
    let before: unknown;
    await killSettling(
      async (home) => {
        before = pictureOfHome(home);
        const migration = await migrateWiring(home);
        expect(await migration.quarantine()).toMatchObject({ exitCode: 0 });
        writeFiles(join(home, CURSOR_PATHS.plugin), { 'notes.txt': 'mine' });
      },
      (home, archived) => {
        expect(pictureOfHome(home)).toEqual(before);
        expect(archived).toContain('native-rejected/notes.txt');
      },
    );
  });

  it('still archives the imports of a committed transaction', async () => {
    await killSettling(
      async (home) => (await migrateWiring(home)).journal.update({ phase: 'committed' }),
      (home, archived) => {
        const names = Object.keys(pictureOfHome(home));
        expect(names.filter((name) => /tarrowind|vextal-ai.*package\.json/.test(name))).toEqual([]);
        for (const path of [CURSOR_PATHS.cachedImport, CURSOR_PATHS.registeredImport]) {
          expect(archived).toContain(`${path.replace('.cursor/plugins', 'imported')}/package.json`);
        }
      },
    );
  });
});

describe('a retired import that Cursor changes', () => {
  it.each([
    ['before a rollback, without having been quarantined', 'legacy-mutating', false],
    ['before a commit, without having been quarantined', 'committed', false],
    ['by fetching it again, before a commit that has the old one', 'committed', true],
  ] as const)('%s, stays as it is', async (_, phase, isQuarantined) => {
    const home = homedir();
    const files = () => readFiles(join(home, CURSOR_PATHS.cachedImport));
    writeLegacyHome(home, { registered: false });
    writeRetiredImport(home);
    const { quarantine, journal } = await migrateWiring(home);
    if (isQuarantined) await quarantine();
    await journal.update({ phase });
    writeFiles(join(home, CURSOR_PATHS.cachedImport), { 'package.json': '{"new":true}' });
    const changed = files();
    await settle(home);
    expect(files()).toEqual(changed);
    expect(Object.keys(pictureOfHome(home)).filter((name) => name.includes('tarrowind'))).toEqual([]);
  });

  it.each([
    ['comes back', 'legacy-mutating', '.cursor/plugins/cache'],
    ['is archived', 'committed', CURSOR_BACKUPS],
  ] as const)('%s with what Cursor still wrote to it in its quarantine', async (_, phase, place) => {
    const home = homedir();
    writeLegacyHome(home, { registered: false });
    writeRetiredImport(home);
    const { quarantine, journal } = await migrateWiring(home);
    await quarantine();
    await journal.update({ phase });
    const held = journal.record.mutations.find((item) => item.sourceRelativeHome === CURSOR_PATHS.cachedImport)!;
    writeFiles(join(home, held.holdingRelativeHome), { log: 'late' });
    await settle(home);
    const found = Object.keys(readFiles(join(home, place))).filter((path) => path.endsWith('/log'));
    expect(found).toEqual([expect.stringContaining(basename(CURSOR_PATHS.cachedImport))]);
  });
});
