/*
 * Draws the part of the agent form that applies to an installed CLI: which one, its setup, its
 * model and effort, and a time limit. The values come from the draft and the changes go back
 * through changeAgent. What the CLI can do and what state it is in are read from shared signals,
 * so a new check shows without touching the draft. The setup buttons act on the provider at once
 * and do not wait for the form to be saved.
 */
import type { CodingCliId } from '@tarrowind/shared/app-records/integrations.ts';
import { codingCliIds } from '@tarrowind/shared/coding-agents.ts';
import { showView } from '../../../manager/frame/navigation.ts';
import type { Action } from '../../../windows/kit/action.ts';
import { Button } from '../../../windows/look/controls/Button.tsx';
import { Chooser } from '../../../windows/look/controls/Chooser.tsx';
import { Field, NumberInput } from '../../../windows/look/controls/Field.tsx';
import { StatusDot } from '../../../windows/look/feedback/Badge.tsx';
import { ready } from '../../models/folder/folder-state.ts';
import { CliChoosers } from '../workspace/choosers.tsx';
import { cliRuntimes } from '../workspace/workspace-state.ts';
import { checkCliAgain, chooseCliLocation, cliSetupNotices, installCli, signInToCli } from './cli-setup.ts';
import { type AgentDraft, cliEntryLabel, cliOffers } from './editor-rules.ts';
import { changeAgent, chosenCli, editorCatalog } from './editor-state.ts';

/**
 * Equals 7 days: 7 × 24 × 60 = 10,080 minutes. The field accepts that number itself and refuses
 * 10,081.
 */
const MAX_TIME_LIMIT_MINUTES = 10_080;

/**
 * Choosing another CLI empties the model and effort in the same change, since those were picked
 * from the former CLI's catalog.
 */
export function CliFields({ draft }: { draft: AgentDraft }) {
  const catalog = editorCatalog.catalog.value;
  // The entries follow the fixed list of ids and not what was found, so a CLI without a runtime
  // record can still be chosen; its label is then made from undefined.
  const entries = codingCliIds.map((value) => {
    const cli = cliRuntimes.value.find(({ provider }) => provider === value);
    return { value, label: cliEntryLabel(value, cli) };
  });
  return (
    <>
      <div class="agent-field">
        <Chooser
          label="Coding agent CLI"
          entries={entries}
          value={draft.provider}
          onChange={(provider) => changeAgent({ provider: provider as CodingCliId, cli: {} })}
        />
        <CliSetup provider={draft.provider} />
      </div>
      <div class="agent-field">
        <div class="agent-field-pair">
          <CliChoosers
            labels={{ model: 'Default model', effort: 'Reasoning effort' }}
            catalog={catalog}
            selection={draft.cli}
            onChange={(cli) => changeAgent({ cli })}
          />
        </div>
        <p class="caption">{catalog.note}</p>
      </div>
      <div class="agent-field">
        <Field label="Time limit (minutes, optional)">
          <NumberInput
            min={1}
            max={MAX_TIME_LIMIT_MINUTES}
            placeholder="No time limit"
            value={draft.timeLimit}
            onChange={(timeLimit) => changeAgent({ timeLimit })}
          />
        </Field>
        <p class="caption">
          Leave blank to run until finished or stopped. An optional limit includes time waiting for approvals. Changes
          apply to new tasks.
        </p>
      </div>
    </>
  );
}

/**
 * A notice from a setup step goes before the CLI's own message, and turns the dot to a warning
 * even when the CLI is ready. With neither, a general hint is shown.
 */
function CliSetup({ provider }: { provider: CodingCliId }) {
  const cli = chosenCli.value;
  const offers = cliOffers(cli);
  const notice = cliSetupNotices.value[provider];
  // A button is busy while its own action runs, and also when `inactive` is set. Signing in and
  // checking again are held back until the folder is ready; installing and locating are not.
  const button = (label: string, { run, busy }: Action<[CodingCliId]>, inactive = false) => (
    <Button size="small" busy={inactive || busy.value} onClick={() => run(provider)}>
      {label}
    </Button>
  );
  return (
    <>
      <p class="caption" role="status">
        <StatusDot tone={cli?.state === 'ready' && !notice ? 'ok' : 'warn'}>
          {notice ||
            cli?.message ||
            'Check this computer for an installed coding agent CLI. A desktop app alone does not confirm CLI availability or sign-in.'}
        </StatusDot>
      </p>
      <div class="cluster">
        {offers.signIn && button(cli?.state === 'ready' ? 'Sign in again' : 'Sign in', signInToCli, !ready.value)}
        {offers.install && button('Install CLI', installCli)}
        {offers.locate && button('Choose CLI location', chooseCliLocation)}
        {button('Check again', checkCliAgain, !ready.value)}
        <Button size="small" kind="quiet" onClick={() => showView('integrations')}>
          Connected apps
        </Button>
      </div>
    </>
  );
}
