/** An agent condenses its memory: it cuts texts short where they stand, or merges one into another. */
import { expect } from 'vitest';
import type { HostItem } from '../../host-files/host-items.ts';
import { MEMORY_FOLDER } from '../sync-scene.ts';
import { IN_STEP, proseAbout, rowOf, wordsIn } from './ledger.ts';
import type { Machine } from './machine.ts';
import { checkedPass, passElsewhere, passInAnOutage } from './passes.ts';
import type { Scene } from './scene.ts';
import { isSkill, put, rewordedIn, SLOTS, type Slot, slotsOf } from './slots.ts';
import { decidesAboutAnother } from './user-steps.ts';

/** To less than half of their words, what is held back and what is shared at the same moment. */
export function agentCutsShort({ dice, ledger }: Scene, machine: Machine): string {
  const isWhole = (slot: Slot) => {
    const [word = ''] = wordsIn(slot.read(machine) ?? '');
    return slot.read(machine) === `${word} ${proseAbout(ledger.subjectOf(word))}`;
  };
  const whole = SLOTS.filter((slot) => slot.shared && isWhole(slot));
  const held = ledger.seenHeld(machine).map(([file]) => file);
  const file = (dice.any(whole.filter((slot) => held.includes(slot.file))) ?? dice.any(whole))?.file;
  if (!file) return 'has nothing to cut short';
  const cuts = whole.flatMap((slot) => {
    if (slot.file !== file || dice.oneIn(4)) return [];
    const [old = ''] = wordsIn(slot.read(machine) ?? '');
    const subject = ledger.subjectOf(old);
    const word = ledger.newWord(subject);
    ledger.cutShort.add(word);
    put(ledger, machine, slot, `${word} ${proseAbout(subject, dice.oneOf(3, 4))}`, 0);
    return `${old} to ${word}`;
  });
  return `cuts short in ${file}: ${cuts.join(', ') || 'nothing'}`;
}

/** Then that waits with what it was merged into, which stays shared as it was. */
export async function agentMerges(scene: Scene, machine: Machine): Promise<string> {
  const { dice, ledger, story } = scene;
  const target = dice.any(await sharedTexts(scene, machine));
  if (!target) return 'has nothing to merge with';
  const { slot } = target;
  let { word } = target;
  const itemNow = async () => (await machine.items()).find(({ body }) => body.includes(word)) as HostItem;
  // Its first words name a line without a title, so a longer one gets a document of its own.
  if (slot.name.endsWith('without a title')) ledger.copied.add(word);
  const waits = { state: 'waiting', ...(!isSkill(slot.name) && { reason: 'quotes_held_back' }) };
  if (dice.oneIn(3)) await machine.app.setItemPick((await itemNow()).item_key, 'include');

  for (let more = dice.oneOf(1, 1, 2); more > 0; more--) {
    const before = slot.read(machine) ?? '';
    const shared = await documentsWith(scene, word);
    const secret = await mergesAnother(scene, machine, slot);
    story.push(`${machine.name} merges ${secret} into ${word} in ${slot.name}`);
    if (dice.oneIn(8)) {
      // There nobody has seen the two apart, and may leave out what they are together.
      ledger.unsure.add(word);
      await passElsewhere(scene, machine);
      return `has merged ${secret} into ${word} before it worked elsewhere`;
    }
    for (let pass = 0; pass < 3; pass++) {
      const report = await checkedPass(scene, machine);
      const item = await itemNow();
      if (rowOf(report, item)?.state === 'quota_files') {
        ledger.unsure.add(word);
        return `has merged ${secret} into ${word}, which has lost its place to another`;
      }
      expect(rowOf(report, item), `${word}, with which ${secret} was merged`).toMatchObject(waits);
      expect(report.suggestions.filter(({ item_key }) => item_key === item.item_key)).toEqual([]);
      expect(await documentsWith(scene, word), `what is shared of ${word}`).toEqual(shared);
      if (dice.oneIn(6)) await dice.oneOf(passElsewhere, passInAnOutage)(scene, machine);
    }

    const outcome = dice.oneOf('includes', 'takes out', 'leaves it so');
    if (outcome === 'leaves it so') return `has merged ${secret} into ${word}`;
    story.push(`${machine.name} ${outcome} ${secret} with ${word}`);
    if (outcome === 'takes out') {
      slot.write(machine, before, 0);
      ledger.noteFiles(machine);
    } else {
      ledger.releases(secret);
      await machine.app.setItemPick((await itemNow()).item_key, 'include');
      await checkedPass(scene, machine);
      if ((await documentsWith(scene, secret)).length === 0) {
        // The yes was to that text, and by the time there is a place it may be another.
        ledger.unsure.add(word);
        return `has included ${word}, which waits for a place`;
      }
      // The user has said yes to what it goes on saying.
      const [text, , next] = rewordedIn(ledger, machine, slot);
      put(ledger, machine, slot, text, 0);
      word = next;
    }
    const report = await checkedPass(scene, machine);
    expect(rowOf(report, await itemNow()), `${word}, which may be shared`).not.toMatchObject(waits);
  }
  return `goes on with ${word}`;
}

/** Those that stand in one place here and are in step. */
async function sharedTexts(scene: Scene, machine: Machine): Promise<{ slot: Slot; word: string }[]> {
  const report = await checkedPass(scene, machine);
  const items = await machine.items();
  return slotsOf(machine).flatMap((slot) => {
    const [word = '', ...others] = wordsIn(slot.read(machine) ?? '');
    const [item, ...copies] = items.filter(({ body }) => word && body.includes(word));
    const row = item && rowOf(report, item);
    const isShared = row && IN_STEP.includes(row.state) && !('reason' in row) && !scene.ledger.mayBeHeld(machine, word);
    return isShared && others.length + copies.length === 0 ? { slot, word } : [];
  });
}

async function documentsWith({ service }: Scene, word: string): Promise<string[]> {
  const documents = await service.documents({ status: 'active' });
  return documents.flatMap(({ path, body }) => (body.includes(word) ? `${path} ${body}` : []));
}

/** A held-back memory with a file of its own moves into another text, word for word or in fewer words. Gives its word there. */
async function mergesAnother(scene: Scene, machine: Machine, slot: Slot): Promise<string> {
  const { dice, ledger } = scene;
  const name = `merged-${ledger.newSubject()}`;
  const file = `${MEMORY_FOLDER}/${name}.md`;
  const old = await decidesAboutAnother(scene, machine, name, dice.oneOf('leaves out', 'forgets'));
  await checkedPass(scene, machine);
  const subject = ledger.subjectOf(old);
  const isCondensed = dice.oneIn(2);
  const word = isCondensed ? ledger.newWord(subject) : old;
  if (isCondensed) ledger.follows(machine, file, old, word, true);
  machine.remove(file);
  const text = `${word} ${proseAbout(subject, isCondensed ? dice.oneOf(6, 7) : 8)}`;
  slot.write(machine, `${slot.read(machine)}${slot.shared ? ' ' : '\n\n'}${text}`, 0);
  ledger.noteFiles(machine);
  return word;
}
