/*
 * Draws the account screen from the signals of `account-state.ts` and keeps no state of its own.
 * `shownAccount` brings texts, tone and flags ready-made, so the markup only decides where they go
 * and which parts appear. Clicks call the functions there, whose new signal values draw the screen
 * again, while failures appear in the line for `accountErrors`.
 */
import { Mark } from '../../windows/look/art/Mark.tsx';
import { Button } from '../../windows/look/controls/Button.tsx';
import { Banner } from '../../windows/look/feedback/Banner.tsx';
import { ErrorLine } from '../../windows/look/feedback/ErrorLine.tsx';
import { Card } from '../../windows/look/layout/Card.tsx';
import { Heading } from '../../windows/look/layout/Heading.tsx';
import {
  accountErrors,
  askToSignOut,
  isChecking,
  loadAccount,
  openAccount,
  openSetup,
  shownAccount,
  signOut,
} from './account-state.ts';
import './account.css';

/**
 * Sign out is offered only with `ready`, and its click opens a question first, so the button turns
 * busy with the sign-out itself and not with the question. `aria-busy` covers the banner alone, as
 * the name above it stays readable during a check.
 */
export function Account() {
  const { name, secondLine, workspace, ready, tone, alarming, title, sentence } = shownAccount.value;
  return (
    <>
      <Heading subtitle="One Vextal sign-in is shared securely with every supported agent on this computer.">
        Account
      </Heading>
      <Card class="account">
        <div class="account-identity">
          <Mark size={52} />
          <div class="selectable">
            <h2>{name}</h2>
            <p class="muted">{secondLine}</p>
            {workspace && <p class="caption">{workspace}</p>}
          </div>
          {ready && (
            <Button busy={signOut.busy.value} onClick={askToSignOut}>
              Sign out
            </Button>
          )}
        </div>
        <div aria-busy={isChecking.value}>
          <Banner tone={tone} title={title} role={alarming ? 'alert' : 'status'}>
            {sentence}
          </Banner>
        </div>
        <AccountButtons />
        <ErrorLine place={accountErrors} plain />
      </Card>
    </>
  );
}

/**
 * The three buttons are there in each state; only the first changes its label and weight. Each is
 * busy with its own work, so a slow check doesn't make setup look busy.
 */
function AccountButtons() {
  const { setupLabel, setupIsDue } = shownAccount.value;
  return (
    <div class="cluster">
      <Button kind={setupIsDue ? 'primary' : 'secondary'} busy={openSetup.busy.value} onClick={openSetup.run}>
        {setupLabel}
      </Button>
      <Button busy={openAccount.busy.value} onClick={openAccount.run}>
        Open Vextal account
      </Button>
      <Button busy={isChecking.value} onClick={loadAccount}>
        Retry status
      </Button>
    </div>
  );
}
