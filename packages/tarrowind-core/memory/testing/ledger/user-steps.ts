/** What the user does on the memory-sync screen and on the service's site. */
import { appendFileSync, renameSync, rmSync } from 'node:fs';
import type { FerylSyncReport, MemorySyncRow } from '@tarrowind/shared/app-records/memory-sync.ts';
import { expect } from 'vitest';
import { MEMORY_FOLDER } from '../sync-scene.ts';
import { agentChangesAWord, agentRenames, agentsSayTheSame } from './file-steps.ts';
import { IN_STEP, type Ledger, proseAbout, wordsIn } from './ledger.ts';
import type { Machine } from './machine.ts';
import { checkedPass, passElsewhere, passInAnOutage, worksElsewhere } from './passes.ts';
import type { Scene } from './scene.ts';

/**
 * Draws only from the report it is given, so the caller should pass one from a recent pass. One
 * time in four it tries a skill; with none drawn, it takes a row of a note or plan instead, and an
 * empty report ends in the "nothing" message.
 */
export async function leavesOut(scene: Scene, machine: Machine, shown: FerylSyncReport): Promise<string> {
  const skill = scene.dice.oneIn(4) ? scene.dice.any(shown.skills) : undefined;
  // A skill goes with the keys of all its copies at once, a row with all the item keys it stands
  // for.
  const itemKeys = skill?.copies.map(({ item_key }) => item_key) ?? anyRow(scene, shown)?.item_keys;
  if (!itemKeys) return 'has nothing to leave out';
  return `leaves out ${itemKeys} (${await leaveOut(scene, machine, itemKeys)})`;
}

/** The next pass is one in another checkout or in an outage, and finds nothing where it was. */
export async function leavesOutAndGoesOnElsewhere(scene: Scene, machine: Machine): Promise<string> {
  const { dice, story } = scene;
  const told = await leavesOut(scene, machine, await checkedPass(scene, machine));
  // This pass meets the new choice while the files still have their old names and words; the
  // changes below come only after it.
  await checkedPass(scene, machine);
  // Each of the three has its own even chance, so there may be up to two renames, and a change of
  // a word comes after them.
  for (const change of [agentRenames, agentRenames, agentChangesAWord]) {
    if (dice.oneIn(2)) story.push(`${machine.name} ${change(scene, machine)}`);
  }
  await dice.oneOf(passElsewhere, passInAnOutage)(scene, machine);
  await checkedPass(scene, machine);
  return told;
}

/** And the other stays shared, wherever the work goes on. */
export async function leavesOutOneOfTwo(scene: Scene, machine: Machine): Promise<string> {
  const twins = agentsSayTheSame(scene, machine);
  const { notes } = await checkedPass(scene, machine);
  const keyOf = async (twin: string) =>
    (await machine.items()).find(({ body }) => body.includes(twin))?.item_key as string;
  // The order matters: `splice` takes the first twin out of the array before `twins[0]` is read.
  // With twins a and b and a draw of 1, b is left out and `twins` is just [a], which is also what
  // the story then names as kept.
  const [one, other] = [
    await keyOf(twins.splice(scene.dice.below(2), 1)[0] as string),
    await keyOf(twins[0] as string),
  ];
  const words = await leaveOut(scene, machine, [one]);
  scene.story.push(`${machine.name} leaves out ${words}, not ${twins}`);
  // These notes are from before the choice. Only a twin that was in step then gives the
  // expectation something to hold on to.
  const isShared = notes.some(({ item_keys, state }) => item_keys.includes(other) && IN_STEP.includes(state));
  if (isShared) expect((await machine.computer.state()).items[other], 'what was not left out').not.toBe('exclude');
  return worksElsewhere(scene, machine);
}

/** During the outage its file has another name, which an unlike text gets afterwards. */
export async function leavesOutBeforeAnOutage(scene: Scene, machine: Machine): Promise<string> {
  const { ledger } = scene;
  const [before, during, after] = [0, 0, 0].map(() => `renamed ${ledger.newSubject()}`) as [string, string, string];
  const rename = (from: string, to: string) => {
    renameSync(machine.path(`${MEMORY_FOLDER}/${from}.md`), machine.path(`${MEMORY_FOLDER}/${to}.md`));
    ledger.noteFiles(machine);
  };
  const { itemKey } = learns(ledger, machine, before);
  await checkedPass(scene, machine);
  const words = await leaveOut(scene, machine, [itemKey]);
  // The name changes before the outage, so the pass within it meets the left-out text under a name
  // that no earlier pass has seen.
  rename(before, during);
  await passInAnOutage(scene, machine);
  // The file has to move on before the next text is written, which takes the name `during` and
  // would otherwise overwrite it.
  rename(during, after);
  learns(ledger, machine, during);
  await checkedPass(scene, machine);
  return `leaves out ${words}, whose file is called "${during}" in an outage`;
}

/** Claude Code's index has a line on each file, which stays when somebody deletes or renames that file by hand. */
export async function losesTheFileOfALine(scene: Scene, machine: Machine): Promise<string> {
  const { dice, ledger } = scene;
  const [name, newName] = [0, 0].map(() => `renamed-${ledger.newSubject()}`) as [string, string];
  const lineWord = ledger.newWord();
  const decision = dice.oneOf('leaves out', 'forgets', 'keeps');
  // The decision and its pass come before the index gets its line, so at that moment it concerns
  // the file's text alone.
  const word = await decidesAboutAnother(scene, machine, name, decision);
  // Only now, for while the file is there no pass reads the line.
  const [file, index] = [name, 'MEMORY'].map((one) => machine.path(`${MEMORY_FOLDER}/${one}.md`)) as [string, string];
  // The line has a word of its own, by which the ledger can tell it from the text of the file.
  appendFileSync(index, `\n\n- [${name}](${name}.md) — ${lineWord} ${proseAbout(ledger.subjectOf(lineWord))}`);
  const isRenamed = dice.oneIn(2);
  if (isRenamed) renameSync(file, machine.path(`${MEMORY_FOLDER}/${newName}.md`));
  else rmSync(file);
  ledger.noteFiles(machine);
  // What was decided about the file holds for its line too. If the request failed, `banning` has
  // put the word among the unsure ones, and neither of these two conditions is met.
  if (ledger.leftOut(machine).has(word)) ledger.leftOut(machine).add(lineWord);
  if (ledger.forgotten.has(word)) ledger.forgotten.add(lineWord);
  if (dice.oneIn(2)) await dice.oneOf(passElsewhere, passInAnOutage)(scene, machine);
  await checkedPass(scene, machine);
  return `${decision} ${word}, ${isRenamed ? 'renames' : 'deletes'} its file and keeps its line ${lineWord}`;
}

/** The agent makes a memory that is like no other. Gives its word. */
export async function decidesAboutAnother(
  scene: Scene,
  machine: Machine,
  name: string,
  decision: 'leaves out' | 'forgets' | 'keeps',
): Promise<string> {
  const { ledger } = scene;
  const { itemKey, word } = learns(ledger, machine, name);
  const { notes } = await checkedPass(scene, machine);
  // Forgetting goes by the key of a row, not by an item key. If the pass reported no row for this
  // memory, nothing is forgotten and the word is returned all the same.
  const key = notes.find(({ item_keys }) => item_keys.includes(itemKey))?.key;
  if (decision === 'leaves out') await leaveOut(scene, machine, [itemKey]);
  if (decision === 'forgets' && key) {
    await banning(ledger, ledger.forgotten, [word], () => machine.app.forget({ key }));
  }
  return word;
}

/**
 * The text starts with its new word, which is how `wordsOf` later tells a text's own word from
 * merged ones. The ledger notes the files right after the write.
 */
function learns(ledger: Ledger, machine: Machine, name: string): { itemKey: string; word: string } {
  const word = ledger.newWord();
  const itemKey = machine.computer.remember(name, `${word} ${proseAbout(ledger.subjectOf(word))}`);
  ledger.noteFiles(machine);
  return { itemKey, word };
}

/**
 * Collects the words before the request, and gives them back whether or not it succeeded;
 * `banning` decides which set they join.
 */
async function leaveOut({ ledger }: Scene, machine: Machine, itemKeys: string[]): Promise<string[]> {
  const words = await wordsOf(ledger, machine, itemKeys);
  await banning(ledger, ledger.leftOut(machine), words, () => machine.app.setItemPick(itemKeys, 'exclude'));
  return words;
}

export async function includesAgain({ dice, ledger }: Scene, machine: Machine): Promise<string> {
  const { items: picks } = await machine.computer.state();
  // Any pick that is set qualifies, so an item already set to "include" may be drawn again.
  const item = dice.any((await machine.items()).filter(({ item_key }) => picks[item_key]));
  if (!item) return 'has nothing to include';
  const [word = '', ...merged] = wordsIn(item.body);
  // The ledger is loosened before the request, and a failure is swallowed: from here on it treats
  // the words as shared again or released, whatever the answer.
  ledger.sharesAgain(machine, word);
  for (const one of merged) ledger.releases(one);
  await machine.app.setItemPick(item.item_key, dice.oneOf('include', null)).catch(() => {});
  return `includes ${item.item_key}`;
}

export async function forgets(scene: Scene, machine: Machine, shown: FerylSyncReport): Promise<string> {
  const { dice, ledger } = scene;
  const row = anyRow(scene, shown);
  if (!row) return 'has nothing to forget';
  const { kind, key, document_id } = row;
  const reason = dice.oneOf('forget', 'stop_sharing', 'delete');
  // The user's edit is dropped for all three reasons, but the stored document only for "delete".
  if (document_id) ledger.edits.delete(document_id);
  if (document_id && reason === 'delete') ledger.stored.delete(document_id);
  const words = await wordsOf(ledger, machine, row.item_keys);
  // With it goes whatever else has had its key, such as a text that was left out where this one stands now.
  const keys = (await machine.computer.state()).keys[kind === 'plan' ? 'plan' : 'memory'];
  // Finds the item keys mapped to the same key, including those the row doesn't list. Their words
  // become unsure, not forgotten, unless the row's own texts hold them too.
  const alsoMapped = Object.keys(keys).filter((itemKey) => keys[itemKey] === key);
  for (const word of await wordsOf(ledger, machine, alsoMapped)) if (!words.includes(word)) ledger.unsure.add(word);
  if (!document_id || reason === 'delete') for (const word of words) ledger.knownByHash.add(word);
  await banning(ledger, ledger.forgotten, words, () =>
    machine.app.forget({ kind, key, reason, deleteDocument: reason === 'delete' }),
  );
  return `says "${reason}" to ${key} (${words})`;
}

export async function answers({ dice, ledger }: Scene, machine: Machine, shown: FerylSyncReport) {
  const suggestion = dice.any(shown.suggestions);
  if (!suggestion) return 'has nothing to answer';
  // One time in three the suggestion is dismissed; otherwise its reason decides between the two
  // other answers.
  const action = dice.oneIn(3) ? 'dismiss' : suggestion.reason === 'source_drift' ? 'resume' : 'include_again';
  if (action === 'resume') {
    // The answer stands until the source has been written, whatever the document has come to hold by then.
    ledger.edits.delete(suggestion.document_id ?? '');
    ledger.resumed.add(suggestion.document_id ?? '');
  }
  if (action === 'include_again') {
    // The ledger doesn't single out the words this suggestion is about: all that were forgotten or
    // reworded become unsure, so neither their presence nor their absence is promised any longer.
    for (const words of [ledger.forgotten, ledger.reworded]) {
      for (const word of words) ledger.unsure.add(word);
      words.clear();
    }
    ledger.knownByHash.clear();
  }
  // Read before the answer is sent, so that a failure can make the words of every item with this
  // content hash unsure.
  const asked = (await machine.items()).filter(({ content_hash }) => content_hash === suggestion.content_hash);
  await machine.app.resolveSuggestion({ action, suggestion }).catch(() => {
    for (const word of asked.flatMap(({ body }) => wordsIn(body))) ledger.unsure.add(word);
  });
  return `answers "${action}" about ${suggestion.key ?? suggestion.item_key}`;
}

export async function editsOnTheService({ dice, ledger, service }: Scene): Promise<string> {
  const documents = await service.documents({ status: 'active' });
  const document = dice.any(documents.filter(({ kind }) => kind !== 'skill'));
  if (!document) return 'has nothing to edit';
  const word = ledger.newWord();
  await service.standIn.update('documents', document.id, { body: `My own wording, ${word}` });
  // For a document whose source was resumed, the edit isn't recorded, since the ledger doesn't
  // count on it to last.
  if (!ledger.resumed.has(document.id)) ledger.edits.set(document.id, word);
  // The document is in the user's hands now, title and all.
  for (const one of wordsIn(document.title)) ledger.releases(one);
  return `edits ${document.path} on the service to ${word}`;
}

/**
 * Rows already archived, or about to be, are no candidates. Callers must handle `undefined`.
 */
function anyRow({ dice }: Scene, { notes, plans }: FerylSyncReport): MemorySyncRow | undefined {
  return dice.any(
    [...notes, ...plans].filter(({ state, reason }) => state !== 'archived' && reason !== 'archive_pending'),
  );
}

/** Of a text with which another was merged, only what came to it: it may stand elsewhere as it was. */
async function wordsOf({ unsure }: Ledger, machine: Machine, itemKeys: string[]): Promise<string[]> {
  const items = (await machine.items()).filter(({ item_key }) => itemKeys.includes(item_key));
  return items.flatMap(({ body }) => {
    // A text with the words a, b and c gives [b, c] and makes a unsure; one with a alone gives
    // [a]. A text without words gives nothing, as `flatMap` drops the empty array.
    const [word = '', ...merged] = wordsIn(body);
    if (merged.length === 0) return word || [];
    unsure.add(word);
    return merged;
  });
}

/** Only an action that said it succeeded has promised anything. */
async function banning({ unsure }: Ledger, banned: Set<string>, words: string[], action: () => Promise<unknown>) {
  // A rejection ends here and never reaches the step: the words then go to `unsure` instead of the
  // banned set.
  const outcome = await action().then(
    () => banned,
    () => unsure,
  );
  for (const word of words) outcome.add(word);
}
