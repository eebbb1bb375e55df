/** The models and efforts that a coding CLI offers, and the entries of the two choosers for them. */

import type { CliModel, CliSelection } from '@tarrowind/shared/agent/views/agents.ts';
import type { CodingCliId } from '@tarrowind/shared/app-records/integrations.ts';
import type { Entry } from '../../../windows/look/controls/Chooser.tsx';

export interface CliCatalog {
  /** Null while they load, and when they could not be. */
  models: readonly CliModel[] | null;
  note: string;
}

const PROVIDER_DEFAULT: Entry = { value: '', label: 'Provider default' };

export const LOADING: CliCatalog = { models: null, note: 'Loading models from this CLI…' };

export const NOT_LOADED: CliCatalog = {
  models: null,
  note: 'Could not load models. Check CLI sign-in and refresh; your saved selection is preserved.',
};

export function loadedCatalog(provider: CodingCliId, models: readonly CliModel[]): CliCatalog {
  const note =
    provider === 'cursor'
      ? 'Cursor includes effort in its model variants. Changes apply to the next task; active tasks keep their settings.'
      : 'Choices come from the CLI. Access is checked when the task runs. Changes apply to the next task.';
  return { models, note };
}

/** An effort stands only beside a model. */
export function cliSelection(model: string | undefined, effort?: string): CliSelection {
  return model ? { model, ...(effort && { effort }) } : {};
}

/** The chosen model is always among them, so that showing the chooser changes nothing. */
export function modelEntries({ models }: CliCatalog, { model }: CliSelection): Entry[] {
  const entries = [PROVIDER_DEFAULT, ...(models ?? []).map(({ id, label }) => ({ value: id, label }))];
  if (!model || entries.some(({ value }) => value === model)) return entries;
  return [...entries, { value: model, label: models ? `${model} (unavailable)` : model }];
}

export function effortEntries({ models }: CliCatalog, { model, effort }: CliSelection): Entry[] {
  const offered = models?.find(({ id }) => id === model)?.efforts ?? [];
  const entries = [PROVIDER_DEFAULT, ...offered.map((value) => ({ value, label: value }))];
  if (!effort || offered.includes(effort)) return entries;
  return [...entries, { value: effort, label: `${effort} (refresh required)` }];
}
