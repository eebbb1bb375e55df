/*
 * Draws the Help view: an error line, a card for writing to support, a card for setup, guide and
 * logs, and the card that leads to the uninstall. The support and setup buttons run actions from
 * the help state, which share one error place, so the line on top tells of a failure whichever of
 * them caused it.
 */
import { buildSettings } from '@tarrowind/shared/build-settings.ts';
import type { ComponentChildren } from 'preact';
import type { Action } from '../../windows/kit/action.ts';
import { Button } from '../../windows/look/controls/Button.tsx';
import { ErrorLine } from '../../windows/look/feedback/ErrorLine.tsx';
import { Heading } from '../../windows/look/layout/Heading.tsx';
import { HelpCard } from './HelpCard.tsx';
import { emailSupport, helpErrors, openGuide, openLogs, openSetup } from './help-state.ts';
import { RemovalCard } from './removal/RemovalCard.tsx';

/**
 * Used both on the button and as selectable text, so the address can still be copied when no mail
 * program opens.
 */
const { supportAddress } = buildSettings;

export function Help() {
  return (
    <>
      <Heading subtitle="Setup guidance and direct help when Tarrowind needs attention.">Help & support</Heading>
      <div class="stack">
        <ErrorLine place={helpErrors} />
        <HelpCard
          icon="mail"
          title="Contact Vextal support"
          buttons={<HelpButton action={emailSupport}>Email {supportAddress}</HelpButton>}
        >
          Write to us at <span class="selectable">{supportAddress}</span>. Tarrowind never attaches logs, project paths,
          or account details automatically.
        </HelpCard>
        <HelpCard
          icon="book"
          title="Setup and troubleshooting"
          buttons={
            <>
              <HelpButton action={openSetup}>Run setup again</HelpButton>
              <HelpButton action={openGuide}>Open setup guide</HelpButton>
              <HelpButton action={openLogs}>Open logs</HelpButton>
            </>
          }
        >
          Review the installation guide, revisit account setup, or open the local log folder when support asks you for a
          specific file.
        </HelpCard>
        <RemovalCard />
      </div>
    </>
  );
}

/**
 * Reads the busy signal of its own action, so a request under way holds up this button alone and
 * the others can still be pressed.
 */
function HelpButton({ action, children }: { action: Action; children: ComponentChildren }) {
  return (
    <Button busy={action.busy.value} onClick={action.run}>
      {children}
    </Button>
  );
}
