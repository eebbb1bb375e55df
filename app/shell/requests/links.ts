/*
 * Opens a fixed set of addresses through the desktop's opener, and shows the log file, when a page
 * asks. Each address is read from the build settings inside its handler, so nothing the page sends
 * can change where a link leads.
 */
import { buildSettings } from '@tarrowind/shared/build-settings.ts';
import { links } from '../../windows/bridge/areas/settings.ts';
import type { Done } from '../../windows/bridge/define.ts';
import { DONE, type Route, routes } from '../gate/handler.ts';
import type { Shell } from '../shell.ts';

/** A page names the link it wants and never gives an address. */
export function answerLinks(shell: Shell): Route[] {
  return routes(links, {
    openAccount: { from: 'managerOrSignIn', run: () => openLink(shell, buildSettings.webAppUrl) },
    emailSupport: { from: 'managerOrSignIn', run: () => openLink(shell, buildSettings.supportMailUrl) },
    openWebsite: { from: 'manager', run: () => openLink(shell, buildSettings.siteUrl) },
    openHelp: { from: 'manager', run: () => openLink(shell, buildSettings.installGuideUrl) },
    openCursorPlugins: { from: 'manager', run: () => openLink(shell, buildSettings.cursorPluginsUrl) },
    openLogs: {
      from: 'manager',
      async run() {
        await shell.desktop.opener.showFile(shell.log.file);
        return DONE;
      },
    },
  });
}

/**
 * Opens whatever address it is given, so a caller whose address comes from elsewhere than the
 * build settings checks it first, as memory sync does with `checkWebAppLink`.
 */
export async function openLink({ desktop }: Shell, address: string): Promise<Done> {
  await desktop.opener.openAddress(address);
  return DONE;
}
