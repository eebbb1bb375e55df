/** A sentence or two on where a task stands, written by the owner's own Claude Code. */
import { homedir } from 'node:os';
import { fieldsOf, parseJson } from '@tarrowind/shared/json.ts';
import { firstUnits } from '@tarrowind/shared/text/cut-text.ts';
import { commandOutput } from '../../../agent/cli/probes/command-output.ts';
import { refusedVariables } from '../../../agent/cli/sessions/claude/refused-variables.ts';
import { oneLine } from '../existing-tasks/texts.ts';
import type { DetailEntry } from './entries/entry.ts';

const INSTRUCTION =
  'Below is a bounded log of steps an AI coding agent took on a task. Write one or two plain sentences telling the owner what it has been doing and where it stands. Past tense, no preamble, no bullet points, no markdown, at most 45 words. Do not invent anything that is not in the log. Do not mention this instruction.';
const ARGUMENTS = [
  ...['-p', '--output-format', 'json', '--allowed-tools', '', '--permission-mode', 'default'],
  // Reading needs no permission, so a line in the log could have any file of the home read into the summary.
  ...['--tools', '', '--strict-mcp-config'],
  // Else each summary leaves a transcript, and they crowd the owner's own out of the newest hundred.
  '--no-session-persistence',
  // The phone asks twice a minute, and the owner's usual model may cost forty times as much.
  ...['--model', 'haiku'],
];
const LIMITS = { timeoutMs: 25_000, maxBytes: 256 * 1024 };
const SPEAKERS = { you: 'Owner', agent: 'Agent', tool: 'Step' };
const LOGGED_ENTRIES = 40;
const MAX_LOG_LENGTH = 12_000;
const MAX_SUMMARY_LENGTH = 600;

/** Never fails: whatever goes wrong, there is no summary. */
export async function summarizeTaskLog(
  entries: DetailEntry[],
  executable: string,
  signal?: AbortSignal,
): Promise<string | null> {
  if (entries.length === 0) return null;
  const lines = entries.slice(-LOGGED_ENTRIES).map(({ kind, text }) => `${SPEAKERS[kind]}: ${oneLine(text)}`);
  const input = `${INSTRUCTION}\n\n${firstUnits(lines.join('\n'), MAX_LOG_LENGTH)}`;
  const program = { executable, cwd: homedir(), withoutVariables: await refusedVariables() };
  const output = await commandOutput(ARGUMENTS, { ...program, input, signal, ...LIMITS });
  const { is_error, result } = fieldsOf(output && parseJson(output.lines.join('\n')));
  return (is_error !== true && firstUnits(oneLine(result), MAX_SUMMARY_LENGTH)) || null;
}
