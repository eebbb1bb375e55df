/** What its owner, the user or the agent, makes of a file while a change of ours is cut short or under way stays. */
import { appendFileSync, rmSync } from 'node:fs';
import { homedir } from 'node:os';
import { basename, dirname, join } from 'node:path';
import { removeFile } from '@tarrowind/shared/files/removing/remove-file.ts';
import { CRASH_TEST_TIMEOUT, crashAtEveryEffect } from '@tarrowind/shared/testing/crash-harness.ts';
import { readFiles, writeFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import {
  CURSOR_PATHS,
  smallCursorPlugin,
  writeCleanCursor,
  writeInstalledCursorPlugin,
  writeLegacyCursor,
} from '@tarrowind/stand-ins/agents/homes/cursor-plugins.ts';
import { expect, test } from 'vitest';
import { inspectCodexLegacyWiring } from './codex/legacy/capture.ts';
import { beginCodexLegacyMigration } from './codex/legacy/journal.ts';
import { runCodexLegacyMigration } from './codex/legacy/migration.ts';
import { recoverCodexLegacyMigration } from './codex/legacy/recovery.ts';
import { writeLegacyWiring } from './codex/testing/codex-files.ts';
import { RELEASE as ANTIGRAVITY_RELEASE, layOutHome } from './ide/antigravity/testing/antigravity-scene.ts';
import { killedBefore, meddling } from './ide/testing/mishaps.ts';
import { layOutRelease } from './testing/crash-proof.ts';
import { pictureOfHome } from './testing/home-picture.ts';
import { carryOutQuickly, type QuickScene, settleQuickly } from './testing/quick-manager.ts';

/**
 * The tests drive each kind of change through these three alone. `prepare` has to come before
 * `work`, and `settle` has to cope with a `work` that ended, failed or was killed halfway.
 */
interface Change {
  prepare(home: string): unknown;
  /** Fails unless it succeeds. */
  work(): Promise<void>;
  /** What the next start does. Fails where the agent would stay blocked. */
  settle(): Promise<void>;
}

const { 'dist/cli/main.js': _, 'dist/mcp-server.js': __, ...CURSOR_PLUGIN } = smallCursorPlugin('1.0.0');

/**
 * The release is laid out as soon as this is called, before `prepare` fills the home.
 */
function cursorChange(action: 'update' | 'uninstall'): Change {
  const release = layOutRelease({ version: '1.0.0', files: CURSOR_PLUGIN });
  const scene: QuickScene = { hostId: 'cursor', program: 'cursor', release };
  return {
    prepare(home) {
      writeCleanCursor(home);
      writeInstalledCursorPlugin(home);
      // Only the update finds legacy files beside the installed plugin, so it has to migrate as
      // well. The removal starts from the installed plugin alone.
      if (action === 'update') writeLegacyCursor(home);
    },
    work: () => carryOutQuickly(scene, action),
    settle: () => settleQuickly(scene),
  };
}

/**
 * Both variants carry out the same 'update'. What makes one of them a migration is only the legacy
 * wiring that `prepare` puts in the home.
 */
function antigravityChange(legacy: boolean): Change {
  const scene: QuickScene = {
    hostId: 'antigravity',
    program: undefined,
    release: layOutRelease(ANTIGRAVITY_RELEASE),
  };
  return {
    prepare: (home) => layOutHome(home, { installed: 'managed-ide', legacy }),
    work: () => carryOutQuickly(scene, 'update'),
    settle: () => settleQuickly(scene),
  };
}

/**
 * Functions rather than finished changes: a test gets a release and a scene of its own, and
 * nothing is laid out while the tables are being read.
 */
const CHANGES = {
  "Codex's migration": (): Change => ({
    prepare: writeLegacyWiring,
    // Codex's steps are called directly here, not through `carryOutQuickly`. The capture comes
    // first because both the journal and the migration work from it, and the journal is begun
    // before the migration is called, since arguments are awaited first.
    async work() {
      const capture = (await inspectCodexLegacyWiring(homedir(), {}, true))!;
      // An effect that changes nothing, at the moment when Codex is asked for its plugins.
      const askCodex = () => removeFile(join(homedir(), 'nothing'));
      const { stderr } = await runCodexLegacyMigration(capture, await beginCodexLegacyMigration(capture), askCodex);
      // The migration reports trouble in its result. Without this throw `work` would resolve, and
      // an undone migration would count as one that went through.
      if (stderr) throw new Error(stderr);
    },
    settle: () => recoverCodexLegacyMigration(homedir()),
  }),
  "Cursor's update": () => cursorChange('update'),
  "Cursor's removal": () => cursorChange('uninstall'),
  "Antigravity's migration": () => antigravityChange(true),
  "Antigravity's update": () => antigravityChange(false),
};

function laidOut(name: keyof typeof CHANGES): Change {
  const change = CHANGES[name]();
  change.prepare(homedir());
  return change;
}

/**
 * An appended newline changes the bytes of a JSON or TOML file but not its meaning. `rmSync` has
 * no `force`, so a row fails if its path is already missing at that moment; `recursive` lets the
 * same edit remove a whole plugin folder.
 */
const EDITS = {
  edited: (path: string) => appendFileSync(path, '\n'),
  deleted: (path: string) => rmSync(path, { recursive: true }),
  'made anew': (path: string) => writeFiles(dirname(path), { [basename(path)]: 'mine' }),
};

/** Of a file, or of all files in a folder. */
const contentsOf = (way: string) => Object.entries(readFiles(homedir())).filter(([path]) => path.startsWith(way));
/**
 * Holds, replacements and other working files carry this word in their paths, so an empty list
 * means that the change has tidied up after itself.
 */
const leftovers = () => Object.keys(pictureOfHome(homedir())).filter((path) => path.includes('tarrowind'));

/**
 * These patterns pick a moment by the text of an effect, its verb followed by a path. This one is
 * the first removal of something held aside: from there on the old files are being given up, so
 * the change counts as committed.
 */
const COMMITTED = /^unlink .*tarrowind-hold/;
const HOOKS = /^rename .*\.hooks\.json\.vextal-tarrowind-hold/;
/**
 * The `$` belongs to the second alternative only. A rename that mentions `native-rollback` matches
 * anywhere in its text, one with `native-uninstall-` only if it ends in `plugin`.
 */
const PLUGIN = /^rename .*(native-rollback|native-uninstall-.*plugin$)/;
const ARCHIVED = /^rename .*native-update-/;
const SWAPPED = /^unlink .*swap\.json/;
const LAUNCHER = /^rename .*launcher\/vextal$/;
/**
 * By the time the replacement of hooks.json is created, config.toml has had its turn, which is why
 * the tests edit config.toml at this moment.
 */
const NEXT_FILE = /^create .*hooks\.json\.vextal-tarrowind-replacement/;
/**
 * The flush of the rules folder follows the move of a rule out of it. The lookahead skips a folder
 * of the same name below `backups`, which would match too early or in the wrong place.
 */
const RULE_MOVED = /^flush (?!.*backups).*\/rules$/;
const PUBLISHED = /^unlink .*\.hooks\.json\..*\.publish$/;
/**
 * Matches the removal of `nothing` that `askCodex` attempts, which gives an otherwise invisible
 * moment an effect to wait for.
 */
const ASKING_AGENT = /^unlink .*nothing$/;

// The columns are the change, the moment in words, the path below the home, the edit, and the
// effect before which the change is killed. The words serve the title only; the pattern alone
// decides.
test.each<[keyof typeof CHANGES, string, string, keyof typeof EDITS, RegExp]>([
  ["Codex's migration", 'before the move', '.codex/hooks.json', 'edited', HOOKS],
  ["Codex's migration", 'after the commit', '.codex/hooks.json', 'edited', COMMITTED],
  ["Cursor's update", 'before the move', '.cursor/hooks.json', 'edited', HOOKS],
  ["Cursor's update", 'after the commit', '.cursor/hooks.json', 'edited', COMMITTED],
  ["Antigravity's migration", 'before the move', '.gemini/antigravity/hooks.json', 'edited', HOOKS],
  ["Antigravity's migration", 'after the commit', '.gemini/antigravity/hooks.json', 'edited', COMMITTED],

  ["Cursor's update", 'before any move', '.cursor/mcp.json', 'deleted', /^create .*tarrowind-publish/],
  ["Cursor's update", 'after the commit', '.cursor/mcp.json', 'deleted', COMMITTED],
  ["Cursor's update", 'after the commit', '.cursor/rules/vextal.mdc', 'made anew', COMMITTED],
  ["Cursor's update", 'after the commit', CURSOR_PATHS.plugin, 'deleted', COMMITTED],
  ["Cursor's update", 'after the commit', `${CURSOR_PATHS.plugin}/notes`, 'made anew', COMMITTED],
  ["Cursor's update", 'before the move', `${CURSOR_PATHS.plugin}/notes`, 'made anew', PLUGIN],
  ["Cursor's removal", 'before the move', `${CURSOR_PATHS.plugin}/notes`, 'made anew', PLUGIN],
  ["Cursor's removal", 'before the move', CURSOR_PATHS.plugin, 'deleted', PLUGIN],
  ["Cursor's removal", 'before the move', CURSOR_PATHS.launcher, 'edited', LAUNCHER],
  ["Cursor's removal", 'before the move', CURSOR_PATHS.launcher, 'deleted', LAUNCHER],
  ["Antigravity's migration", 'before the move', '.gemini/antigravity/hooks.json', 'deleted', HOOKS],
  ["Antigravity's migration", 'after the commit', '.gemini/config/mcp_config.json', 'deleted', COMMITTED],
  ["Antigravity's migration", 'after the commit', '.gemini/antigravity/mcp/vextal/new.json', 'made anew', COMMITTED],
  ["Antigravity's migration", 'after the commit', '.gemini/config/plugins/vextal', 'deleted', COMMITTED],
  ["Antigravity's migration", 'after the commit', '.gemini/config/plugins/vextal/notes', 'made anew', COMMITTED],
  ["Antigravity's migration", 'before the move', '.gemini/config/plugins/vextal/notes', 'made anew', PLUGIN],
  ["Antigravity's update", 'after the swap', '.gemini/config/plugins/vextal/notes', 'made anew', ARCHIVED],
  ["Antigravity's update", 'after the move', '.gemini/config/plugins/vextal/notes', 'made anew', SWAPPED],
])('%s is killed %s, and then %s is %s', async (name, _when, way, edit, moment) => {
  const { work, settle } = laidOut(name);
  await killedBefore(moment, work);
  EDITS[edit](join(homedir(), way));
  // Read after the edit and before settling, so it is the owner's version that has to survive. For
  // a deletion it is an empty list, and a file that recovery brings back fails the test.
  const left = contentsOf(way);
  await settle();
  expect(contentsOf(way)).toEqual(left);
  expect(leftovers()).toEqual([]);
});

// Here the change stays alive while the file is edited under it, and the second column is the
// outcome expected: it either completes around the edit or rolls back.
test.each<[keyof typeof CHANGES, string, string, 'edited' | 'written back', string, RegExp]>([
  ["Codex's migration", 'goes through', '.codex/config.toml', 'edited', 'while Codex is asked', ASKING_AGENT],
  ["Codex's migration", 'is undone', '.codex/config.toml', 'written back', 'while the next is exchanged', NEXT_FILE],
  ["Cursor's update", 'goes through', '.cursor/mcp.json', 'edited', "while Cursor's own command runs", ASKING_AGENT],
  ["Cursor's update", 'is undone', '.cursor/hooks.json', 'edited', 'in the very moment of its move', HOOKS],
  ["Cursor's update", 'is undone', '.cursor/hooks.json', 'written back', 'as soon as it is migrated', PUBLISHED],
  ["Cursor's update", 'is undone', '.cursor/rules/vextal.mdc', 'written back', 'as soon as it is moved', RULE_MOVED],
  ["Cursor's removal", 'is undone', CURSOR_PATHS.launcher, 'edited', 'in the very moment of its move', LAUNCHER],
  ["Cursor's removal", 'is undone', `${CURSOR_PATHS.plugin}/dist/cli/main.js`, 'edited', 'in that of its move', PLUGIN],
  ["Antigravity's migration", 'goes through', '.gemini/config/mcp_config.json', 'edited', 'while others move', HOOKS],
  ["Antigravity's migration", 'is undone', '.gemini/config/mcp_config.json', 'written back', 'meanwhile', HOOKS],
])('%s %s when %s is %s %s', async (name, outcome, way, how, _when, moment) => {
  const { work, settle } = laidOut(name);
  // Read before `work` starts, so that 'written back' can put the original text over what the
  // change has already written.
  const old = readFiles(homedir())[way]!;
  let left: unknown;
  function edit() {
    writeFiles(homedir(), { [way]: how === 'written back' ? old : `${readFiles(homedir())[way]}\n` });
    // Noted inside the edit itself. If the moment never came, `left` would stay undefined and the
    // comparison below would fail.
    left = contentsOf(way);
  }
  // A rejection is turned into a plain outcome, because rolling back is the right ending for some
  // rows and must not fail the test by itself.
  const attempt = () =>
    work().then(
      () => 'goes through',
      () => 'is undone',
    );
  expect(await meddling(moment, edit, attempt)).toBe(outcome);
  expect(contentsOf(way)).toEqual(left);
  // Checked before settling: a change that was not killed has to clear its own working files, even
  // when it is undone.
  expect(leftovers()).toEqual([]);
  await settle();
});

// One path for each change that migrates. The harness kills the change at its effects, and each
// time the owner has written a file of their own there before recovery starts.
test.each<[keyof typeof CHANGES, string]>([
  ["Codex's migration", '.codex/config.toml'],
  ["Cursor's update", '.cursor/mcp.json'],
  ["Antigravity's migration", '.gemini/config/mcp_config.json'],
])(
  'wherever %s is killed, a new %s is kept, and at most has to go before the old one can return',
  {
    timeout: CRASH_TEST_TIMEOUT,
  },
  async (name, way) => {
    const { prepare, work, settle } = CHANGES[name]();
    const mine = { [way]: '{"mine":true}\n' };
    await crashAtEveryEffect({
      prepare,
      work,
      async recover(home) {
        // A recovery that finds the owner's file already in place does not write it again.
        if (contentsOf(way)[0]?.[1] !== mine[way]) writeFiles(home, mine);
        // Settling may refuse, but only with a message that names the owner's file. Any other
        // failure makes the expectation throw.
        await settle().catch(({ message }) => expect(message).toContain(join(home, way)));
        expect(Object.fromEntries(contentsOf(way))).toEqual(mine);
      },
      async outcome(home) {
        // Something left over means that the owner's file held up the recovery. Once it is gone,
        // settling has to succeed, and this time no failure is caught.
        if (leftovers().length > 0) {
          rmSync(join(home, way));
          await settle();
        }
        // The owner's path is left out because it is deleted in some runs and kept in others. The
        // pattern is anchored, so it drops `.config` at the top of the home but keeps
        // `.gemini/config`.
        const others = Object.entries(pictureOfHome(home)).filter(([path]) => path !== way && !/^\.config/.test(path));
        return Object.fromEntries(others);
      },
      samplePairs: true,
      pairStride: 8,
    });
  },
);
