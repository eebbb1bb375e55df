import { execFile } from 'node:child_process';
import { promisify } from 'node:util';

/** Shows a notice through the system's own helper program, where there is one. Never fails. */
export async function showDesktopNotice(notice: { title: string; body: string }): Promise<void> {
  const title = `Vextal — ${notice.title}`;
  const { body } = notice;
  if (process.platform === 'darwin') {
    await run('osascript', [
      '-e',
      `display notification ${appleScriptText(body)} with title ${appleScriptText(title)}`,
    ]);
  } else if (process.platform === 'linux') {
    // A body that begins with a dash would be read as an option.
    await run('notify-send', body.startsWith('-') ? ['--', title, body] : [title, body]);
  }
}

function appleScriptText(text: string): string {
  return `"${text.replace(/["\\]/g, '\\$&')}"`;
}

async function run(program: string, args: string[]): Promise<void> {
  try {
    await promisify(execFile)(program, args);
  } catch {
    // The helper may be missing or have no desktop to speak to; the notice is in the log.
  }
}
