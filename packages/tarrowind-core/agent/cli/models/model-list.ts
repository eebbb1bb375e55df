/** What counts as a CLI's list of models, and whether a saved choice is still on it. */

import { AgentRefusal } from '@tarrowind/shared/agent/agent-refusal.ts';
import type { CliModel, CliSelection } from '@tarrowind/shared/agent/views/agents.ts';
import { isCliOverride } from '@tarrowind/shared/agent/views/agents.ts';
import { isRecord } from '@tarrowind/shared/json.ts';

const MAX_MODELS = 500;
const MAX_EFFORTS = 20;

export function cliModelError(): Error {
  return new AgentRefusal('NATIVE_CLI_MODEL');
}

/** One line of at least one character, without control characters. */
export function isPrintable(value: unknown, maxLength: number): value is string {
  // biome-ignore lint/suspicious/noControlCharactersInRegex: they are what is looked for
  return typeof value === 'string' && value.length <= maxLength && /^[^\x00-\x1f\x7f]+$/.test(value);
}

/** The list rebuilt from what belongs in it. One bad entry fails it all. */
export function validateCliModels(list: unknown): CliModel[] {
  if (!Array.isArray(list) || list.length === 0 || list.length > MAX_MODELS) throw cliModelError();
  const models = list.map(validateModel);
  if (new Set(models.map(({ id }) => id)).size !== models.length) throw cliModelError();
  return models;
}

function validateModel(entry: unknown): CliModel {
  if (!isRecord(entry)) throw cliModelError();
  const { id, label, efforts } = entry;
  const isValid =
    typeof id === 'string' &&
    isCliOverride({ model: id }) &&
    isPrintable(label, 200) &&
    Array.isArray(efforts) &&
    efforts.length <= MAX_EFFORTS &&
    efforts.every((effort) => typeof effort === 'string' && isCliOverride({ model: id, effort }));
  if (!isValid) throw cliModelError();
  return { id, label, efforts: [...new Set(efforts)] };
}

export function checkCliSelection(selection: CliSelection, models: readonly CliModel[]): void {
  if (!isCliOverride(selection)) throw cliModelError();
  const { model, effort } = selection;
  if (model === undefined) return;
  const listed = models.find(({ id }) => id === model);
  if (!listed || (effort !== undefined && !listed.efforts.includes(effort))) throw cliModelError();
}
