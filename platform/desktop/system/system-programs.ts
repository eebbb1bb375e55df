/** Runs the operating system's own programs: never through a shell, and never with values spliced into a script. */
import { execFile } from 'node:child_process';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { errorMessage } from '@tarrowind/shared/errors.ts';
import { UNEXPLAINED } from '@tarrowind/shared/failures/app.ts';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import { isRecord } from '@tarrowind/shared/json.ts';

const TIMEOUT_MS = 30_000;

export interface Command {
  program: string;
  args: string[];
  env?: Record<string, string>;
}

/**
 * Resolves to what the command printed; a failure has the exit code as its `code`.
 * A command that waits for the user takes a signal in place of the time limit.
 */
export async function outputOf({ program, args, env }: Command, signal?: AbortSignal): Promise<string> {
  const options = {
    env: { ...process.env, ...env },
    windowsHide: true,
    ...(signal ? { signal } : { timeout: TIMEOUT_MS }),
  };
  try {
    return (await promisify(execFile)(program, args, options)).stdout;
  } catch (cause) {
    // Its message repeats the whole command line, with folders and scripts that no window may judge by their words.
    throw Object.assign(new Failure(UNEXPLAINED, errorMessage(cause), { cause }), {
      code: isRecord(cause) ? cause.code : undefined,
    });
  }
}

/** Whether `outputOf` failed because the program ended with this exit code. */
export function exitedWith(error: unknown, code: number): boolean {
  return isRecord(error) && error.code === code;
}

/** By its full path, since Windows would look in the working directory first. */
export function windowsProgram(...names: string[]): string {
  return join(process.env.SystemRoot ?? 'C:\\Windows', ...names);
}

/** A PowerShell script that reads its values from the environment (`$env:NAME`). */
export function powerShell(script: string, env: Record<string, string> = {}): Command {
  const whole = `$ErrorActionPreference = 'Stop'; [Console]::OutputEncoding = [Text.UTF8Encoding]::new($false)\n${script}`;
  return {
    program: windowsProgram('System32', 'WindowsPowerShell', 'v1.0', 'powershell.exe'),
    args: [
      '-NoProfile',
      '-NonInteractive',
      '-STA',
      '-EncodedCommand',
      Buffer.from(whole, 'utf16le').toString('base64'),
    ],
    env,
  };
}

/**
 * A PowerShell script that opens a window, with `$front` as its owner. What hides the script's console hides its first
 * window too, unless that has an owner. This one also keeps it above all others.
 */
export function windowScript(script: string, env?: Record<string, string>): Command {
  const owner = `Add-Type -AssemblyName System.Windows.Forms
  $front = [Windows.Forms.Form]@{ TopMost = $true }`;
  return powerShell(`${owner}\n${script}`, env);
}

/** A macOS automation script in JavaScript that reads its values from the record `values`. */
export function macScript(script: string, values: object): Command {
  const whole = `function run([json]) {
    const values = JSON.parse(json);
    const app = Application.currentApplication();
    app.includeStandardAdditions = true;
    ${script}
  }`;
  return { program: '/usr/bin/osascript', args: ['-l', 'JavaScript', '-e', whole, JSON.stringify(values)] };
}
