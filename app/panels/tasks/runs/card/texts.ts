/** The lines of a task's card, from the host's records. */
import type {
  CliUsageView,
  CodingCommandView,
  GuardNotice,
  MemoryActivity,
  RecoveryView,
} from '@tarrowind/shared/agent/views/run-status.ts';
import { rowOf } from '../../../../windows/copy/row-of.ts';
import { nativeGuardNotice } from '../../../../windows/copy/tasks.ts';
import { isLive, type TaskState } from '../../workspace/run-states.ts';
import { dotted } from '../../workspace/runtime-labels.ts';

/**
 * A text must keep within both limits to stand unfolded: 600 characters in 8 lines do, 601
 * characters or 9 lines do not.
 */
const LONG_INSTRUCTIONS = { characters: 600, lines: 8 };
const PREVIEW_LENGTH = 180;

const USAGE_SCOPES = { 'main-agent-turn': 'Main agent only; child usage unknown', task: 'Task usage' };
/**
 * 'confirmed' is not listed: cliUsageText gives what it does not find here the wording "Reported
 * to Vextal".
 */
const REPORTS = { unconfirmed: 'Vextal report unconfirmed', 'local-only': 'Saved locally' };

/**
 * Looked up by the reason of a recovery. A reason without a row gets the general sentence at the
 * end of recoveryText, so a new one still reads sensibly.
 */
const REVIEW_REASONS = {
  cli_not_started: 'The coding agent was not started. Fix the issue above, then start a new task.',
  context_expired:
    'This task’s saved context is too old to resume. Check the current project context and start a fresh task.',
  unknown_usage:
    'This task needs review because previous model usage could not be confirmed. It will not be run again automatically.',
  unsaved_notes: 'This task cannot be resumed, because its notes for Vextal are not confirmed as saved.',
  notes_not_allowed:
    'This task was started with “Remember useful results in Vextal”. Switch that on again for this agent to resume it, or start a new task.',
  connection_changed:
    'This task’s model connection was changed or removed after it had started, so it cannot be resumed. Start a new task.',
};

/** Null for instructions that are short enough to stand as they are. */
export function instructionsPreview(text: string): string | null {
  if (text.length <= LONG_INSTRUCTIONS.characters && text.split('\n').length <= LONG_INSTRUCTIONS.lines) return null;
  const line = text.replace(/\s+/g, ' ').trim();
  // The cut counts UTF-16 units and can split an emoji. With the u flag the pattern matches only a
  // lone half, so a whole emoji at the end is kept.
  return line.length > PREVIEW_LENGTH ? `${line.slice(0, PREVIEW_LENGTH).replace(/\p{Surrogate}$/u, '')}…` : line;
}

/**
 * What an approval is asked for, the command first: the agents have it among ids and hashes, and a model's also under a
 * warning that is the same each time. Nothing is left out.
 */
export function actionParts(text: string): { caution: string; action: string } {
  // The caution is text without a brace, up to a blank line directly before the first one. "Mind
  // this." and its two line breaks make start 12; without such a preamble it is 0 and the caution
  // is empty.
  const start = /^[^{]+\n\n(?=\{)/.exec(text)?.[0].length ?? 0;
  const [caution, action] = [text.slice(0, start).trim(), text.slice(start)];
  // Relies on JSON indented by two spaces. Members split only where a comma is followed by a line
  // break, exactly two spaces and a quote: nested members are indented further, and line breaks
  // within strings are escaped. Other text, an array among it, yields no members and is returned
  // as it came.
  const members = /^\{\n {2}(.*)\n\}$/s.exec(action)?.[1]?.split(/,\n {2}(?=")/) ?? [];
  const command = members.find((member) => /^"(command|args)":/.test(member));
  if (!command) return { caution, action };
  const others = members.filter((member) => member !== command);
  // Joined with the same separators it was split at, so the result is valid JSON in the same
  // layout.
  return { caution, action: `{\n  ${[command, ...others].join(',\n  ')}\n}` };
}

export function recoveryText({ state, reason }: RecoveryView, { goesOn }: { goesOn: boolean }): string {
  if (state === 'available') {
    return 'Resume checks saved progress and continues this same task. It does not create a duplicate task.';
  }
  // Comes before the table, whose row for the same reason says to start a new task. That advice
  // fits only the last turn of a conversation that cannot go on.
  if (reason === 'cli_not_started' && goesOn) {
    return 'The coding agent was not started. Fix the issue above, then continue the conversation.';
  }
  return (
    rowOf(REVIEW_REASONS, reason) ??
    'A previous operation could not be confirmed. This task needs review before any work can be repeated.'
  );
}

export function guardNoticeText(notice: GuardNotice): string {
  const at = new Date(notice.at);
  // A date that cannot be read gives false, so the notice stands without a time instead of showing
  // "Invalid Date".
  const time = !Number.isNaN(at.getTime()) && at.toLocaleTimeString([], { hour: 'numeric', minute: '2-digit' });
  return dotted(nativeGuardNotice(notice), time);
}

export function commandsTitle(commands: readonly CodingCommandView[]): string {
  // A missing exit code is not 0 either, so a command whose end is unknown counts as needing
  // review.
  const failed = commands.filter(({ exitCode }) => exitCode !== 0).length;
  return dotted('Command results', `${commands.length}`, failed > 0 && `${failed} needs review`);
}

export function commandTitle({ exitCode, durationMs, truncated }: CodingCommandView): string {
  const duration = `${(durationMs / 1_000).toFixed(1)}s`;
  return dotted('Node', `Exit ${exitCode ?? 'unknown'}`, duration, truncated && 'Output shortened');
}

export function commandOutput({ args, stdout, stderr }: CodingCommandView): string {
  // The errors heading appears only if there is error output; an empty string adds nothing.
  return `Arguments: ${JSON.stringify(args)}\n${stdout}${stderr && `\nErrors:\n${stderr}`}`;
}

export function cliUsageText(usage: CliUsageView): string {
  // The token counts are tested for null, not for truth: a count of 0 is known and is shown as 0.
  const { reportedModels, inputTokens, outputTokens, durationMs, scope, reporting } = usage;
  return dotted(
    reportedModels.join(', ') || 'Model not reported',
    inputTokens === null || outputTokens === null
      ? 'Token usage unknown'
      : `${inputTokens.toLocaleString()} input · ${outputTokens.toLocaleString()} output tokens`,
    `${Math.round(durationMs / 1_000)}s`,
    rowOf(USAGE_SCOPES, scope) ?? 'Usage scope unknown',
    'CLI charge unknown',
    rowOf(REPORTS, reporting) ?? 'Reported to Vextal',
  );
}

export function memoryText(memory: MemoryActivity, state: TaskState): string {
  const { searches, reads, saved } = memory;
  const counts = `${searches} searches · ${reads} documents read · ${saved.length} memories saved`;
  return `Vextal: ${counts}${unsavedMemoryText(memory, state)}`;
}

function unsavedMemoryText({ queued, held = 0, state: saving }: MemoryActivity, state: TaskState): string {
  const fate = saving === 'not-saved' ? 'not saved' : 'queued until completion';
  const unsaved = (count: number) => (count > 0 ? ` · ${count} ${fate}` : '');
  // While the task is live, held memories are not told apart, and the whole queue is one count.
  if (held === 0 || isLive(state)) return unsaved(queued);
  const place =
    state === 'completed'
      ? 'pending review in the project inbox'
      : 'pending in the project inbox (task did not complete)';
  // Held ones are part of the queue and must be subtracted: 3 queued with 2 held leave 1. If
  // nothing is left, the second part is empty.
  return ` · ${held} ${place}${unsaved(queued - held)}`;
}
