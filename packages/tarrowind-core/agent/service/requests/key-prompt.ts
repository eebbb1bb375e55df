/** A provider's key is typed into a dialog of the operating system, so that no page ever holds it. */
import { execFile } from 'node:child_process';
import { promisify } from 'node:util';
import { isProviderKey } from '../connections/provider-key.ts';

const TITLE = 'Vextal model key';
const QUESTION = 'Enter the model API key. Vextal stores it in this device’s protected vault.';
const LIMITS = { timeout: 120_000, maxBuffer: 16_384, killSignal: 'SIGKILL', windowsHide: true } as const;

const APPLE_SCRIPT = `text returned of (display dialog "${QUESTION}" default answer "" with hidden answer with title "${TITLE}" buttons {"Cancel", "Save"} default button "Save")`;

const POWERSHELL_SCRIPT = [
  'Add-Type -AssemblyName System.Windows.Forms',
  `$form = New-Object Windows.Forms.Form -Property @{ Text = '${TITLE}'; Width = 440; Height = 180 }`,
  '$box = New-Object Windows.Forms.TextBox -Property @{ UseSystemPasswordChar = $true; Left = 20; Top = 20; Width = 380 }',
  "$save = New-Object Windows.Forms.Button -Property @{ Text = 'Save'; Left = 320; Top = 65; DialogResult = 'OK' }",
  '$form.Controls.AddRange(@($box, $save))',
  '$form.AcceptButton = $save',
  "if ($form.ShowDialog() -eq 'OK') { [Console]::Out.Write($box.Text) } else { exit 1 }",
].join('; ');

export type KeyDialog = [program: string, ...args: string[]];

function keyDialog(platform: NodeJS.Platform): KeyDialog {
  if (platform === 'darwin') return ['/usr/bin/osascript', '-e', APPLE_SCRIPT];
  if (platform === 'win32') return ['powershell.exe', '-NoProfile', '-NonInteractive', '-Command', POWERSHELL_SCRIPT];
  // Its password dialog cannot be told what to ask for, and asks for "your password".
  return ['zenity', '--entry', '--hide-text', `--title=${TITLE}`, `--text=${QUESTION}`, '--ok-label=Save'];
}

export async function promptModelKey([program, ...args] = keyDialog(process.platform)): Promise<string> {
  // The failure of a program carries its output, and so perhaps the key: it is dropped here.
  const key = await promisify(execFile)(program, args, LIMITS).then(
    ({ stdout }) => stdout.trim(),
    () => undefined,
  );
  if (isProviderKey(key)) return key;
  throw new Error('Secure key entry cancelled or unavailable. Use vextal agent key from an interactive terminal.');
}
