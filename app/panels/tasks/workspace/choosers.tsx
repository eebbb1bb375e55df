/*
 * Draws the two choosers for the model and the effort of a coding CLI. It keeps no state: the
 * owner passes the selection in, and each choice goes back to it as a whole new selection.
 */
import type { CliSelection } from '@tarrowind/shared/agent/views/agents.ts';
import { Chooser } from '../../../windows/look/controls/Chooser.tsx';
import { type CliCatalog, cliSelection, effortEntries, modelEntries } from './cli-models.ts';

interface CliChoosersProps {
  labels: { model: string; effort: string };
  catalog: CliCatalog;
  selection: CliSelection;
  /**
   * Choosing a model gives a selection without an effort, as the old effort belonged to the model
   * before.
   */
  onChange(selection: CliSelection): void;
  busy?: boolean;
}

/** The model and the effort of a coding CLI. */
export function CliChoosers({ labels, catalog, selection, onChange, busy = false }: CliChoosersProps) {
  // A single entry is the provider default, which leaves nothing to choose. A saved effort that is
  // not offered adds an entry and so keeps the chooser enabled.
  const efforts = effortEntries(catalog, selection);
  return (
    <>
      <Chooser
        label={labels.model}
        entries={modelEntries(catalog, selection)}
        value={selection.model ?? ''}
        busy={busy}
        onChange={(model) => onChange(cliSelection(model))}
      />
      <Chooser
        label={labels.effort}
        entries={efforts}
        value={selection.effort ?? ''}
        busy={busy}
        disabled={efforts.length === 1}
        onChange={(effort) => onChange(cliSelection(selection.model, effort))}
      />
    </>
  );
}
