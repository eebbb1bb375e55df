/*
 * Holds the texts for an uninstall that was refused or stopped, as a frozen table plus one
 * template for the system's name. Some entries also state what was left untouched:
 * `codexUnverified` says that all Codex files were preserved, and `startsAtLogin` that the app was
 * not removed. Such a key fits only a stop before those things change, so moving a check to a
 * later step means looking at its sentence again.
 */
import { sentences, template } from './sentence.ts';

/** Why the app is not removed, alone or with its plugins. */
export const removalFailures = sentences({
  developmentBuild: 'Development builds must be stopped from their terminal and removed manually.',
  onDiskImage: 'Move Tarrowind to Applications before uninstalling it; mounted DMG copies are never self-removed.',
  otherBundle: 'The running macOS application does not match the expected Tarrowind identity.',
  bundleUnsafe: 'Tarrowind application bundle is unsafe.',
  outsideBundle: 'The running executable is not inside the verified Tarrowind application bundle.',
  otherExecutable: 'The running Windows executable does not match the expected Tarrowind identity.',
  uninstallerUnsafe: 'Tarrowind Windows uninstaller is unsafe.',
  systemRootInvalid: 'Windows SystemRoot is invalid.',
  powerShellUnsafe: 'Windows PowerShell is unsafe.',
  appImageNotAbsolute: 'The running AppImage path is not absolute.',
  appImageUnsafe: 'Tarrowind AppImage is unsafe.',
  pkexecUnsafe: 'pkexec is unsafe.',
  aptGetUnsafe: 'apt-get is unsafe.',
  notByItself: 'Tarrowind can’t remove itself here. Remove it the way you remove other apps from this computer.',

  codexUnverified:
    'Tarrowind could not safely verify the existing Codex ownership, so full removal stopped before preparing any Codex operation. All Codex files were preserved.',
  codexUnmigrated:
    'Tarrowind must finish the approved Codex migration before full removal. Tarrowind preserved the native Codex plugin and legacy wiring; no Codex files were changed.',
  pluginUnproven: 'Tarrowind could not prove whether this Vextal integration is safely removable.',

  running: 'Tarrowind uninstall is already in progress.',
  previewExpired: 'Tarrowind uninstall preview is missing or expired; review it again.',
  appChanged: 'The installed Tarrowind application changed after the uninstall preview.',
  draftUnsaved: 'Tarrowind stayed installed. Save your draft, then try again.',
  updating: 'Wait for the active Tarrowind update operation to finish before uninstalling.',
  startsAtLogin: 'Tarrowind could not disable Start at login, so the app was not removed.',
  notTrashed: 'Tarrowind couldn’t be moved to the trash. Remove it with your file manager.',
});

/**
 * The name has to be one run of letters, digits or underscores. 'freebsd' fits, while a name with
 * a space or hyphen would still be written by `of` but no longer match `source`.
 */
export const removalUnsupported = template('Tarrowind self-uninstall is not supported on {platform}.', {
  platform: '\\w+',
});
