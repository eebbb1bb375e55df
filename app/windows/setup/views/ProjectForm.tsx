import { Icon } from '../../look/art/Icon.tsx';
import { Field, TextInput } from '../../look/controls/Field.tsx';
import { Select } from '../../look/controls/Select.tsx';
import { Card } from '../../look/layout/Card.tsx';
import { ActionButton } from '../frame/ActionButton.tsx';
import { useSetup } from '../frame/use-setup.ts';
import { LONGEST_NAME } from '../state/project-link.ts';
import { FolderPath } from './FolderPath.tsx';
import './views.css';

export function ProjectForm() {
  const { projectLink } = useSetup();
  return (
    <Card class="project-form">
      <Field label="Account">
        <ChoiceList
          placeholder="Choose an account"
          choices={projectLink.accounts.value}
          chosen={projectLink.account}
          onChange={(accountId) => projectLink.edit({ accountId, projectId: '' })}
        />
      </Field>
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
      <Field label="Project">
        <ChoiceList
          placeholder="Choose a project"
          choices={projects}
          chosen={projectLink.project}
          onChange={(projectId) => projectLink.edit({ projectId })}
        />
      </Field>
      {projects?.length === 0 && <p class="caption">This account has no projects yet. Go back to create one.</p>}
    </div>
  );
}

function NameField() {
  const { projectLink, busy, run } = useSetup();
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

interface ChoiceListProps {
  placeholder: string;
  /** The list is inactive without them. */
  choices: { id: string; name: string }[] | undefined;
  chosen: { id: string } | undefined;
  onChange(id: string): void;
}

function ChoiceList({ placeholder, choices, chosen, onChange }: ChoiceListProps) {
  const { busy } = useSetup();
  return (
    <Select value={chosen?.id ?? ''} disabled={!choices} busy={busy.value} onChange={onChange}>
      <option value="">{placeholder}</option>
      {choices?.map(({ id, name }) => (
        <option key={id} value={id}>
          {name}
        </option>
      ))}
    </Select>
  );
}
