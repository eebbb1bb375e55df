/** A provider's key is typed into a dialog of the operating system, so that no page ever holds it. */
import { execFile } from 'node:child_process';
import { promisify } from 'node:util';
import { type Command, windowScript } from '@tarrowind/platform/desktop/system/system-programs.ts';
import { isKeyText } from '../../providers/provider-key.ts';

const TITLE = 'Vextal model key';
const QUESTION = 'Enter the model API key. Vextal stores it in this device’s protected vault.';
const LIMITS = { timeout: 120_000, maxBuffer: 16_384, killSignal: 'SIGKILL', windowsHide: true } as const;

const APPLE_SCRIPT = `text returned of (display dialog "${QUESTION}" default answer "" with hidden answer with title "${TITLE}" buttons {"Cancel", "Save"} default button "Save")`;

const WINDOWS_DIALOG = `
  $form = [Windows.Forms.Form]@{ Text = '${TITLE}'; Width = 440; Height = 180 }
  $box = [Windows.Forms.TextBox]@{ UseSystemPasswordChar = $true; Left = 20; Top = 20; Width = 380 }
  $save = [Windows.Forms.Button]@{ Text = 'Save'; Left = 320; Top = 65; DialogResult = 'OK' }
  $form.Controls.AddRange(@($box, $save))
  $form.AcceptButton = $save
  if ($form.ShowDialog($front) -eq 'OK') { [Console]::Out.Write($box.Text) } else { exit 1 }`;

function keyDialog(): Command {
  if (process.platform === 'darwin') return { program: '/usr/bin/osascript', args: ['-e', APPLE_SCRIPT] };
  if (process.platform === 'win32') return windowScript(WINDOWS_DIALOG);
  // Its password dialog cannot be told what to ask for, and asks for "your password".
  const texts = [`--title=${TITLE}`, `--text=${QUESTION}`, '--ok-label=Save'];
  return { program: 'zenity', args: ['--entry', '--hide-text', ...texts] };
}

export async function promptModelKey({ program, args }: Command = keyDialog()): Promise<string> {
  // The failure of a program carries its output, and so perhaps the key: it is dropped here.
  const key = await promisify(execFile)(program, args, LIMITS).then(
    ({ stdout }) => stdout.trim(),
    () => undefined,
  );
  if (isKeyText(key)) return key;
  throw new Error('Secure key entry cancelled or unavailable. Use vextal agent key from an interactive terminal.');
}
