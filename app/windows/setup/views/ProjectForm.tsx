/*
 * Draws the form that gathers an account, a project or a new name, and a local folder. The fields
 * keep no state of their own: they read the shared projectLink from useSetup and send changes back
 * through its edit and chooseFolder methods. The account comes first because the project list is
 * taken from it.
 */
import { Icon } from '../../look/art/Icon.tsx';
import { Chooser } from '../../look/controls/Chooser.tsx';
import { Field, TextInput } from '../../look/controls/Field.tsx';
import { Card } from '../../look/layout/Card.tsx';
import { ActionButton } from '../frame/ActionButton.tsx';
import { useSetup } from '../frame/use-setup.ts';
import { LONGEST_NAME } from '../state/project-link.ts';
import { FolderPath } from './FolderPath.tsx';
import './views.css';

/**
 * Changing the account clears projectId, since a project belongs to one account's list. In 'new'
 * mode the project list still replaces the name field once projectLink.project is set, as it is
 * when a project was created but its link failed; a name field there would invite a second
 * creation.
 */
export function ProjectForm() {
  const { projectLink } = useSetup();
  return (
    <Card class="project-form">
      <ChoiceField
        label="Account"
        placeholder="Choose an account"
        choices={projectLink.accounts.value}
        chosen={projectLink.account}
        onChange={(accountId) => projectLink.edit({ accountId, projectId: '' })}
      />
      {projectLink.mode.value === 'existing' || projectLink.project ? <ProjectField /> : <NameField />}
      <FolderField />
    </Card>
  );
}

function ProjectField() {
  const { projectLink } = useSetup();
  const projects = projectLink.account?.projects;
  return (
    <div class="field">
      <ChoiceField
        label="Project"
        placeholder="Choose a project"
        choices={projects}
        chosen={projectLink.project}
        onChange={(projectId) => projectLink.edit({ projectId })}
      />
      {projects?.length === 0 && <p class="caption">This account has no projects yet. Go back to create one.</p>}
    </div>
  );
}

function NameField() {
  const { projectLink, busy, run } = useSetup();
  // An Enter that ends an input method's composition is ignored, and so is one pressed before
  // canReview holds.
  function reviewOnEnter({ key, isComposing }: KeyboardEvent) {
    if (key === 'Enter' && !isComposing && projectLink.canReview) void run(() => projectLink.review());
  }

  return (
    <Field label="New project name">
      <TextInput
        value={projectLink.draft.value.name}
        maxLength={LONGEST_NAME}
        placeholder="e.g. Customer portal"
        spellcheck={false}
        disabled={busy.value}
        onChange={(name) => projectLink.edit({ name })}
        onKeyDown={reviewOnEnter}
      />
    </Field>
  );
}

/**
 * The button is described by the label and the chosen folder, because its own text names neither.
 * Both ids are fixed, so a page can hold one such field.
 */
function FolderField() {
  const { projectLink } = useSetup();
  const { root } = projectLink.draft.value;
  return (
    <div class="field">
      <span class="field-label" id="folder-label">
        Local folder
      </span>
      <div class="folder-choice">
        <Icon name="folder" />
        <p id="folder-chosen">{root ? <FolderPath root={root} /> : <span class="muted">No folder selected</span>}</p>
        <ActionButton aria-describedby="folder-label folder-chosen" does={() => projectLink.chooseFolder()}>
          {root ? 'Change folder…' : 'Choose folder…'}
        </ActionButton>
      </div>
    </div>
  );
}

interface ChoiceFieldProps {
  label: string;
  placeholder: string;
  /** The list is inactive without them. */
  choices: { id: string; name: string }[] | undefined;
  chosen: { id: string } | undefined;
  onChange(id: string): void;
}

/**
 * Undefined choices disable the list, while an empty array leaves it enabled without entries. No
 * chosen item becomes the value ''.
 */
function ChoiceField({ choices, chosen, ...field }: ChoiceFieldProps) {
  const { busy } = useSetup();
  const entries = choices?.map(({ id, name }) => ({ value: id, label: name })) ?? [];
  return <Chooser {...field} entries={entries} value={chosen?.id ?? ''} disabled={!choices} busy={busy.value} />;
}
