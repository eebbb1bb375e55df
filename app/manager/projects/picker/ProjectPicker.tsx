/*
 * Draws the dialog in which a folder is given a project, holding no state of its own beyond a
 * reference for the focus. Everything shown comes from the session's signals. Edits go back as
 * partial changes that the session merges into its choices, which draws the parts again. Until the
 * choices have loaded, a spinner or the error stands in place of the form. The primary button
 * hands the choices as last drawn to the session, which does the linking and the closing.
 */
import { useLayoutEffect, useRef } from 'preact/hooks';
import { Button } from '../../../windows/look/controls/Button.tsx';
import { Choice } from '../../../windows/look/controls/Choice.tsx';
import { Chooser } from '../../../windows/look/controls/Chooser.tsx';
import { Field, TextInput } from '../../../windows/look/controls/Field.tsx';
import { Banner } from '../../../windows/look/feedback/Banner.tsx';
import { ErrorLine } from '../../../windows/look/feedback/ErrorLine.tsx';
import { Spinner } from '../../../windows/look/feedback/Progress.tsx';
import { Dialog } from '../../../windows/look/overlays/Dialog.tsx';
import { applyLabel, type Choices, copyLine, isSameProject, listedProjects, PAGE_SIZE } from './choices.ts';
import type { PickerSession } from './picker-session.ts';
import './picker.css';

interface PartProps {
  /**
   * A snapshot, not to be written to; edits go through change, which leaves the fields it isn't
   * given as they are.
   */
  choices: Choices;
  change(changes: Partial<Choices>): void;
}

export function ProjectPicker({ session }: { session: PickerSession }) {
  const { request, errors } = session;
  // Undefined until the load succeeds, and for good if it fails, so the title, the buttons and the
  // description must all do without it.
  const choices = session.choices.value;
  const busy = session.busy.value;
  const close = () => session.close();
  // The primary button stays disabled while loading, as neither creating nor selected is there. In
  // creating mode it is enabled even with an empty name; the session refuses that when it is
  // pressed.
  const actions = (
    <>
      {choices && (
        <p class="picker-note caption">Syncs CONTRACT.md, plans and, in a Vextal Feryl project, memories and skills.</p>
      )}
      <Button onClick={close}>Cancel</Button>
      <Button
        kind="primary"
        disabled={!choices?.creating && !choices?.selected}
        busy={busy}
        onClick={() => choices && session.apply(choices)}
      >
        {choices ? applyLabel(choices) : 'Link project'}
      </Button>
    </>
  );
  // If loading fails, the spinner gives way to the error line and the form never comes, which
  // leaves cancelling as the way out.
  return (
    <Dialog
      title="Choose a project for this folder"
      description={choices ? copyLine(request, choices.owner) : request.root}
      onClose={close}
      actions={actions}
    >
      <ErrorLine place={errors} class="picker-error" />
      {choices ? (
        <Form choices={choices} change={(changes) => session.change(changes)} busy={busy} />
      ) : (
        !errors.text.value && (
          <p class="cluster muted" role="status">
            <Spinner />
            Loading projects…
          </p>
        )
      )}
    </Dialog>
  );
}

/**
 * The fieldset's disabled state locks all the fields at once while the session works.
 */
function Form({ choices, change, busy }: PartProps & { busy: boolean }) {
  const { accounts, accountId, currentLink, creating } = choices;
  const form = useRef<HTMLFieldSetElement>(null);
  // The text field takes the focus as it comes, unless the user has put that somewhere else meanwhile.
  useLayoutEffect(() => {
    // Disabled fields take no focus, so busy is among the dependencies: the form first appears
    // while loading still counts as busy, and the call succeeds on the run after that ends. The
    // text field is the first input, ahead of the radio buttons.
    if (!document.activeElement?.matches('button, select')) form.current?.querySelector('input')?.focus();
  }, [creating, busy]);

  // A change of account must drop the selected project, or applying would pair the new account's
  // id with a project of the old one. It also leaves creating mode and forgets the name typed
  // there.
  const anew = { selected: undefined, leading: undefined, creating: false, limit: PAGE_SIZE, search: '', newName: '' };
  return (
    <fieldset ref={form} class="picker stack" disabled={busy}>
      <Chooser
        label="Account"
        entries={accounts.map(({ id, name }) => ({ value: id, label: name }))}
        value={accountId}
        onChange={(chosen) => change({ ...anew, accountId: chosen })}
      />
      {currentLink && (
        <Banner icon="link">
          Current link: {currentLink.accountName} · {currentLink.name}. Keep it to continue without changing this
          folder.
        </Banner>
      )}
      {creating ? (
        <NewProject choices={choices} change={change} />
      ) : (
        <ExistingProjects choices={choices} change={change} />
      )}
    </fieldset>
  );
}

function ExistingProjects({ choices, change }: PartProps) {
  const { rows, hasMore, resultLine } = listedProjects(choices);
  // Typing clears the choice, since the chosen row may be filtered away while the button would
  // still act on it. Clearing the leading row as well returns it to its place by name.
  const unchosen = { selected: undefined, leading: undefined };
  return (
    <>
      <Field label="Search projects in this account">
        <TextInput
          placeholder="Project name"
          value={choices.search}
          onChange={(search) => change({ ...unchosen, search, limit: PAGE_SIZE })}
        />
      </Field>
      <p class="caption" role="status">
        {resultLine}
      </p>
      <div class="picker-rows" role="radiogroup" aria-label="Existing Vextal projects" hidden={rows.length === 0}>
        {rows.map(({ project, detail }) => (
          <Choice
            key={project.id}
            group="project"
            label={project.name}
            detail={detail}
            checked={isSameProject(project, choices.selected)}
            onChange={() => change({ selected: project })}
          />
        ))}
      </div>
      <div class="cluster">
        {hasMore && (
          <Button size="small" onClick={() => change({ limit: choices.limit + PAGE_SIZE })}>
            Show more projects
          </Button>
        )}
        <Button size="small" icon="plus" onClick={() => change({ ...unchosen, creating: true })}>
          Create a new project
        </Button>
      </div>
    </>
  );
}

/**
 * The field caps the length at 64, while the lower limit is checked on applying. Going back keeps
 * the typed name, but the earlier selection was cleared on entering, so a row has to be chosen
 * again.
 */
function NewProject({ choices, change }: PartProps) {
  return (
    <>
      <Field label="New project name">
        <TextInput maxLength={64} value={choices.newName} onChange={(newName) => change({ newName })} />
      </Field>
      <div>
        <Button size="small" onClick={() => change({ creating: false })}>
          Choose an existing project
        </Button>
      </div>
    </>
  );
}
