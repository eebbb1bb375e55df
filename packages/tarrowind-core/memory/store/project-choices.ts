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

export async function writeProjectChoices(home: string, projectId: string, choices: MemorySyncChoices): Promise<void> {
  const projects = tableOf(await readJsonFile(choicesPath(home)));
  await writeOwnJson(choicesPath(home), { ...projects, [projectId]: choicesFrom(choices) });
}

function choicesPath(home: string): string {
  return join(home, '.config', 'vextal', 'feryl-choices.json');
}
