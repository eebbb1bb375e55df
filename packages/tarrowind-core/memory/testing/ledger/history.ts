/** A random history of two machines and one service, checked against the ledger after every step. */
import type { FerylSyncReport } from '@tarrowind/shared/app-records/memory-sync.ts';
import { errorMessage } from '@tarrowind/shared/errors.ts';
import { watchEffects } from '@tarrowind/shared/files/disk.ts';
import type { Fault } from '@tarrowind/stand-ins/service/control/traffic.ts';
import { expect, onTestFinished } from 'vitest';
import { SyncScene } from '../sync-scene.ts';
import { agentCutsShort, agentMerges } from './condensing.ts';
import { Dice } from './dice.ts';
import {
  agentChangesAWord,
  agentDeletes,
  agentLearnsTheSame,
  agentRenames,
  agentWrites,
  agentWritesAtLength,
  handEdits,
  restores,
  takesOver,
} from './file-steps.ts';
import { Ledger } from './ledger.ts';
import { Machine } from './machine.ts';
import { moveToNextProject } from './next-project.ts';
import { bothSync, checkedPass, startsUp, summaryOf, syncsNow, worksElsewhere } from './passes.ts';
import { checkArchivings, checkLeftOut, checkPlaces } from './places.ts';
import type { Scene, Step } from './scene.ts';
import {
  answers,
  editsOnTheService,
  forgets,
  includesAgain,
  leavesOut,
  leavesOutAndGoesOnElsewhere,
  leavesOutBeforeAnOutage,
  leavesOutOneOfTwo,
  losesTheFileOfALine,
} from './user-steps.ts';

const STEPS_IN_A_HISTORY = 36;
const WRITES = { method: 'POST', path: '/feryl/documents' };
/**
 * A fault with loseReply or drop also makes `troubled` set hasLostTrack. The tuple type promises
 * at least one entry, which dice.oneOf demands when this is spread into it.
 */
const FAULTS: [Fault, ...Fault[]] = [
  { ...WRITES, loseReply: true },
  { ...WRITES, status: 500 },
  { ...WRITES, delayMs: 50, drop: true },
  { method: 'POST', path: '/documents/*', loseReply: true },
  { method: 'POST', path: '/feryl/lease', status: 200, body: { acquired: false } },
  { method: 'POST', path: '/feryl/lease', loseReply: true },
  { method: 'POST', path: '/feryl/suppressions', loseReply: true },
  { method: 'GET', path: '/feryl/suppressions', status: 403 },
  { method: 'GET', path: '/documents', status: 403 },
  { path: '/feryl/suggestions', status: 403 },
  { path: '/feryl', status: 503 },
];

/**
 * Weights are relative, not percentages: they add up to 102. Changing a weight or the order of the
 * rows changes which steps an old seed picks.
 */
const WEIGHTS: [number, Step][] = [
  [22, agentWrites],
  [2, agentDeletes],
  [4, agentWritesAtLength],
  [5, agentChangesAWord],
  [4, agentRenames],
  [4, agentCutsShort],
  [2, agentMerges],
  [5, agentLearnsTheSame],
  [4, handEdits],
  [2, editsOnTheService],
  [1, troubled(takesOver)],
  [2, troubled(restores)],
  [14, troubled(syncsNow)],
  [4, troubled(startsUp)],
  [3, bothSync],
  [1, worksElsewhere],
  [4, onTheScreen(leavesOut)],
  [2, leavesOutOneOfTwo],
  [1, leavesOutBeforeAnOutage],
  [2, leavesOutAndGoesOnElsewhere],
  [2, losesTheFileOfALine],
  [2, onTheScreen(includesAgain)],
  [3, onTheScreen(forgets)],
  [4, onTheScreen(answers)],
  [2, leasesRunOut],
  [1, clockJumps],
];
/**
 * Repeats each step as often as its weight says, so that an even pick by dice.any is a weighted
 * one: agentWrites fills 22 of the 102 places.
 */
const STEPS = WEIGHTS.flatMap(([weight, step]) => Array<Step>(weight).fill(step));

/** Gives the words that were in two documents at some time, since both machines had them. */
export async function liveHistory(seed: number): Promise<string[]> {
  const scene = await setScene(seed);
  const { dice, ledger, machines, story } = scene;
  try {
    for (let count = 0; count < STEPS_IN_A_HISTORY; count++) {
      const machine = dice.any(machines) as Machine;
      machine.computer.minutesAhead += dice.below(40);
      // The line is pushed only once the step has ended, so a step that throws by itself leaves
      // none. What `beforeWrite` pushes meanwhile comes before the line of its step.
      story.push(`${machine.name} ${await (dice.any(STEPS) as Step)(scene, machine)}`);
      await ledger.checkAlways();
      for (const one of machines) await checkArchivings(scene, one);
    }
    await comeToRest(scene);
    // Moving gives back a check that has to wait until both machines have come to rest in the new
    // project.
    const checkWhatIsShared = await moveToNextProject(scene);
    await comeToRest(scene, 1);
    await checkWhatIsShared();
    return [...ledger.doubled];
  } catch (cause) {
    // The story is the only record of what the dice chose, so it goes in front of the message of
    // the failed check.
    throw new Error(`${story.join('\n')}\n${errorMessage(cause)}`, { cause });
  }
}

async function setScene(seed: number): Promise<Scene> {
  const scene = await SyncScene.start();
  // In half of the histories texts have to wait for a place.
  if (seed % 4 < 2) await scene.leaveRoomFor({ files: 5, plans: 2 });
  const ledger = new Ledger(scene);
  const machines = ['A', 'B'].map((name) => new Machine(name, scene.computer()));
  for (const machine of machines) {
    machine.computer.write('.codex/config.toml', '[features]\nmemories = true\n');
    await machine.computer.choose(({ delivery }) => Object.assign(delivery, { agentsMd: true, prompt: 'answered' }));
    await machine.app.setHostIncluded('codex', true);
    // Opens the machine's account, which the other ledger methods take for granted. It comes after
    // the setup above, since checkAlways compares the files with what is noted here.
    ledger.noteFiles(machine);
  }
  // An effect on a file counts as a moment of the machine whose home holds the path; other paths
  // count for none.
  watchEffects(({ path }) => machines.find(({ computer }) => path.startsWith(computer.home))?.liveAMoment());
  onTestFinished(() => watchEffects());
  return { dice: new Dice(seed), ledger, machines, service: scene, story: [] };
}

/** Half of the time something goes wrong during the step. Its last pass is checked, unless another writer came between. */
function troubled(step: Step): Step {
  return async (scene, machine) => {
    const { dice, ledger, story, service } = scene;
    // Of nine equal entries four are "none" and two are "death", so a step is left alone in 4 of 9
    // cases.
    const trouble = dice.oneOf('none', 'none', 'none', 'none', 'death', 'death', 'fault', 'edit', 'lease');
    const fault = dice.oneOf(...FAULTS);
    if (trouble === 'death') machine.moments = dice.below(70);
    if (trouble === 'fault') await service.standIn.fault({ ...fault, times: 1 });
    // A skill may then lie in two documents without checkPass objecting. Nothing here takes the
    // mark back after the step.
    if (trouble === 'fault' && (fault.loseReply || fault.drop)) machine.hasLostTrack = true;
    if (trouble === 'edit')
      machine.beforeWrite = async () => story.push(`  meanwhile ${await editsOnTheService(scene)}`);
    if (trouble === 'lease') machine.beforeWrite = () => leasesRunOut(scene);
    // Put together before the step, while `moments` still has its starting value. A death drawn as
    // 12 reads " at 12"; troubles without details give an empty text.
    const details = { death: ` at ${machine.moments}`, fault: ` ${JSON.stringify(fault)}` }[trouble as string] ?? '';

    // Without this, a step that makes no pass would be judged by the report of an earlier one.
    machine.reports.length = 0;
    const told = await step(scene, machine);
    const report = machine.reports.findLast(({ dryRun }) => !dryRun);
    // Below zero means that the machine died during the step. This has to be asked before the next
    // line resets the count.
    if (machine.moments < 0) await machine.restart();
    machine.moments = Number.POSITIVE_INFINITY;
    machine.beforeWrite = undefined;
    await service.standIn.clearFaults();

    const line = `${told} [${trouble}${details}] ${report ? summaryOf(report) : ''}`;
    if (report && trouble !== 'edit') {
      // Lets a failing check show this step in the story. When the checks hold it is popped again,
      // because the caller pushes the returned line itself.
      story.push(`${machine.name} ${line}`);
      // Has to come before checkPass: it moves what the machines sent into wordsSent, by which
      // checkPass judges whether a text is held back.
      await ledger.checkAlways();
      await ledger.checkPass(machine, report);
      story.pop();
    }
    return line;
  };
}

/** The user acts on what an undisturbed pass has just shown. */
function onTheScreen(act: (scene: Scene, machine: Machine, shown: FerylSyncReport) => Promise<string>): Step {
  return async (scene, machine) => {
    const shown = await checkedPass(scene, machine);
    // Only the act is troubled. The pass that was shown ran before, and its report is cleared, so
    // it is not mistaken for one that the act caused.
    return troubled(() => act(scene, machine, shown))(scene, machine);
  };
}

async function leasesRunOut({ service: { standIn } }: Scene): Promise<string> {
  // An expiry of 0 lies in the past whatever a machine's clock says, so no clock has to be moved.
  for (const { id } of await standIn.read('leases')) await standIn.update('leases', id, { expires_at: 0 });
  return 'waits for the leases to run out';
}

async function clockJumps({ dice }: Scene, { computer }: Machine): Promise<string> {
  // Steps in between add at most 39 minutes each, so after a jump of -50,000, about 35 days, a
  // clock stays behind for the rest of the history.
  const minutes = dice.oneOf(-50_000, -90, 90, 50_000);
  computer.minutesAhead += minutes;
  return `has its clock put ${minutes} minutes on`;
}

/** What one machine archives the other may make again, so it takes two rounds. */
async function comeToRest(scene: Scene, quietRounds = 2): Promise<void> {
  const rounds = async (count: number) => {
    // The machines take turns and never overlap: two rounds are A, B, A, B.
    for (let round = 0; round < count; round++) for (const machine of scene.machines) await checkedPass(scene, machine);
  };
  await leasesRunOut(scene);
  await rounds(2);
  // After the two settling rounds a further pass must change nothing on the service. A write here
  // means that the machines keep undoing or repeating each other's work.
  expect(await scene.service.changesDuring(() => rounds(quietRounds)), 'writes of quiet passes').toEqual([]);
  for (const machine of scene.machines) {
    await checkPlaces(scene, machine);
    await checkLeftOut(scene, machine);
    // Silence on the service is not enough: the last pass must also have run unblocked, without
    // errors, and found nothing to write into the machine's own files.
    expect(machine.reports.at(-1), `the last pass on ${machine.name}`).toMatchObject({
      blocked: null,
      errors: [],
      delivery: { result: { written: [] } },
    });
  }
}
