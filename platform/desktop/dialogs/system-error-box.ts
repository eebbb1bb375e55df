import { type Command, exitedWith, macScript, outputOf, windowScript } from '../system/system-programs.ts';

const MAC_ALERT = `app.activate(); app.displayAlert(values.title, { message: values.text, as: 'critical' });`;
const WINDOWS_ALERT = `[Windows.Forms.MessageBox]::Show($front, $env:BOX_TEXT, $env:BOX_TITLE, 'OK', 'Error')`;

/** Shows an error with the system's own means, for when no window of ours can be opened. */
export async function showSystemErrorBox(title: string, text: string): Promise<void> {
  const untilDismissed = new AbortController().signal;
  try {
    await outputOf(errorBox(title, text), untilDismissed);
  } catch (error) {
    // So ends a box that was closed rather than confirmed.
    if (!exitedWith(error, 1)) throw error;
  }
}

function errorBox(title: string, text: string): Command {
  if (process.platform === 'darwin') return macScript(MAC_ALERT, { title, text });
  if (process.platform === 'win32') return windowScript(WINDOWS_ALERT, { BOX_TITLE: title, BOX_TEXT: text });
  return { program: 'zenity', args: ['--error', '--no-markup', '--width=480', `--title=${title}`, `--text=${text}`] };
}
