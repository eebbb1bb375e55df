/*
 * Asks for a path by running a program of the system: a script on macOS and on Windows, zenity
 * elsewhere. `choose` ties that program to the owner window through an abort signal, and
 * `showPicker` selects the command for the platform. The path comes back as a line of output,
 * where an empty one means cancelled; other failures are thrown.
 */
import { homedir } from 'node:os';
import { errorCode } from '@tarrowind/shared/errors.ts';
import { desktopFailures } from '@tarrowind/shared/failures/desktop.ts';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import type { DesktopWindow, FileChoice, FilePicker } from '../desktop-platform.ts';
import { type Command, exitedWith, macScript, outputOf, windowScript } from '../system/system-programs.ts';

type Kind = 'file' | 'folder';

/**
 * A cancel arrives as an error and is turned into the empty answer. Other errors are thrown again,
 * or a broken picker would look like a cancel.
 */
const MAC_PICKER = `
  app.activate();
  try {
    return String(values.kind === 'folder' ? app.chooseFolder(values.options) : app.chooseFile(values.options));
  } catch (error) {
    const cancelled = -128;
    if (error.errorNumber === cancelled) return '';
    throw error;
  }`;

/**
 * Title and filter are read from the environment, so quotes or `$` in them are never parsed as
 * script. A cancelled dialog prints nothing.
 */
const WINDOWS_PICKER = `
  if ($env:PICKER_KIND -eq 'folder') {
    $dialog = [Windows.Forms.FolderBrowserDialog]@{ Description = $env:PICKER_TITLE }
    if ($dialog.ShowDialog($front) -eq 'OK') { $dialog.SelectedPath }
  } else {
    $dialog = [Windows.Forms.OpenFileDialog]@{ Title = $env:PICKER_TITLE; Filter = "$env:PICKER_FILTER" }
    if ($dialog.ShowDialog($front) -eq 'OK') { $dialog.FileName }
  }`;

/** The system's own file and folder pickers. One whose owner closes is closed too, and counts as cancelled. */
export const filePicker: FilePicker = {
  chooseFile: (owner, options) => choose(owner, 'file', options),
  chooseFolder: (owner, options) => choose(owner, 'folder', options),
};

async function choose(owner: DesktopWindow, kind: Kind, options: FileChoice): Promise<string | undefined> {
  // A window that is already gone would not emit `closed` again, so nothing would end the picker.
  if (owner.isDestroyed()) return undefined;
  const ownerClosed = new AbortController();
  const onClosed = () => ownerClosed.abort();
  owner.on('closed', onClosed);
  try {
    // Only the line's end is cut: a name may end in a blank.
    return (await showPicker(kind, options, ownerClosed.signal)).replace(/\r?\n$/, '') || undefined;
  } catch (error) {
    // The program failed because it was aborted, which counts as a cancel.
    if (ownerClosed.signal.aborted) return undefined;
    throw error;
  } finally {
    // The owner outlives the picker, and would otherwise gather one listener per choice.
    owner.off('closed', onClosed);
  }
}

/** Resolves to the chosen path as a line, or to an empty one. */
async function showPicker(kind: Kind, options: FileChoice, signal: AbortSignal): Promise<string> {
  if (process.platform === 'darwin') return outputOf(macPicker(kind, options), signal);
  if (process.platform === 'win32') return outputOf(windowsPicker(kind, options), signal);
  // Without a display zenity ends just as it does when the user cancels.
  if (!process.env.DISPLAY && !process.env.WAYLAND_DISPLAY) throw new Failure(desktopFailures.noDisplay);
  try {
    return await outputOf(zenityPicker(kind, options), signal);
  } catch (error) {
    // zenity reports a cancel by exit code 1, whereas the two scripts end normally with empty
    // output.
    if (exitedWith(error, 1)) return '';
    if (errorCode(error) === 'ENOENT') throw new Failure(desktopFailures.noPicker);
    throw error;
  }
}

function zenityPicker(kind: Kind, { title, filters = [] }: FileChoice): Command {
  const args = [
    '--file-selection',
    `--title=${title}`,
    // Else it starts in the list of recent files, where "OK" answers this process's own folder.
    `--filename=${homedir()}/`,
    ...(kind === 'folder' ? ['--directory'] : []),
    ...filters.map(({ name, extensions }) => `--file-filter=${name} | ${extensions.map(pattern).join(' ')}`),
  ];
  return { program: 'zenity', args };
}

/**
 * The named filters are merged into one list of types. A single "*" among them lifts the
 * restriction: "md" and "*" together leave `ofType` out.
 */
function macPicker(kind: Kind, { title, message, filters = [], showHidden = false }: FileChoice): Command {
  const types = filters.flatMap(({ extensions }) => extensions);
  const restricted = types.length > 0 && !types.includes('*');
  const options = { withPrompt: message ?? title, invisibles: showHidden, ...(restricted && { ofType: types }) };
  return macScript(MAC_PICKER, { kind, options });
}

/**
 * Names and patterns alternate between bars: "Export" with "mdc" and "md" gives
 * `Export|*.mdc;*.md`.
 */
function windowsPicker(kind: Kind, { title, filters = [] }: FileChoice): Command {
  const filter = filters.map(({ name, extensions }) => `${name}|${extensions.map(pattern).join(';')}`).join('|');
  return windowScript(WINDOWS_PICKER, { PICKER_KIND: kind, PICKER_TITLE: title, PICKER_FILTER: filter });
}

/**
 * "*" stays bare, so that names without a dot match too.
 */
function pattern(extension: string): string {
  return extension === '*' ? '*' : `*.${extension}`;
}
