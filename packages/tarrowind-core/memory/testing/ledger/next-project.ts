/** The end of a history: the project was deleted and made anew, or the folder is linked to one that has choices of its own. */
import { existsSync, mkdirSync } from 'node:fs';
import { expect } from 'vitest';
import { storeHostInclusion } from '../../actions/choices.ts';
import { storeItemPicks } from '../../actions/pick-items.ts';
import type { HostItem } from '../../host-files/host-items.ts';
import { agentCutsShort } from './condensing.ts';
import { agentChangesAWord, agentRenames } from './file-steps.ts';
import { IN_STEP, rowOf, wordsIn } from './ledger.ts';
import type { Machine } from './machine.ts';
import { passElsewhere } from './passes.ts';
import type { Scene, Step } from './scene.ts';

/** What happens before the first pass there. */
const CHANGES: Step[] = [
  agentChangesAWord,
  agentCutsShort,
  agentRenames,
  includesThere,
  worksElsewhereFirst,
  () => 'changes nothing',
];

/** Gives what must be shared there too. */
export async function moveToNextProject(scene: Scene): Promise<() => Promise<void>> {
  const { dice, ledger, machines, service, story } = scene;
  const { id } = await service.standIn.seed('projects', { name: 'Next' });
  const shared = new Map<Machine, string[]>();
  for (const machine of machines) {
    const words = await sharedWords(machine);
    shared.set(machine, words);
    // Any other may be held back for its place, which the service told until now.
    for (const { body } of await machine.items())
      for (const word of wordsIn(body)) if (!words.includes(word)) ledger.unsure.add(word);
    if (dice.oneIn(3)) story.push(`${machine.name} ${await leavesOutThere(scene, machine, id)}`);
  }
  await service.replaceProject(id);
  ledger.startAnew();
  story.push('the folder belongs to another project');

  for (const machine of machines) {
    machine.joins(id);
    const change = dice.any(CHANGES) as Step;
    const leftOut = new Set(ledger.leftOut(machine));
    story.push(`${machine.name} ${await change(scene, machine)}`);
    shared.get(machine)?.push(...leftOut.difference(ledger.leftOut(machine)));
  }
  return async () => {
    for (const [machine, words] of shared) {
      const items = await machine.items();
      const { lastReport } = await machine.computer.state();
      for (const word of words) {
        const item = items.find(({ body }) => body.includes(word));
        if (!item || !lastReport || ledger.leftOut(machine).has(word)) continue;
        const row = rowOf(lastReport, item);
        const isHeld = !row || row.state === 'excluded' || ('reason' in row && row.reason === 'quotes_held_back');
        expect(isHeld, `${word} is held back on ${machine.name}, though it was shared before or included there`).toBe(
          false,
        );
      }
    }
  };
}

/** Of the texts that are in step. With which another was merged, the user may have to include there again. */
async function sharedWords(machine: Machine): Promise<string[]> {
  const { lastReport } = await machine.computer.state();
  return (await machine.items()).flatMap((item) => {
    const row = lastReport && rowOf(lastReport, item);
    const [word, ...merged] = wordsIn(item.body);
    return word && merged.length === 0 && row && IN_STEP.includes(row.state) && !('reason' in row) ? word : [];
  });
}

/** In a checkout of that project. */
async function leavesOutThere({ dice, ledger }: Scene, machine: Machine, projectId: string): Promise<string> {
  const items = await machine.items();
  // What has the same words may be out of sight there, and would be taken for a copy.
  const isTheOnlyOne = ({ body }: HostItem) => {
    const [word = ''] = wordsIn(body.toLowerCase());
    return items.filter((one) => one.body.toLowerCase().includes(word)).length === 1;
  };
  const item = dice.any(items.filter((one) => one.item_key.startsWith('claude:memory:') && isTheOnlyOne(one)));
  if (!item) return 'has nothing to leave out in the next project';
  const { home } = machine.computer;
  const workspace = { home, ferylRoot: machine.path('next'), projectId };
  mkdirSync(workspace.ferylRoot, { recursive: true });
  await storeHostInclusion(workspace, 'codex', true);
  await storeItemPicks(workspace, [item.item_key], 'exclude');
  for (const word of wordsIn(item.body)) ledger.leftOut(machine).add(word);
  return `has left out ${item.item_key} (${wordsIn(item.body)}) in the next project`;
}

/** Where it has worked before, so that something is known of what is held back. */
async function worksElsewhereFirst(scene: Scene, machine: Machine): Promise<string> {
  if (!existsSync(machine.path('clone/.vextal'))) return 'has never worked elsewhere';
  await passElsewhere(scene, machine);
  return 'works in another checkout first';
}

async function includesThere({ dice, ledger }: Scene, machine: Machine): Promise<string> {
  const held = (await machine.items()).filter(({ body }) => ledger.leftOut(machine).has(wordsIn(body)[0] ?? ''));
  const item = dice.any(held);
  if (!item) return 'has nothing to include there';
  for (const word of wordsIn(item.body)) ledger.sharesAgain(machine, word);
  await storeItemPicks(machine.computer, [item.item_key], 'include');
  return `includes ${item.item_key} (${wordsIn(item.body)}) there`;
}
