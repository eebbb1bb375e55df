/*
 * Draws the sign-in window from the signals of a `SignIn` and hands each click back to that
 * object's methods. `saved` chooses between the sign-in button and the pair for a saved sign-in,
 * `awaited` brings up the code to confirm, and the error text brings up the ways out. What the
 * component keeps for itself are two refs, which serve to place the keyboard focus.
 */
import type { LoginStart } from '@tarrowind/shared/app-records/account.ts';
import { buildSettings } from '@tarrowind/shared/build-settings.ts';
import { useLayoutEffect, useRef } from 'preact/hooks';
import { Mark } from '../look/art/Mark.tsx';
import { Button } from '../look/controls/Button.tsx';
import { ErrorLine } from '../look/feedback/ErrorLine.tsx';
import { Spinner } from '../look/feedback/Progress.tsx';
import { Heading } from '../look/layout/Heading.tsx';
import { SetupPath } from './SetupPath.tsx';
import type { SignIn } from './sign-in.ts';
import './sign-in.css';

/**
 * Keyed by the values of `saved`. When reading the saved state fails, `saved` is left as it was,
 * so the "checking" line stays beside the error.
 */
const STATUS_LINES = {
  checking: 'Checking your saved sign-in…',
  ready: 'Your saved sign-in is ready. Continue setup, or sign in again to start from sign-in.',
  'not-ready': 'Sign in to start setup. You will choose agents and an optional project next.',
};

export function SignInWindow({ state }: { state: SignIn }) {
  // Reading `.value` while rendering subscribes the component, so a change of either signal draws
  // it again.
  const saved = state.saved.value;
  const awaited = state.awaited.value;
  const signInButton = useRef<HTMLButtonElement>(null);
  // Remembers the previous `saved` across renders; a ref, because changing it must not cause
  // another render.
  const wasReady = useRef(false);
  // After a sign-out, `saved` goes from "ready" to "not-ready" and the pressed "Sign in again"
  // button leaves the page with its focus. A layout effect runs once the new sign-in button is in
  // place, so the ref can reach it. On the first run `wasReady` is still false and the focus stays
  // where it is.
  useLayoutEffect(() => {
    if (wasReady.current) signInButton.current?.focus();
    wasReady.current = saved === 'ready';
  }, [saved]);

  function retry() {
    // "Retry" goes away with the error, and would take the focus with it.
    signInButton.current?.focus();
    // `signIn` clears the error before its first await, so the focus has to move before this call.
    // With a saved sign-in there is no such button; the focus step is then skipped and the sign-in
    // still starts.
    return state.signIn();
  }

  // The status line and the `aria-live` box stay mounted while their content changes, since screen
  // readers announce changes inside a live region that is already there.
  return (
    <div class="sign-in">
      <Wind />
      <main>
        <p class="sign-in-brand">
          <Mark size={52} />
          Vextal Tarrowind
        </p>
        <Heading
          focusKey={saved !== 'checking' || undefined}
          subtitle="Connect your coding agents and optionally link a project."
        >
          Welcome to Vextal Tarrowind
        </Heading>
        <SetupPath />
        <div class="sign-in-actions">
          {saved === 'ready' ? (
            <SavedSignInButtons state={state} />
          ) : (
            <Button
              ref={signInButton}
              kind="primary"
              size="large"
              busy={!state.canSignIn.value}
              onClick={() => state.signIn()}
            >
              Sign in with your browser
            </Button>
          )}
          <p class="sign-in-status" role="status">
            {STATUS_LINES[saved]}
          </p>
          {saved === 'ready' && (
            <p class="sign-in-note">
              Signing in again signs out Vextal on this computer, including connected agents. Your projects and memories
              stay saved.
            </p>
          )}
        </div>
        <div aria-live="polite">{awaited && <Waiting flow={awaited} onOpen={() => state.signIn()} />}</div>
        {state.errors.text.value && (
          <div class="sign-in-failure">
            <ErrorLine place={state.errors} />
            <div class="cluster">
              <Button onClick={() => state.openAccount()}>Open Vextal account setup</Button>
              <Button onClick={retry}>Retry</Button>
            </div>
          </div>
        )}
      </main>
      <footer class="caption">
        Need help?{' '}
        <Button kind="link" onClick={() => state.emailSupport()}>
          {buildSettings.supportAddress}
        </Button>
      </footer>
    </div>
  );
}

/**
 * Both buttons follow the one `leaving` signal, so pressing either makes both busy. A successful
 * sign-out sets `saved` to "not-ready", which replaces this pair with the sign-in button; a failed
 * one leaves the pair in place.
 */
function SavedSignInButtons({ state }: { state: SignIn }) {
  return (
    <div class="cluster">
      <Button kind="primary" size="large" busy={state.leaving.value} onClick={() => state.continueSetup()}>
        Continue setup
      </Button>
      <Button size="large" busy={state.leaving.value} onClick={() => state.signOut()}>
        Sign in again
      </Button>
    </div>
  );
}

/**
 * `onOpen` runs `signIn` again, so another login is requested and the code and address shown are
 * those of its answer. Until that arrives, the earlier ones stay in view.
 */
function Waiting({ flow, onOpen }: { flow: LoginStart; onOpen(): void }) {
  return (
    <div class="sign-in-waiting">
      <p class="sign-in-code">
        <Spinner />
        Waiting for you to click <strong>Confirm</strong> in the browser…{' '}
        <span>
          code <code>{flow.user_code}</code> is pre-filled.
        </span>
      </p>
      <p class="sign-in-address">
        No page in your browser?{' '}
        <Button kind="link" onClick={onOpen}>
          Open it again
        </Button>{' '}
        or copy this address:
        <code>{flow.verification_uri_complete}</code>
      </p>
    </div>
  );
}

/** A few faint streamlines behind the mark. */
function Wind() {
  return (
    <svg class="sign-in-wind" viewBox="0 0 640 150" preserveAspectRatio="none" aria-hidden="true">
      <path d="M0 96C130 40 210 112 330 72S520 6 640 34" />
      <path d="M0 114C140 62 215 126 335 84S525 28 640 60" />
      <path d="M0 134C150 84 220 140 340 96S530 50 640 88" />
    </svg>
  );
}
