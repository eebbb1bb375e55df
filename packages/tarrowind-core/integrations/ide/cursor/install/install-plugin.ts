/**
 * Installs the plugin into a folder that did not exist: file by file from a stage, the activation manifest last, each
 * step recorded first. An install is never resumed. It is undone, and the transaction around it decides what returns.
 */
import { basename, join } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import { errorCode, errorMessage } from '@tarrowind/shared/errors.ts';
import { flushFolder, makeFolder } from '@tarrowind/shared/files/disk.ts';
import { linkStatus } from '@tarrowind/shared/files/link-status.ts';
import { removeTree } from '@tarrowind/shared/files/removing/remove-tree.ts';
import { failedStep } from '../../../failures.ts';
import {
  assertDirectoryIdentity,
  readDirectoryIdentity,
  readDirectoryState,
  readEntryIdentity,
} from '../../../files/entry-identity.ts';
import { OpenJournal } from '../../../files/journal/open-journal.ts';
import type { PreparedArtifact } from '../../../releases/prepare-artifact.ts';
import { type CommandResult, successResult } from '../../../runtime/command-runner.ts';
import { type ManagedPluginPaths, managedCursorPaths } from '../../managed-roots.ts';
import { verifyCursorTree } from '../../prepared-tree.ts';
import { removeProvenTree } from '../../proven-removal.ts';
import {
  ACTIVATION_MANIFEST,
  findManifest,
  type Guard,
  type RecordedTree,
  splitManifest,
} from '../../recorded-tree.ts';
import { stageArtifact } from '../../stage-copy.ts';
import { parseTransactional } from '../../swap-journal.ts';
import { publishFileExclusively } from '../publication/publish-file.ts';
import { sealPublishedTree, syncPublishedDirectories } from '../publication/seal-tree.ts';
import { guardOf, type InstallJournal, publishJournalOf, stageOf, swapJournalPlace } from './journal.ts';
import { recoverCursorManagedInstall } from './recover-install.ts';

/** The transaction around an install, which has moved any previous plugin aside. */
export interface OuterTransaction {
  /**
   * Also becomes the transaction id of the install's own journal.
   */
  id: string;
  /** Where its journal says that the plugin goes. */
  destination: string;
  /**
   * Asked between steps and before each update or removal of the install's journal. A throw stops
   * the install and leads to the undo.
   */
  assertUnchanged: Guard;
}

/** What the plan relies on, asked again as the install nears the point at which Cursor loads the plugin. */
export interface InstallChecks {
  beforeStart: Guard;
  /**
   * Runs when the stage is copied and recorded, but before the destination folder is made.
   */
  beforeReserve: Guard;
  /** When every file but the manifest is in place. */
  beforeActivation: Guard;
  /** Right before the manifest gets its name, and once more after. */
  beforeManifest: Guard;
}

/** Never fails: a failure is undone, and given as the result. */
export async function installCursorLocalPlugin(
  home: string,
  artifact: PreparedArtifact,
  outer: OuterTransaction,
  checks: InstallChecks,
): Promise<CommandResult> {
  // Stays unset until the journal exists. If staging itself fails, `stage` removes its own copy.
  let undo: (() => Promise<unknown>) | undefined;
  try {
    await checks.beforeStart();
    await outer.assertUnchanged();
    // Clears what an earlier interrupted install left, which could otherwise stand at the
    // destination and make the staging refuse.
    const paths = await recoverCursorManagedInstall(home, true, () => outer.assertUnchanged());
    const journal = await stage(paths, artifact, outer);
    const install = new Install(home, paths, journal, outer, checks);
    // Set before `run` starts, so that a failure in its very first step is undone too.
    undo = () => install.undo();
    await install.run();
    return successResult(`Installed verified native Cursor plugin at ${paths.destination}`);
  } catch (error) {
    let trouble = '';
    // A failed undo is caught and added as extra text, so the first error stays the one that is
    // reported.
    await undo?.().catch((second) => {
      trouble = `; recovery needs attention: ${errorMessage(second)}`;
    });
    return failedStep(error, 'MANAGED_INSTALL_FAILED', trouble);
  }
}

/**
 * Refuses whatever can be refused before anything is copied, then copies the stage, then creates
 * the journal. Once it returns, a recovery can find the stage through that journal.
 */
async function stage(paths: ManagedPluginPaths, artifact: PreparedArtifact, outer: OuterTransaction) {
  const place = swapJournalPlace(paths, await readDirectoryIdentity(paths.parent, 'Cursor managed install parent'));
  // If the two differed, the outer transaction would look after one folder while the install
  // filled another.
  if (outer.destination !== paths.destination) {
    throw new Error('Cursor transaction destination changed before the managed install');
  }
  // Even an empty folder is refused. The outer transaction has already moved a previous plugin
  // aside, so whatever stands here came from elsewhere.
  if ((await readDirectoryState(paths.destination, 'Cursor Vextal plugin')) !== 'missing') {
    throw new Error('A Cursor Vextal plugin appeared after the verified handoff began; Tarrowind left it unchanged');
  }
  if (!findManifest(artifact.files)) throw new Error('Prepared Cursor plugin has no activation manifest');
  const { root, identity, files } = await stageArtifact(artifact, paths.parent);
  try {
    // Read before it is written: a journal that no recovery could read would block Cursor.
    const record = parseTransactional({
      schemaVersion: 2,
      transactionId: outer.id,
      phase: 'staged',
      stageName: basename(root),
      stageIdentity: identity,
      targetVersion: artifact.version,
      files,
      destinationIdentity: null,
      manifestIdentity: null,
      publishTemp: null,
    });
    // The `await` keeps a failed creation inside this `try`. With a plain `return` the catch would
    // be skipped and the stage would stay behind.
    return await OpenJournal.create(place, parseTransactional, record);
  } catch (error) {
    // An error from this clean-up is dropped so that it does not replace the one that caused it.
    await removeTree(root).catch(() => {});
    throw error;
  }
}

/** An install from the moment that its journal exists. */
class Install {
  readonly #home: string;
  readonly #paths: ManagedPluginPaths;
  readonly #journal: InstallJournal;
  readonly #outer: Guard;
  readonly #guard: Guard;
  readonly #checks: InstallChecks;
  readonly #stage: RecordedTree;
  /**
   * Decides which way `undo` goes: a full recovery once the destination is ours, or only the
   * removal of the stage and the journal.
   */
  #hasReserved = false;

  constructor(
    home: string,
    paths: ManagedPluginPaths,
    journal: InstallJournal,
    outer: OuterTransaction,
    checks: InstallChecks,
  ) {
    this.#home = home;
    this.#paths = paths;
    this.#journal = journal;
    this.#outer = () => outer.assertUnchanged();
    this.#guard = guardOf(journal, this.#outer);
    this.#checks = checks;
    this.#stage = stageOf(journal);
  }

  /**
   * The stage and the journal go last, because until then an undo or a recovery needs them to know
   * what belongs to the install.
   */
  async run(): Promise<void> {
    const destination = await this.#reserve();
    await this.#publish(destination);
    await sealPublishedTree(destination);
    await this.#assertNoBackup('Cursor managed install created an unexpected inner backup');
    await this.#dropStageAndJournal();
  }

  async undo(): Promise<void> {
    // Comes first because both ways below depend on the journal: the recovery works from it, and
    // dropping the stage checks that it is unchanged.
    await this.#journal.restore();
    // Until we have made the destination, whatever stands there is somebody else's, even an empty folder.
    if (this.#hasReserved) await recoverCursorManagedInstall(this.#home, true);
    else await this.#dropStageAndJournal();
  }

  /**
   * Repeats the checks on stage, backup and paths, since time has passed since staging, then
   * claims the destination by creating it. The returned tree pairs the new folder with the files
   * of the stage.
   */
  async #reserve(): Promise<RecordedTree> {
    const { parent, destination: root } = this.#paths;
    const { files } = this.#stage;
    await this.#checks.beforeReserve();
    await assertDirectoryIdentity(this.#stage.root, this.#stage.identity, 'Cursor staging directory');
    await verifyCursorTree(this.#stage.root, files);
    await this.#assertNoBackup('Cursor update backup changed while the update was prepared');
    // The paths are worked out afresh, so a change on the way to the plugin folder since the start
    // is noticed before anything is created there.
    if (!isDeepStrictEqual(await managedCursorPaths(this.#home, false), this.#paths)) {
      throw new Error('Cursor managed publish paths changed before reservation');
    }
    await this.#guard();
    // Creating the folder is itself the test. EEXIST means that somebody made it after `stage`
    // looked, a gap that no earlier check can close.
    await makeFolder(root).catch((cause) => {
      if (errorCode(cause) !== 'EEXIST') throw cause;
      throw new Error('A Cursor Vextal plugin appeared before the verified publish; Tarrowind left it unchanged');
    });
    // Set before the flush and the journal update, since either can fail and the undo must then
    // know that the folder is ours.
    this.#hasReserved = true;
    await flushFolder(parent);
    const identity = await readDirectoryIdentity(root, 'Cursor reserved publish destination');
    await this.#outer();
    // Until this update the journal says `staged` with a null destination identity, even though
    // the folder exists. A kill in between leaves exactly that pair for the recovery.
    await this.#journal.update({ phase: 'publishing', destinationIdentity: identity });
    return { root, identity, files };
  }

  /**
   * Publishes the payload file by file, verifies and flushes it, and only then links the manifest.
   */
  async #publish(destination: RecordedTree): Promise<void> {
    const journal = publishJournalOf(this.#journal, this.#outer);
    const publication = { source: this.#stage, destination, directories: new Set<string>(), journal };
    const { payload, manifest } = splitManifest(destination.files);
    for (const entry of payload) await publishFileExclusively(publication, entry, this.#guard);
    // Compares with the payload alone, as the manifest is not there yet.
    await verifyCursorTree(destination.root, payload);
    // Must come before the manifest. Otherwise a power cut could keep the manifest but lose the
    // names of files that it relies on.
    await syncPublishedDirectories(destination);

    await this.#checks.beforeActivation();
    await publishFileExclusively(publication, manifest, async () => {
      await this.#checks.beforeManifest();
      await this.#guard();
    });
    const path = join(destination.root, ACTIVATION_MANIFEST);
    // Recording this identity lets a recovery tell the manifest that was published here from one
    // put in its place later.
    const manifestIdentity = await readEntryIdentity(path, 'file', 'Cursor activation manifest');
    await this.#outer();
    await this.#journal.update({ phase: 'activated', manifestIdentity });
  }

  /**
   * The stage goes before the journal. In the other order, a kill in between would leave a stage
   * that no journal mentions.
   */
  async #dropStageAndJournal(): Promise<void> {
    await removeProvenTree(this.#stage, this.#guard);
    await this.#outer();
    await this.#journal.remove();
  }

  /**
   * The outer transaction keeps the previous plugin, so this install makes no backup of its own.
   * An entry at that path is therefore a reason to stop.
   */
  async #assertNoBackup(refusal: string): Promise<void> {
    if (await linkStatus(this.#paths.backup)) throw new Error(refusal);
  }
}
