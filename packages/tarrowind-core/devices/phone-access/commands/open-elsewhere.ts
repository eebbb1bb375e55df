/** Whether the user has a conversation open in another program, as far as the list of processes tells. */
import { execFile } from 'node:child_process';
import { promisify } from 'node:util';
import { Uuid } from '@tarrowind/shared/contracts/fields.ts';

/** In the arguments of every Claude Code that the app starts. */
const OWN_INSTRUCTIONS = 'from Vextal. Work only in the selected workspace';

export async function claudeOpenElsewhere(sessionId: string, ownPids: number[]): Promise<boolean> {
  if (!Uuid.safeParse(sessionId).success) return false;
  const resumes = new RegExp(`(^|\\s)(--resume|-r|--session-id)(=|\\s+)${sessionId}(?![\\w-])`, 'i');
  const lines = await commandLines(ownPids);
  return lines.some((line) => !line.includes(OWN_INSTRUCTIONS) && /claude/i.test(line) && resumes.test(line));
}

export async function cursorOpenElsewhere(chatId: string, ownPids: number[]): Promise<boolean> {
  const resumes = new RegExp(`--resume(=|\\s+)${chatId.replace(/[\\^$.*+?()[\]{}|]/g, '\\$&')}(?![\\w-])`);
  const lines = await commandLines(ownPids);
  return lines.some((line) => /cursor-agent|\/\.local\/bin\/agent(\s|$)/.test(line) && resumes.test(line));
}

async function commandLines(except: number[]): Promise<string[]> {
  if (process.platform === 'win32') return [];
  // `ps` would cut its lines at that width.
  const { COLUMNS: _, ...env } = process.env;
  const options = { env, timeout: 5000, maxBuffer: 8 * 1024 * 1024 };
  const { stdout } = await promisify(execFile)('ps', ['-Ao', 'pid=,command='], options).catch(() => ({ stdout: '' }));
  return [...stdout.matchAll(/^ *(\d+) +(.+)$/gm)].flatMap(([, pid, line = '']) =>
    except.includes(Number(pid)) ? [] : line,
  );
}
