/*
 * Draws the uninstall dialog from the signals of the removal state and keeps nothing itself but a
 * ref for scrolling. The user picks a mode, asks for a preview and can uninstall only while a plan
 * id is pending; each control calls a function of the state, and the changed signals redraw the
 * dialog. It is mounted once beside the rest of the page, and from then on the stage alone decides
 * whether it is there.
 */
import { render } from 'preact';
import { useEffect, useRef } from 'preact/hooks';
import type { IntegrationRemoval, UninstallPlanPreview } from '../../../windows/bridge/records/removal.ts';
import { Button } from '../../../windows/look/controls/Button.tsx';
import { Choice } from '../../../windows/look/controls/Choice.tsx';
import { Banner } from '../../../windows/look/feedback/Banner.tsx';
import { ErrorLine } from '../../../windows/look/feedback/ErrorLine.tsx';
import { Dialog } from '../../../windows/look/overlays/Dialog.tsx';
import {
  chooseMode,
  closeRemoval,
  mode,
  pendingPlanId,
  preview,
  previewRemoval,
  removalErrors,
  stage,
  uninstall,
} from './removal-state.ts';
import './removal.css';

/**
 * `as const` keeps each value a literal, which `chooseMode` needs for its type.
 */
const MODES = [
  {
    value: 'tarrowind-only',
    label: 'Remove Tarrowind only',
    text: 'Keeps Vextal installed in Claude Code, Codex, Cursor, and Antigravity. Automatic integration updates stop when Tarrowind is gone.',
  },
  {
    value: 'tarrowind-and-integrations',
    label: 'Remove Tarrowind and agents',
    text: 'Removes only verified Vextal-owned agent connections. Vextal-managed Markdown is moved to a recovery archive, never deleted. Every file inside a verified plugin tree is preserved in that private archive; unsafe, ambiguous, or unarchivable state blocks removal.',
  },
] as const;

/** It stands outside the view: a modal dialog in a view that the tray has hidden would lock the window. */
export function startRemovalDialog(): void {
  // Runs once per window, as each call appends a further element with its own dialog. Drawing null
  // while the stage is 'closed' unmounts the dialog, so each opening starts with a fresh element.
  const WhileOpen = () => (stage.value === 'closed' ? null : <RemovalDialog />);
  render(<WhileOpen />, document.body.appendChild(document.createElement('div')));
}

function RemovalDialog() {
  const isPreviewing = stage.value === 'previewing';
  // 'removed' still counts as removing: the dialog stays locked until the app ends and takes the
  // window with it.
  const isRemoving = stage.value === 'removing' || stage.value === 'removed';
  const busy = isPreviewing || isRemoving;
  // Holds the preview and the error line. The effect scrolls to the last element inside, and only
  // when the preview or the error text has changed, so a mere change of stage moves nothing. While
  // the box is empty there is nothing to scroll to.
  const outcome = useRef<HTMLDivElement>(null);
  // In a small window, what a button brought about lies below the fold.
  useEffect(
    () => outcome.current?.lastElementChild?.scrollIntoView({ block: 'nearest' }),
    [preview.value, removalErrors.text.value],
  );

  // While a removal runs the dialog gets no `onClose` and cannot be left. During a preview it can,
  // although Cancel is busy, because `closeRemoval` also gives up a plan that is still on its way.
  // The dangerous button is busy whenever no plan id is pending: before a preview, after a blocked
  // one, during the removal and after a failure.
  return (
    <Dialog
      title="Uninstall Tarrowind"
      description="Choose what to remove. Tarrowind previews every change before anything happens."
      onClose={isRemoving ? undefined : closeRemoval}
      working={busy ? (isRemoving ? 'Uninstalling' : 'Reviewing') : undefined}
      actions={
        <>
          <Button busy={busy} onClick={closeRemoval}>
            Cancel
          </Button>
          <Button busy={busy} onClick={previewRemoval}>
            {isPreviewing ? 'Reviewing…' : stage.value === 'failed' ? 'Preview again' : 'Preview'}
          </Button>
          <Button kind="dangerous" busy={!pendingPlanId.value} onClick={uninstall}>
            {isRemoving ? 'Uninstalling…' : 'Uninstall Tarrowind'}
          </Button>
        </>
      }
    >
      <div class="removal-modes" role="radiogroup" aria-label="What to remove">
        {MODES.map(({ value, label, text }) => (
          <Choice
            key={value}
            group="removal-mode"
            label={label}
            detail={text}
            checked={mode.value === value}
            busy={busy}
            onChange={() => chooseMode(value)}
          />
        ))}
      </div>
      <p class="caption">Your account, project links, settings, and saved files remain with either option.</p>
      <div class="removal-outcome stack" ref={outcome}>
        {preview.value && <Preview shown={preview.value} />}
        <ErrorLine place={removalErrors} />
      </div>
    </Dialog>
  );
}

/**
 * Only a ready plan lists the app, since a blocked one allows no removal. The agents are listed
 * either way, and `agentLine` words the blocked ones differently.
 */
function Preview({ shown: { status, integrations, preserves, warning } }: { shown: UninstallPlanPreview }) {
  return (
    <>
      <section class="removal-preview" aria-label="Preview">
        {status === 'ready' && (
          <Lines title="App" lines={['Tarrowind will close and this desktop app will be removed.']} />
        )}
        {integrations.length > 0 && <Lines title="Agents" lines={integrations.map(agentLine)} />}
        <Lines title="Kept on this device" lines={preserves} />
      </section>
      <Banner tone="warn" role="status">
        {warning}
      </Banner>
    </>
  );
}

/**
 * Each line serves as its own key, so the lines of one list must differ.
 */
function Lines({ title, lines }: { title: string; lines: readonly string[] }) {
  return (
    <>
      <h3>{title}</h3>
      <ul aria-label={title}>
        {lines.map((line) => (
          <li key={line}>{line}</li>
        ))}
      </ul>
    </>
  );
}

/**
 * Codex with version '1.0.0' and status 'remove' begins with "Codex 1.0.0: "; with a null version
 * it begins with "Codex: ". A blocked agent gets a general sentence here, while its particular
 * reason stands in the error line.
 */
function agentLine({ displayName, version, status }: IntegrationRemoval): string {
  const fate =
    status === 'blocked'
      ? 'Tarrowind couldn’t prepare removal. Try again, or contact support from Help.'
      : 'Vextal will be disconnected from this agent.';
  return `${displayName}${version ? ` ${version}` : ''}: ${fate}`;
}
