/*
 * Runs migrations in temporary homes and compares the files they leave with the legacy or the
 * migrated wiring. Faults and concurrent writes come in through `watchEffects`, whose callback
 * runs before a disk effect and can stop it or change files first. `killedBefore` leaves a home as
 * a dead process would, and the recovery is then run on it. `wiringOf` sums a home up in a word or
 * two if its files match exactly, and otherwise returns the files, so that a half-done state shows
 * in the failed assertion.
 */
import { randomUUID } from 'node:crypto';
import {
  appendFileSync,
  existsSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { settingsInTheWay } from '@tarrowind/shared/failures/plugins.ts';
import { watchEffects } from '@tarrowind/shared/files/disk.ts';
import { CRASH_TEST_TIMEOUT, crashAtEveryEffect } from '@tarrowind/shared/testing/crash-harness.ts';
import { readFiles, writeFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import { temporaryFolder } from '@tarrowind/shared/testing/temporary-folder.ts';
import { describe, expect, test } from 'vitest';
import { codexSettings, legacyServer, writeLegacyWiring } from '../testing/codex-files.ts';
import { inspectCodexLegacyWiring } from './capture.ts';
import { beginCodexLegacyMigration, type CodexLegacyJournal } from './journal.ts';
import { runCodexLegacyMigration } from './migration.ts';
import { recoverCodexLegacyMigration } from './recovery.ts';

const JOURNAL = '.config/vextal/.codex-tarrowind-legacy-migration.json';
const BACKUPS = '.codex/vextal-tarrowind-backups';

function legacyHome(): string {
  const home = temporaryFolder();
  writeLegacyWiring(home);
  return home;
}

/**
 * A strict look, with an empty environment so that no `CODEX_HOME` is set. It resolves to
 * undefined when there is no legacy wiring, which is why callers that expect some add `!`.
 */
const captureIn = (home: string) => inspectCodexLegacyWiring(home, {}, true);

/**
 * The three steps in the order they need: capture, approval, run. A failure during the run comes
 * back as a result, but one in the capture or the approval rejects. Passing a rejecting
 * `assertOwner` forces the way back after the files were exchanged.
 */
async function migrate(home: string, assertOwner = async () => {}) {
  const capture = (await captureIn(home))!;
  return runCodexLegacyMigration(capture, await beginCodexLegacyMigration(capture), assertOwner);
}

/** Which wiring the home has, to the byte and with nothing beside it; otherwise all its files. */
function wiringOf(home: string): unknown {
  // The journal is taken out and reported by its phase instead. Tools and backups are left out of
  // the comparison, but a forgotten holding or replacement file stays in `files` and keeps the
  // home from counting as whole.
  const { [JOURNAL]: journal, ...files } = readFiles(home, /^tools|vextal-tarrowind-backups/);
  // A missing config gives undefined here, so that the home is still described instead of the
  // helper throwing.
  const mode = statSync(join(home, '.codex/config.toml'), { throwIfNoEntry: false })?.mode;
  for (const wiring of ['legacy', 'migrated'] as const) {
    // Only the files found are sorted, so `codexSettings` has to list its files in path order
    // already.
    const isWhole =
      JSON.stringify(Object.entries(files).sort()) === JSON.stringify(Object.entries(codexSettings(home, wiring)));
    // 0o100664 is a regular file (0o100000) with the permissions 0o664. Right bytes with another
    // mode are therefore not the whole wiring. With a journal left, the answer is for example
    // "legacy, native-pending".
    if (isWhole && mode === 0o100664) return journal ? `${wiring}, ${JSON.parse(journal).phase}` : wiring;
  }
  return { journal, mode, ...files };
}

/** A home whose migration was killed just before the first effect of a kind on a path. */
async function killedBefore(kind: string, path: RegExp, assertOwner?: () => Promise<void>) {
  const home = legacyHome();
  let isDead = false;
  watchEffects((effect) => {
    // Once set, this stays set, so the effects of the cleanup after the failure are refused too.
    // Without that, the migration would roll itself back and nothing would be left to recover.
    isDead ||= effect.kind === kind && path.test(effect.path);
    if (isDead) throw new Error('killed');
  });
  // The run turns the "killed" error into a result, so nothing is caught here. The matching effect
  // has to come after the approval, or this line would reject.
  await migrate(home, assertOwner);
  // Removes the watcher, so that the recovery that follows can write again.
  watchEffects();
  return home;
}

test('the wiring goes, and the backup has the old bytes', async () => {
  const home = legacyHome();
  const result = await migrate(home);
  // A single migration leaves a single backup folder, so the first entry is the right one.
  const backup = join(home, BACKUPS, readdirSync(join(home, BACKUPS))[0]!);
  expect(result).toEqual({
    exitCode: 0,
    stdout: `Migrated exact legacy Codex wiring; reversible backup retained at ${backup}`,
    stderr: '',
  });
  expect(wiringOf(home)).toBe('migrated');
  expect(readFiles(join(backup, 'home'))).toEqual(codexSettings(home, 'legacy'));
  // Other fields of the manifest are ignored, but the list of files must have exactly two entries,
  // the config first.
  expect(JSON.parse(readFileSync(join(backup, 'manifest.json'), 'utf8'))).toMatchObject({
    version: '0.9.0',
    files: [{ path: '.codex/config.toml', mode: 0o664 }, { role: 'hooks' }],
  });
  // The migrated files no longer count as legacy wiring, so a further look finds nothing to do.
  expect(await captureIn(home)).toBeUndefined();
});

test(
  'killed at any moment, the old or the new wiring is whole, and another attempt arrives',
  async () => {
    // These are the only states a crash may leave after recovery: done, undone, or undone with the
    // approval still waiting.
    const allowed = ['migrated', 'legacy', 'legacy, native-pending'];
    const outcomes = await crashAtEveryEffect({
      prepare: writeLegacyWiring,
      work: (home) => migrate(home),
      recover: recoverCodexLegacyMigration,
      async outcome(home) {
        const wiring = wiringOf(home);
        // Once the files are back and the journal is gone, the next attempt is like the first.
        const retry = wiring === 'legacy, native-pending' ? await migrate(home) : undefined;
        // A retry that succeeds still reports the state before it. One that does not arrive
        // reports its command result, which is not among the allowed outcomes and so fails the
        // test.
        return retry && wiringOf(home) !== 'migrated' ? retry : wiring;
      },
      allowed,
      samplePairs: true,
    });
    // Equality also demands that all three outcomes did occur, so the test cannot pass by crashing
    // in only one stretch of the migration.
    expect(outcomes).toEqual(allowed);
  },
  CRASH_TEST_TIMEOUT,
);

test('whichever write fails, the failure is told and one wiring is whole at once', async () => {
  const outcomes = new Set<unknown>();
  // Each round fails one effect later than the last. If a run has 5 countable effects, rounds 0 to
  // 4 hit one of them, and round 5 ends with 5 <= 5 and leaves the loop.
  for (let failing = 0; ; failing++) {
    const home = legacyHome();
    const capture = (await captureIn(home))!;
    const transaction = await beginCodexLegacyMigration(capture);
    let effects = 0;
    // Only one effect fails and those after it go through, unlike in `killedBefore`, so the
    // migration can settle within the same call. Flushes are neither failed nor counted. The
    // watcher starts after the approval, which is therefore never the failing write.
    watchEffects(({ kind }) =>
      kind !== 'flush' && effects++ === failing ? Promise.reject(new Error('EIO')) : undefined,
    );
    const result = await runCodexLegacyMigration(capture, transaction, async () => {});
    watchEffects();
    if (effects <= failing) break;
    expect(result).toMatchObject({ exitCode: 1, stderr: 'EIO', errorCode: 'CODEX_LEGACY_MIGRATION_FAILED' });
    outcomes.add(wiringOf(home));
  }
  // The set keeps the order of first appearance, which follows the phases: a failure before the
  // plan is recorded leaves the approval waiting, a later one rolls back, and one after the commit
  // still completes the migration although the result is a failure.
  expect([...outcomes]).toEqual(['legacy, native-pending', 'legacy', 'migrated']);
});

test('if the native plugin is gone at the last look, the old files come back', async () => {
  const home = legacyHome();
  // An unchanged inode shows that the old file itself was moved back, and not a copy with the same
  // bytes.
  const inode = () => statSync(join(home, '.codex/hooks.json'), { bigint: true }).ino;
  const before = inode();
  const result = await migrate(home, () => Promise.reject(new Error('not installed')));
  expect(result).toMatchObject({
    stderr: 'not installed',
    stdout: expect.stringContaining('Legacy backup retained at'),
  });
  expect(wiringOf(home)).toBe('legacy');
  expect(inode()).toBe(before);
});

test('killed on that way back, the next recovery goes the rest of it', async () => {
  // The pattern needs a slash right before `config.toml`, so the dotted holding name does not
  // match. The first rename that does match belongs to the rollback, as the phase checked below
  // confirms.
  const home = await killedBefore('rename', /\/config\.toml$/, () => Promise.reject(new Error('not installed')));
  expect(JSON.parse(readFileSync(join(home, JOURNAL), 'utf8')).phase).toBe('rollback-required');
  await recoverCodexLegacyMigration(home);
  expect(wiringOf(home)).toBe('legacy');
});

describe('what somebody writes meanwhile is kept', () => {
  test('in a file that was not yet moved, and nothing stays blocked', async () => {
    // The config has already been exchanged at this point, while the hooks file is still in its
    // place. The recovery has to restore the one and leave the other with its added line break.
    const home = await killedBefore('rename', /\.hooks\.json\.vextal-tarrowind-hold/);
    appendFileSync(join(home, '.codex/hooks.json'), '\n');
    await recoverCodexLegacyMigration(home);
    const before = codexSettings(home, 'legacy');
    expect(readFiles(home, /^tools|backups/)).toEqual({
      ...before,
      '.codex/hooks.json': `${before['.codex/hooks.json']}\n`,
    });
  });

  test('in a file that was exchanged and would have to come back, and the failure names it', async () => {
    const home = legacyHome();
    const config = join(home, '.codex/config.toml');
    // The owner check serves as a hook here: it runs after the exchanged files were verified and
    // before the commit, so the write lands in the migrated file and the rejection then asks for a
    // rollback.
    const result = await migrate(home, async () => {
      appendFileSync(config, '# mine\n');
      throw new Error('not installed');
    });
    const refusal = `Codex rollback preserved concurrent content at ${config}; the migration backup remains`;
    expect(result.stderr).toBe(`not installed; recovery needs attention: ${refusal}`);
    // The same refusal a second time shows that the journal was kept and that the added line still
    // blocks the rollback.
    await expect(recoverCodexLegacyMigration(home)).rejects.toThrow(refusal);
    expect(readFileSync(config, 'utf8')).toMatch(/# mine\n$/);

    // The way out that the failure points to: the user copies the backup over the file.
    writeFileSync(config, codexSettings(home, 'legacy')['.codex/config.toml']!);
    await recoverCodexLegacyMigration(home);
    expect(wiringOf(home)).toBe('legacy');
  });

  test.each([
    ['written anew', '{}'],
    ['deleted', undefined],
  ])('in a file that is back, and is %s while another keeps the recovery from its end', async (_, text) => {
    const home = legacyHome();
    // The rollback goes through the files in reverse, so the hooks file is back before the config,
    // with its added line, stops it. The journal then remains although one file is already
    // finished.
    const [config, hooks] = [join(home, '.codex/config.toml'), join(home, '.codex/hooks.json')];
    await migrate(home, async () => {
      appendFileSync(config, '# mine\n');
      throw new Error('not installed');
    });
    rmSync(hooks);
    if (text) writeFileSync(hooks, text);
    await expect(recoverCodexLegacyMigration(home)).rejects.toThrow(config);
    // With the changed config gone, nothing is left to preserve there, and the recovery can put
    // the old one back.
    rmSync(config);
    await recoverCodexLegacyMigration(home);
    const { '.codex/config.toml': old } = codexSettings(home, 'legacy');
    expect(readFiles(home, /^tools|backups/)).toEqual({
      '.codex/config.toml': old,
      ...(text && { '.codex/hooks.json': text }),
    });
  });

  test('in a file that took the place of the old one just as that was moved', async () => {
    const home = legacyHome();
    const expected = { ...codexSettings(home, 'legacy'), '.codex/config.toml': 'model = "new"\n' };
    // The callback runs just before the rename, after any check made earlier, so the file that
    // gets moved away is not the one that was captured. Its contents must still end up in the old
    // place.
    watchEffects(({ kind, path }) => {
      if (kind !== 'rename' || !path.includes('.config.toml.vextal-tarrowind-hold')) return;
      writeFiles(home, { saved: expected['.codex/config.toml'] });
      renameSync(join(home, 'saved'), join(home, '.codex/config.toml'));
    });
    expect(await migrate(home)).toMatchObject({ exitCode: 1 });
    expect(readFiles(home, /^tools|backups/)).toEqual(expected);
  });

  test.each(['in place', 'as a new file'])('%s, after a kill that came when all was committed', async (how) => {
    // Held old files are unlinked only after the commit, so the recovery goes forward from here
    // and must accept a config that was edited or replaced since.
    const home = await killedBefore('unlink', /\.config\.toml\.vextal-tarrowind-hold/);
    const expected = codexSettings(home, 'migrated');
    expected['.codex/config.toml'] += '# mine\n';
    if (how === 'as a new file') rmSync(join(home, '.codex/config.toml'));
    writeFileSync(join(home, '.codex/config.toml'), expected['.codex/config.toml']!);
    await recoverCodexLegacyMigration(home);
    expect(readFiles(home, /^tools|backups/)).toEqual(expected);
  });

  test('and the migrated file is not given up for an old one that is lost', async () => {
    // The config is exchanged by now and the hooks file has not been held yet, so the only
    // `-hold-` file is the old config. Removing it takes away what a rollback would put back.
    const home = await killedBefore('create', /\.hooks\.json\.vextal-tarrowind-replacement/);
    rmSync(join(home, '.codex', readdirSync(join(home, '.codex')).find((name) => name.includes('-hold-'))!));
    await expect(recoverCodexLegacyMigration(home)).rejects.toThrow(
      'holding is missing; the verified backup remains at',
    );
    expect(existsSync(join(home, '.codex/config.toml'))).toBe(true);
  });
});

describe('the journal', () => {
  test('is taken up for the same wiring, and bars another', async () => {
    const home = legacyHome();
    const begin = async () => (await beginCodexLegacyMigration((await captureIn(home))!)).journal.record.id;
    const id = await begin();
    appendFileSync(join(home, '.codex/config.toml'), '# mine\n');
    // The added comment changes the bytes but not the semantic fingerprint, so the same approval
    // still applies.
    expect(await begin()).toBe(id);
    writeFiles(home, { '.codex/config.toml': legacyServer(home, '0.9.1') });
    await expect(begin()).rejects.toThrow('A different Codex legacy migration is already pending recovery');
  });

  // The valid journal has two mutations. Doubling them to four exceeds the number of roles and is
  // a schema fault, while adding just one copy stays within the limit and is caught as a repeated
  // role. The new random id is well formed, so only the paths derived from it give it away.
  test.each<[string, (journal: CodexLegacyJournal) => unknown]>([
    ['has an invalid schema', (journal) => Object.assign(journal, { phase: 'later' })],
    ['has an invalid schema', ({ mutations }) => mutations.push(...mutations)],
    ['has invalid legacy versions', ({ legacyVersions }) => legacyVersions.push('0.1.0')],
    ['has an invalid mutation', ({ mutations }) => mutations.push(mutations[0]!)],
    ['has an invalid original descriptor', ({ mutations }) => Object.assign(mutations[0]!.original, { size: -1 })],
    ['contains an unexpected managed path', (journal) => Object.assign(journal, { id: randomUUID() })],
    [
      'contains an unexpected managed path',
      ({ mutations }) => Object.assign(mutations[0]!, { sourceRelativeHome: '.ssh/id' }),
    ],
  ])('that %s moves nothing', async (reason, edit) => {
    // Stopped before the new config is linked into place, so the journal already lists its
    // mutations for the edits to work on.
    const home = await killedBefore('link', /config\.toml$/);
    const journal = JSON.parse(readFileSync(join(home, JOURNAL), 'utf8'));
    edit(journal);
    writeFiles(home, { [JOURNAL]: `${JSON.stringify(journal)}\n` });
    const before = readFiles(home);
    await expect(recoverCodexLegacyMigration(home)).rejects.toThrow(
      `is invalid: Codex legacy migration journal ${reason}`,
    );
    // The comparison includes the journal itself, so a refused journal must also stay on disk as
    // it was.
    expect(readFiles(home)).toEqual(before);
  });

  test('is followed after the disks were renumbered', async () => {
    const home = await killedBefore('link', /config\.toml$/);
    // Replaces all the recorded device numbers and leaves the rest of the identities alone, so a
    // different device number by itself must not count as a different file.
    writeFiles(home, {
      [JOURNAL]: readFileSync(join(home, JOURNAL), 'utf8').replace(/"device":[^,}]+/g, '"device":4242'),
    });
    await recoverCodexLegacyMigration(home);
    expect(wiringOf(home)).toBe('legacy');
  });
});

describe('looking for wiring', () => {
  const moveAway = (path: string, target: string) => {
    renameSync(path, target);
    symlinkSync(target, path);
  };

  test('a link that stands for the folder is followed, and all goes on behind it', async () => {
    const home = legacyHome();
    moveAway(join(home, '.codex'), join(home, 'dotfiles'));
    expect((await migrate(home)).exitCode).toBe(0);
    // Puts the real folder back in place of the link, so that `wiringOf` can compare it like any
    // other home.
    rmSync(join(home, '.codex'));
    renameSync(join(home, 'dotfiles'), join(home, '.codex'));
    expect(wiringOf(home)).toBe('migrated');
  });

  test.each(['config.toml', 'hooks.json'])('a linked %s is read, and never written', async (name) => {
    const home = legacyHome();
    moveAway(join(home, '.codex', name), join(temporaryFolder(), name));
    const before = readFiles(home);
    await expect(captureIn(home)).rejects.toMatchObject({
      sentence: settingsInTheWay.of({ agent: 'Codex', file: name }),
    });
    expect(readFiles(home)).toEqual(before);
    // A link matters only as long as legacy wiring is found: with the migrated settings the strict
    // look passes.
    writeFiles(home, codexSettings(home, 'migrated'));
    expect(await captureIn(home)).toBeUndefined();
  });

  test('what cannot be looked into is a failure only for a strict look, or beside wiring that was found', async () => {
    const home = temporaryFolder();
    writeFiles(home, { '.codex/config.toml': 'model = "mine"\n' });
    // The link leads to a folder, so the hooks file cannot be read as a file. Without any wiring
    // found, the lenient look ignores this.
    symlinkSync(temporaryFolder(), join(home, '.codex/hooks.json'));
    expect(await inspectCodexLegacyWiring(home, {}, false)).toBeUndefined();
    expect(await inspectCodexLegacyWiring(home, { CODEX_HOME: 'relative' }, false)).toBeUndefined();
    await expect(captureIn(home)).rejects.toThrow('could not be safely inspected for legacy wiring');
    // Now the config does hold legacy wiring, so even the lenient look must fail, since the
    // unreadable file belongs to what would be migrated.
    writeFiles(home, { '.codex/config.toml': legacyServer(home) });
    await expect(inspectCodexLegacyWiring(home, {}, false)).rejects.toThrow('is not safe to snapshot');
  });

  // In Latin-1 the two special letters are single bytes that do not form valid UTF-8, so the text
  // could not be restored byte for byte from a decoded string. The second case removes the
  // executable that the wiring relies on.
  test.each<[string, (home: string) => void]>([
    [
      'not safe to snapshot',
      (home) => appendFileSync(join(home, '.codex/config.toml'), Buffer.from('# größer\n', 'latin1')),
    ],
    ['not an exact safe Node executable', (home) => rmSync(join(home, 'tools/node'))],
  ])('refuses wiring that is "%s"', async (refusal, change) => {
    const home = legacyHome();
    change(home);
    await expect(captureIn(home)).rejects.toThrow(refusal);
  });
});
