/*
 * Holds the wording for failed updates: one table of fixed sentences, and two templates for
 * wording that carries a value. Nothing is checked or decided here. A template is given, beside
 * its text, a pattern for each name in braces, under that same name, so the two have to be changed
 * together.
 */
import { sentences, template } from './sentence.ts';

/** Why the app, or the runtime that it carries, is not brought up to date. */
export const updateFailures = sentences({
  notChecked: 'Could not check for Tarrowind updates. You can keep using Tarrowind and try again.',
  unpublished: 'No signed Tarrowind release has been published yet. Tarrowind will check again automatically.',
  releaseUnverified:
    'Tarrowind did not download or install this release because its signed release manifest could not be verified.',
  releaseOutOfDate:
    'The published release of Tarrowind doesn’t fit this computer’s date and time. Correct them if they are wrong, or try again later.',
  feedUnverified:
    'Tarrowind did not download or install this release because its update metadata could not be verified.',
  downloadUnverified: 'Tarrowind couldn’t verify this download. Check for updates to try again.',
  notDownloaded: 'Tarrowind couldn’t download the update. Check for updates to try again.',
  notForThisComputer: 'The latest Tarrowind release doesn’t support this computer. You can keep using this version.',
  notReadyToDownload: 'A verified Tarrowind update is not ready to download.',
  notReadyToInstall: 'A verified Tarrowind update is not ready to install.',
  installing: 'Tarrowind update installation is already running.',
  restartCalledOff: 'Tarrowind didn’t restart. Save your draft, then try again.',
  cannotReplaceItself:
    'Tarrowind can’t update itself where it is now. Quit it, move it to a folder that you can change, then open it there.',

  packageUnsupported: 'This Tarrowind package does not support this computer.',
  runtimeNotReady: 'Tarrowind could not prepare its included runtime. Choose Repair and retry.',

  betaNotChecked: 'Could not check for Tarrowind Beta updates. You can keep using Tarrowind and try again.',
  betaUnpublished: 'No Tarrowind beta is published yet. Tarrowind will check again automatically.',
  betaUnverified: 'Tarrowind did not offer this Beta because its published release metadata was invalid.',
  betaDownloading: 'A Tarrowind Beta download is already running.',
  noBetaOffered: 'No published Tarrowind Beta is available. Check for updates and try again.',
  betaUnreachable: 'Could not download the Beta installer. Check your connection and try again.',
  betaReplyEmpty: 'The Beta download response did not contain a body.',
  betaNotOpened: 'The Beta installer is in your Downloads folder. Open it from there.',
});

/**
 * The pattern covers three digits from 200 to 599: 404 and 503 fit, 199 and 600 do not. The
 * backslashes are doubled because it is written as a string, not as a regular expression literal.
 */
export const betaServerRefused = template('The Beta download server returned HTTP {status}. Try again later.', {
  status: '[2-5]\\d\\d',
});

/**
 * The choices are spelled as Node gives them in process.platform and process.arch, so Windows is
 * win32 on 64-bit machines too. For win32 and arm64 the text reads "The published Beta has no
 * win32 arm64 installer." Another value, such as ia32, fits neither pattern until it is added
 * here.
 */
export const noBetaInstaller = template('The published Beta has no {platform} {arch} installer.', {
  platform: 'darwin|win32|linux',
  arch: 'arm64|x64',
});
