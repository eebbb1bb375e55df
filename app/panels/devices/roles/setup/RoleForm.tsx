/*
 * Draws the form for a new role and sends it off for review. It holds no values itself: they live
 * in roleForm, every edit goes through editRoleForm or choosePersona, and submitting runs
 * reviewRole. The chosen role decides which further fields appear, a checkbox if it can delegate
 * and a file field for each of its checks.
 */
import { useLayoutEffect, useRef } from 'preact/hooks';
import { submitTo } from '../../../../windows/kit/submit-to.ts';
import { Button } from '../../../../windows/look/controls/Button.tsx';
import { Choice } from '../../../../windows/look/controls/Choice.tsx';
import { Chooser } from '../../../../windows/look/controls/Chooser.tsx';
import { Field, TextInput } from '../../../../windows/look/controls/Field.tsx';
import { trustedDevices } from '../../panel/panel-state.ts';
import { addingWorkflow } from '../roles-state.ts';
import {
  choosePersona,
  editRoleForm,
  formOpen,
  personaKey,
  readyAgents,
  reviewRole,
  roleForm,
  workflowPersonas,
} from './role-form.ts';

/** A cancelled review hands the focus back to this button. */
export const REVIEW_ROLE_BUTTON = 'review-role';

export function RoleForm() {
  const form = useRef<HTMLFormElement>(null);
  useLayoutEffect(() => {
    // Focus moves only when the user has asked to add a role. A form that is open for any other
    // reason must not pull the focus to itself.
    if (!addingWorkflow.value) return;
    // The browser's own scrolling is held back here, so that the next line can bring the whole
    // form into sight with as little movement as possible.
    form.current?.querySelector('select')?.focus({ preventScroll: true });
    form.current?.scrollIntoView({ block: 'nearest' });
  }, [addingWorkflow.value]);
  // This return has to stay below the hooks, which must run in the same order on each render, even
  // while the form is closed.
  if (!formOpen.value) return null;

  // A typed file name goes into a copy of the list, made by `with`. A review is compared with the
  // form object it was made from, so changing the list in place would leave an outdated review
  // standing.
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
 * The role's value carries its revision, such as 'developer:2', so two revisions of one role stay
 * apart. With no role chosen it is an empty string, and the placeholder shows.
 */
function Choosers() {
  const { agentId, persona, peerDeviceId } = roleForm.value;
  return (
    <div class="cluster device-fields">
      <Chooser
        label="Agent"
        placeholder="Choose a ready agent"
        required
        entries={readyAgents.value.map(({ id, name }) => ({ value: id, label: name }))}
        value={agentId}
        onChange={(id) => editRoleForm({ agentId: id })}
      />
      <Chooser
        label="Workflow role"
        placeholder="Choose a workflow role"
        required
        entries={workflowPersonas.value.map((offered) => ({
          value: personaKey(offered),
          label: `${offered.name} · revision ${offered.revision}`,
        }))}
        value={persona ? personaKey(persona) : ''}
        onChange={choosePersona}
      />
      <Chooser
        label="Trusted controller"
        placeholder="Choose a trusted controller"
        required
        entries={trustedDevices.value.map(({ deviceId, label }) => ({ value: deviceId, label }))}
        value={peerDeviceId}
        onChange={(id) => editRoleForm({ peerDeviceId: id })}
      />
    </div>
  );
}
