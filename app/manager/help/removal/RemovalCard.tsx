/*
 * Offers the uninstall on the Help view; its button only opens the dialog, and nothing is
 * previewed or removed before the user asks for it there.
 */
import { Button } from '../../../windows/look/controls/Button.tsx';
import { HelpCard } from '../HelpCard.tsx';
import { openRemoval } from './removal-state.ts';

export function RemovalCard() {
  return (
    <HelpCard
      icon="trash"
      title="Uninstall Tarrowind"
      buttons={<Button onClick={openRemoval}>Uninstall Tarrowind</Button>}
    >
      Remove the desktop app by itself, or also remove verified Vextal agents. Your account, project links, settings,
      and saved files remain.
    </HelpCard>
  );
}
