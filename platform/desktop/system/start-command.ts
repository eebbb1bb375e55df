import { type Command, windowsProgram } from './system-programs.ts';

/** What starts the app anew through its launcher. Windows runs no shell script; its own launcher lies beside that one. */
export function startCommand(launcher: string, platform = process.platform): Command {
  if (platform !== 'win32') return { program: launcher, args: [] };
  // Else a computer that opens scripts in an editor would do so here; and an error would wait for a click.
  const options = ['//E:JScript', '//B'];
  return { program: windowsProgram('System32', 'wscript.exe'), args: [...options, `${launcher}.jscript`] };
}
