/*
 * Lets the user pick the program that runs a coding CLI's tasks. The choice goes from the dialog
 * through path resolution and a check to the save, and a canceled dialog or a failed check ends it
 * before anything is saved.
 */
import type { CodingCliId } from '@tarrowind/shared/app-records/integrations.ts';
import type { CliLocationChoice } from '../../../windows/bridge/areas/integrations.ts';
import type { Shell } from '../../shell.ts';

/** A wrong choice is an answer and no failure, so that the screen can show why beside its button. */
export async function chooseTaskCliLocation(shell: Shell, cli: CodingCliId): Promise<CliLocationChoice> {
  const owner = shell.slots.requireMainWindow();
  const { CLI_NAMES } = await import('@tarrowind/core/agent/cli/locator/cli-names.ts');
  const { program } = CLI_NAMES[cli];
  const chosen = await shell.desktop.dialogs.chooseFile(owner, {
    title: `Choose the ${program} program`,
    buttonLabel: 'Use this CLI',
    message:
      cli === 'codex'
        ? 'Choose the codex command-line program, or the ChatGPT or Codex application that contains it.'
        : `Choose the ${program} command-line program, not the desktop app.`,
    showHidden: true,
  });
  if (!chosen) return { canceled: true };

  // Loaded after the dialog, so a canceled choice doesn't load the code for checking and saving.
  const { checkCliLocation, cliChoicePath } = await import('@tarrowind/core/agent/cli/locator/check-location.ts');
  const { saveCliLocation } = await import('@tarrowind/core/agent/cli/locator/saved-locations.ts');
  // The check and the save both use this path and not the raw choice, since for codex the user may
  // pick an application that contains the program.
  const location = await cliChoicePath(cli, chosen);
  const problem = await checkCliLocation(cli, location);
  if (problem) {
    return {
      canceled: false,
      saved: false,
      message: `${problem} Choose the ${program} program itself. Nothing was changed.`,
    };
  }
  await saveCliLocation(cli, location);
  return { canceled: false, saved: true };
}
