import { buildSettings } from '../build-settings.ts';
import { sentences } from './sentence.ts';

/** What the app cannot do because the computer lacks a program for it, or because a window fails. */
export const desktopFailures = sentences({
  noBrowser:
    'Tarrowind shows its windows with Chromium, Chrome, Edge or Brave, and found none of them. Install one, then open Tarrowind again.',
  browserFails:
    'The browser that shows Tarrowind’s windows did not start. Check that your Chromium, Chrome, Edge or Brave opens by itself and allows remote debugging, then open Tarrowind again.',
  windowNotOpened: 'The next screen could not open. Your progress is saved. Please try again.',

  noTray:
    'This desktop shows no tray icons, so Tarrowind has none. On GNOME, the AppIndicator extension adds them. To see this window again after you close it, open Tarrowind again.',
  trayFails:
    'Tarrowind’s icon could not start, so there is none beside the clock. To see this window again after you close it, open Tarrowind again.',

  noWebBrowser: 'No web browser opened. Choose a default browser in this computer’s settings, then try again.',
  noMailProgram: `No mail program opened. Write to ${buildSettings.supportAddress} from your own mail instead.`,
  noCursor: 'Cursor did not open. Open it yourself, then go to its plugins.',
  noProgramForFile: 'This computer has no program that opens this file or folder. Install one, then try again.',
  noOpener: 'Install xdg-utils to open links, files and folders, then try again.',
  noDisplay: 'Files and folders can’t be chosen while Tarrowind runs without a display. Open it on a desktop instead.',
  noPicker: 'Install zenity to choose files and folders, then try again.',
  notCopied: 'The text could not be copied. Click into the window and try again.',
});
