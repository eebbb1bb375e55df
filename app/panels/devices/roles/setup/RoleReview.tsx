/*
 * Shows what a prepared role would be allowed and lets the user approve or cancel it. It reads
 * workflowReview, which becomes null as soon as the form changes, so the review leaves the page
 * without being closed. Approving hands the very review on display to the caller, and cancelling
 * drops it but leaves the form filled in.
 */
import type { RoleReviewView } from '@tarrowind/core/devices/requests/roles.ts';
import { Button } from '../../../../windows/look/controls/Button.tsx';
import { Disclosure } from '../../../../windows/look/layout/Disclosure.tsx';
import { localTime } from '../../panel/local-time.ts';
import { PanelPart } from '../../panel/PanelPart.tsx';
import { devices } from '../../panel/panel-state.ts';
import { REVIEW_ROLE_BUTTON } from './RoleForm.tsx';
import { explanationOf, reviewRows } from './review-rows.ts';
import { dropRoleReview, workflowReview } from './role-form.ts';

export function RoleReview({ onApprove }: { onApprove(review: RoleReviewView): unknown }) {
  const review = workflowReview.value;
  if (!review) return null;
  // The focus moves first, while the cancel button still exists. If the review were dropped first,
  // the focused button would vanish and a keyboard user would lose their place.
  const cancel = () => {
    document.getElementById(REVIEW_ROLE_BUTTON)?.focus();
    dropRoleReview();
  };

  // Each prepared review is a new object, so the focus key changes even when the same agent is
  // reviewed twice.
  return (
    <PanelPart class="device-review" title={`Review ${review.agentName}`} focusKey={review}>
      <dl class="review-rows selectable">
        {reviewRows(review, devices.value).map(([name, value]) => (
          <div key={name}>
            <dt>{name}</dt>
            <dd>{value}</dd>
          </div>
        ))}
      </dl>
      <p class="device-help">{explanationOf(review)}</p>
      <Checks review={review} />
      <p>{`Review expires ${localTime(review.expiresAt)}.`}</p>
      <p class="device-help">
        The selected connection receives tasks and project context. CLI subscriptions do not guarantee spending or token
        caps. Local/API tasks use the reviewed saved limits and rates. Provider sign-in, Keychain prompts and
        operating-system setup must be completed on this computer. The reviewed test files and runtime are pinned by
        their hashes. A changed test blocks dispatch until access is reviewed again.
      </p>
      <div class="cluster">
        <Button kind="primary" onClick={() => onApprove(review)}>
          Approve workflow access
        </Button>
        <Button onClick={cancel}>Cancel review</Button>
      </div>
    </PanelPart>
  );
}

/**
 * The title counts the checks, not the commands, which may be absent and then count as an empty
 * list. One check gives "1 required command checks", and none gives "No required command checks".
 */
function Checks({ review: { checks, commands = [] } }: { review: RoleReviewView }) {
  const any = checks.length > 0;
  return (
    <Disclosure title={`${any ? checks.length : 'No'} required command checks`}>
      <div class="stack">
        <p class="device-help">
          {any
            ? 'Review each test and its imports. Missing command evidence blocks completion.'
            : 'Agent output still requires human review.'}
        </p>
        {commands.map(({ check, file, sha256, executable, executableSha256 }) => (
          <div key={check} class="selectable">
            <p>{`${check}: ${file}`}</p>
            <code class="muted">{`File SHA-256: ${sha256} · Runtime: ${executable} · Runtime SHA-256: ${executableSha256}`}</code>
          </div>
        ))}
      </div>
    </Disclosure>
  );
}
