/**
 * The user's latest choices for each project, outside its checkouts. Memory sync follows the checkout that was used
 * last, and what was left out in one must not be uploaded from the next.
 */
import { join } from 'node:path';
import { readJsonFile } from '@tarrowind/shared/files/read-json-file.ts';
import { writeOwnJson } from './own-files.ts';
import { choicesFrom, type MemorySyncChoices, tableOf } from './state.ts';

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
  return { ...state, ...later, delivery: later.delivery.agentsMd === false ? later.delivery : state.delivery };
}

function choicesPath(home: string): string {
  return join(home, '.config', 'vextal', 'feryl-choices.json');
}
