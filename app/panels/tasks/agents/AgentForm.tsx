/*
 * Shows the form for adding or editing an agent while the editor holds a draft. The fields keep no
 * values of their own: each change goes through changeAgent and comes back as a new draft. The
 * chosen runtime decides whether the CLI fields or a default model is asked for. Until the draft
 * can be saved, a banner tells what is left to do and the save button stays busy. Opening and
 * closing also move the focus, by way of editorOpening.
 */
import type { SavedModelRef } from '@tarrowind/shared/agent/views/models.ts';
import { useId, useLayoutEffect, useRef } from 'preact/hooks';
import { focusHeading } from '../../../manager/frame/navigation.ts';
import { send } from '../../../manager/frame/page-events.ts';
import { submitTo } from '../../../windows/kit/submit-to.ts';
import { Button } from '../../../windows/look/controls/Button.tsx';
import { Choice } from '../../../windows/look/controls/Choice.tsx';
import { Chooser } from '../../../windows/look/controls/Chooser.tsx';
import { Field, NumberInput, TextInput } from '../../../windows/look/controls/Field.tsx';
import { Banner } from '../../../windows/look/feedback/Banner.tsx';
import { ErrorLine } from '../../../windows/look/feedback/ErrorLine.tsx';
import { endpoints, ready, root } from '../../models/folder/folder-state.ts';
import { notReadyText } from '../composer/composer-state.ts';
import { type ModelSource, modelLabel } from '../workspace/runtime-labels.ts';
import { CliFields } from './CliFields.tsx';
import type { AgentDraft, Runtime } from './editor-rules.ts';
import {
  canSaveAgent,
  changeAgent,
  chosenModel,
  closeEditor,
  editor,
  editorErrors,
  editorOpening,
  modelChoices,
} from './editor-state.ts';
import { saveAgent, savingAgent } from './save-agent.ts';
import './agents.css';

/**
 * These values are the keys of RUNTIME_TEXTS, which is what lets the form cast the chosen string
 * to Runtime.
 */
const RUNTIMES = [
  { value: 'cli', label: 'Installed coding agent (CLI)' },
  { value: 'api', label: 'Direct API' },
  { value: 'local', label: 'Local model server' },
];

/**
 * The Record type makes a runtime without a text a compile error.
 */
const RUNTIME_TEXTS: Record<Runtime, string> = {
  cli: 'Uses the installed CLI’s provider sign-in or subscription and provider limits. This is not local inference. The coding agent may edit files in this project under its permission settings.',
  local: 'Use LM Studio, Ollama, or another model server. Keep this project selected while setting up the connection.',
  api: 'Call a provider directly with your API key. API billing is separate from coding app subscriptions; no local model server is needed.',
};

/**
 * A null draft unmounts OpenForm, and that unmounting is what gives the focus back.
 */
export function AgentForm() {
  return editor.value && <OpenForm draft={editor.value} />;
}

/**
 * Saving goes through the form's submit event, so the browser's own checks stop a wrong field
 * first. A name of two spaces satisfies `required`, so the pattern asks for at least one character
 * that is no space. A savedName of null marks an agent that has not been saved yet, and chooses
 * the title.
 */
function OpenForm({ draft }: { draft: AgentDraft }) {
  const form = useFocusWhileOpen();
  const titleId = useId();
  const { runtime } = draft;

  return (
    <form ref={form} class="card agent-form" aria-labelledby={titleId} onSubmit={submitTo(saveAgent)}>
      <h2 id={titleId}>{draft.savedName === null ? 'Add an agent' : `Edit ${draft.savedName}`}</h2>
      <Field label="Agent name">
        <TextInput
          required
          pattern=".*\S.*"
          maxLength={80}
          placeholder="Research assistant"
          value={draft.name}
          onChange={(name) => changeAgent({ name })}
        />
      </Field>
      <div class="agent-field">
        <Chooser
          label="Run this agent with"
          entries={RUNTIMES}
          value={runtime}
          onChange={(chosen) => changeAgent({ runtime: chosen as Runtime })}
        />
        <p class="caption">{RUNTIME_TEXTS[runtime]}</p>
      </div>
      {!canSaveAgent.value && <SetupBox runtime={runtime} />}
      {runtime === 'cli' ? <CliFields draft={draft} /> : <DefaultModel draft={draft} source={runtime} />}
      <div class="agent-field">
        <Field label="Tasks at once">
          <NumberInput
            required
            min={1}
            max={3}
            value={draft.tasksAtOnce}
            onChange={(tasksAtOnce) => changeAgent({ tasksAtOnce })}
          />
        </Field>
        <p class="caption">
          Each task uses the selected runtime and its settings. Pausing prevents new tasks; running tasks continue.
        </p>
      </div>
      <Choice label="Pause new tasks" checked={draft.paused} onChange={(paused) => changeAgent({ paused })} />
      <Choice
        label="Remember useful results in Vextal"
        detail={
          runtime === 'cli'
            ? 'The selected CLI can read this project’s Vextal context. Enable Remember to save verified notes after successful tasks. Retrieved context is sent to that CLI’s provider.'
            : 'Reads current project memories and rules. When enabled, verified notes are saved to this project after successful tasks. Private and Read-only settings still apply.'
        }
        checked={draft.remembers}
        onChange={(remembers) => changeAgent({ remembers })}
      />
      <ErrorLine place={editorErrors} />
      <div class="cluster">
        <Button type="submit" kind="primary" busy={!canSaveAgent.value || savingAgent.value}>
          Save agent
        </Button>
        <Button onClick={closeEditor}>Cancel</Button>
      </div>
    </form>
  );
}

function DefaultModel({ draft, source }: { draft: AgentDraft; source: ModelSource }) {
  const [choices, chosen] = [modelChoices.value, chosenModel.value];
  // An entry's value has to be one string, so the endpoint and the model are joined; both are
  // needed, as two endpoints may offer a model of the same name.
  const keyOf = ({ endpointId, model }: SavedModelRef) => `${endpointId} ${model}`;
  const entries = choices.map((model) => ({ value: keyOf(model), label: modelLabel(model, endpoints.value) }));

  // The key is looked up among the choices instead of being split, so the placeholder's empty key
  // finds nothing and changes nothing.
  function choose(key: string) {
    const model = choices.find((choice) => keyOf(choice) === key);
    // The spread keeps the model of the other source, so switching from the API to a local server
    // and back finds the earlier choice again.
    if (model) changeAgent({ models: { ...draft.models, [source]: model } });
  }

  // The placeholder is listed just while nothing is chosen; after that the choice can be changed
  // but not emptied.
  return (
    <div class="cluster default-model">
      <Chooser
        label="Default model"
        entries={chosen ? entries : [{ value: '', label: 'Choose a default model…' }, ...entries]}
        value={chosen ? keyOf(chosen) : ''}
        disabled={!ready.value || choices.length === 0}
        onChange={choose}
      />
      <Button busy={!ready.value} onClick={() => send('vextal:open-model-settings', { source })}>
        {source === 'local' ? 'Set up local model' : 'Set up direct API'}
      </Button>
    </div>
  );
}

/**
 * Two cases end up here. Without a ready folder the banner gives the reason and the buttons for
 * getting a project; with one, the folder is done and the draft itself lacks something.
 */
function SetupBox({ runtime }: { runtime: Runtime }) {
  // A known root is sent along with the request; without one the request carries an empty object.
  const waysToAProject = (
    <>
      <Button size="small" onClick={() => send('vextal:project-link-request', root.value ? { root: root.value } : {})}>
        Choose or link a project
      </Button>
      <Button size="small" onClick={() => send('vextal:agents-opened', null)}>
        Check again
      </Button>
    </>
  );
  const whatIsLeft =
    runtime === 'cli'
      ? 'Project ready. Set up the selected CLI, then check again. Your agent name and project stay in place.'
      : 'Project ready. Choose a saved model or set up a connection below. Your name and project will stay in place.';
  return (
    <Banner tone="accent" role="status" title="Finish your agent setup" actions={!ready.value && waysToAProject}>
      {ready.value ? whatIsLeft : notReadyText()}
    </Banner>
  );
}

/** The name takes the focus when the form opens, and the button that opened it gets it back. */
function useFocusWhileOpen() {
  const form = useRef<HTMLFormElement>(null);
  // Depends on the opening and not on the draft: opening another agent in the mounted form moves
  // the focus again, while typing leaves it alone.
  useLayoutEffect(() => {
    // After the frame, which scrolls a view that it shows to the top and focuses its heading.
    queueMicrotask(() => {
      // The form is scrolled into place first, and the focus is told not to scroll, or it could
      // move the view again. The first input of the form is the agent's name.
      form.current?.scrollIntoView({ block: 'start' });
      form.current?.querySelector('input')?.focus({ preventScroll: true });
    });
  }, [editorOpening.value]);
  // An effect of its own with no dependencies, so its cleanup runs at unmounting alone. In the
  // effect above it would also run between two openings. The microtask waits until the form has
  // left the page and the focus has fallen to the body.
  useLayoutEffect(() => () => queueMicrotask(giveFocusBack), []);
  return form;
}

function giveFocusBack(): void {
  const { opener } = editorOpening.value;
  // Focus on the body means that nothing else has taken it; a field the user has moved to keeps
  // it.
  if (document.activeElement === document.body && opener instanceof HTMLElement) opener.focus();
  // An opener that is gone or disabled does not take the focus, so it is still on the body here
  // and the view's heading gets it.
  if (document.activeElement === document.body) focusHeading();
}
