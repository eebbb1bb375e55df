/**
 * The user's latest choices for each project, outside its checkouts. Memory sync follows the checkout that was used
 * last, and what was left out in one must not be uploaded from the next.
 */
import { join } from 'node:path';
import { readJsonFile } from '@tarrowind/shared/files/read-json-file.ts';
import { writeOwnJson } from './own-files.ts';
import { choicesFrom, emptyState, type MemorySyncChoices, type MemorySyncState, tableOf } from './state.ts';

export async function readProjectChoices(home: string, projectId: string): Promise<MemorySyncChoices> {
  return choicesFrom(tableOf(await readJsonFile(choicesPath(home)))[projectId]);
}

/** @param answered whether AGENTS.md is what was decided. Else the answer that was given last stands, whoever has it. */
export async function writeProjectChoices(
  home: string,
  projectId: string,
  choices: MemorySyncChoices,
  answered: boolean,
): Promise<void> {
  const projects = tableOf(await readJsonFile(choicesPath(home)));
  const { delivery } = answered ? choices : choicesFrom(projects[projectId]);
  await writeOwnJson(choicesPath(home), { ...projects, [projectId]: { ...choicesFrom(choices), delivery } });
}

/** A "yes" to AGENTS.md is about the one checkout where it was given, so only a "no" follows the project. */
export function withLaterChoices<State extends MemorySyncChoices>(state: State, later: MemorySyncChoices): State {
  const { delivery, decided } = later.delivery.agentsMd === false ? later : state;
  return { ...state, ...later, delivery, decided: { ...later.decided, delivery: decided.delivery ?? 0 } };
}

/**
 * The state of a folder that belongs to another project now. Nothing of it is known there yet, and the user's choices for
 * that project count. But what they left out or forgot here stays so, until they include it there.
 */
export function inNextProject(state: MemorySyncState, projectId: string, theirs: MemorySyncChoices): MemorySyncState {
  const { keys, docs, unconfirmed, pending, resume } = emptyState();
  const isWanted = (hash: string, itemKeys: string[]) =>
    hash in state.sharedAgain || hash in theirs.sharedAgain || itemKeys.some((key) => theirs.items[key] === 'include');
  const held = Object.entries(state.heldTexts)
    .filter(([hash, { item_keys }]) => !isWanted(hash, item_keys))
    .map(([hash, text]) => [hash, { ...text, left_out: true }]);
  // It may have stood elsewhere when it was left out there.
  const heldThere = Object.entries(theirs.heldTexts).map(([hash, text]) => {
    const places = [...text.item_keys, ...(state.heldTexts[hash]?.item_keys ?? [])];
    return [hash, { ...text, item_keys: [...new Set(places)] }];
  });
  return {
    ...(theirs.choicesRevision > 0 ? withLaterChoices(state, theirs) : state),
    ...{ keys, docs, unconfirmed, pending, resume },
    project_id: projectId,
    archivedNotes: theirs.archivedNotes,
    heldTexts: tableOf(Object.fromEntries([...held, ...heldThere])),
    toldApart: tableOf({ ...state.toldApart, ...theirs.toldApart }),
    undecided: tableOf({ ...state.undecided, ...theirs.undecided }),
    decided: highestOf(theirs.decided, state.decided),
  };
}

function highestOf(...counts: Record<string, number>[]): Record<string, number> {
  const ascending = counts.flatMap(Object.entries<number>).sort(([, one], [, other]) => one - other);
  return tableOf(Object.fromEntries(ascending));
}

function choicesPath(home: string): string {
  return join(home, '.config', 'vextal', 'feryl-choices.json');
}
