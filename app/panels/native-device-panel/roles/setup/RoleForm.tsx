/*
 * Draws the form for a new workflow role from the `roleForm` signal and sends each edit back
 * through `editRoleForm` or `choosePersona`, so the component itself holds no input. Submitting
 * goes to `reviewRole`. The choice about delegating appears only for a persona that can delegate,
 * and each required check gets its own file field.
 */
import { useLayoutEffect, useRef } from 'preact/hooks';
import { Button } from '../../../../windows/look/controls/Button.tsx';
import { Choice } from '../../../../windows/look/controls/Choice.tsx';
import { Field, TextInput } from '../../../../windows/look/controls/Field.tsx';
import { Select } from '../../../../windows/look/controls/Select.tsx';
import { submitTo } from '../../panel/PanelForm.tsx';
import { trustedDevices } from '../../panel/panel-state.ts';
import { addingRole } from '../roles-state.ts';
import {
  choosePersona,
  editRoleForm,
  formOpen,
  personaKey,
  personas,
  readyAgents,
  reviewRole,
  roleForm,
} from './role-form.ts';

/** A cancelled review hands the focus back to this button. */
export const REVIEW_ROLE_BUTTON = 'review-role';

export function RoleForm() {
  const form = useRef<HTMLFormElement>(null);
  // Stands before the early return because hooks must run in the same order at every render. It
  // depends on `addingRole` alone, so typing in the form does not pull the focus back to the first
  // select. If the form is not drawn, the ref is null and nothing happens.
  useLayoutEffect(() => {
    if (!addingRole.value) return;
    form.current?.querySelector('select')?.focus({ preventScroll: true });
    // The focus call leaves the scrolling to this line, which moves the page only as far as needed
    // and not at all when the form is already in sight.
    form.current?.scrollIntoView({ block: 'nearest' });
  }, [addingRole.value]);
  if (!formOpen.value) return null;

  // These values serve for drawing. The file fields read `roleForm.value` again at each edit, and
  // `with` copies the list instead of changing it, so the signal gets a new array. With two
  // checks, typing in the second replaces index 1 and keeps index 0.
  const { persona, sameHostChildren, commandFiles } = roleForm.value;
  return (
    <form ref={form} class="stack device-part" aria-labelledby="new-role" onSubmit={submitTo(reviewRole)}>
      <h4 id="new-role">New workflow role</h4>
      <Choosers />
      {persona?.canDelegate && (
        <Choice
          label="Allow this role to request tasks from another saved agent on this computer"
          checked={sameHostChildren}
          onChange={(ticked) => editRoleForm({ sameHostChildren: ticked })}
        />
      )}
      {commandFiles.map(({ check, file }, index) => (
        <Field key={check} label={check}>
          <TextInput
            required
            spellcheck={false}
            placeholder="checks/acceptance.test.mjs"
            value={file}
            onChange={(typed) =>
              editRoleForm({ commandFiles: roleForm.value.commandFiles.with(index, { check, file: typed }) })
            }
          />
        </Field>
      ))}
      <p class="device-help">
        Required checks use reviewed JavaScript test files (.test.mjs, .test.cjs or .test.js) inside this project.
        Tarrowind runs its included Node runtime with --test. Review the test and its imports before approving; commands
        use this computer’s normal file permissions.
      </p>
      <div class="cluster">
        <Button id={REVIEW_ROLE_BUTTON} type="submit">
          Review workflow access
        </Button>
      </div>
    </form>
  );
}

/**
 * The empty value stands for no choice in all three selects. Agent and controller are stored as
 * the plain id, but the persona is stored as an object, so its select works with `personaKey` and
 * `choosePersona` receives that key.
 */
function Choosers() {
  const { agentId, persona, peerDeviceId } = roleForm.value;
  return (
    <div class="cluster device-fields">
      <Field label="Agent">
        <Select required value={agentId} onChange={(id) => editRoleForm({ agentId: id })}>
          <option value="">Choose a ready agent</option>
          {readyAgents.value.map(({ id, name }) => (
            <option key={id} value={id}>
              {name}
            </option>
          ))}
        </Select>
      </Field>
      <Field label="Workflow role">
        <Select required value={persona ? personaKey(persona) : ''} onChange={choosePersona}>
          <option value="">Choose a workflow role</option>
          {personas.value.map((offered) => (
            <option key={personaKey(offered)} value={personaKey(offered)}>
              {`${offered.name} · revision ${offered.revision}`}
            </option>
          ))}
        </Select>
      </Field>
      <Field label="Trusted controller">
        <Select required value={peerDeviceId} onChange={(id) => editRoleForm({ peerDeviceId: id })}>
          <option value="">Choose a trusted controller</option>
          {trustedDevices.value.map(({ deviceId, label }) => (
            <option key={deviceId} value={deviceId}>
              {label}
            </option>
          ))}
        </Select>
      </Field>
    </div>
  );
}
