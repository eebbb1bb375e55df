/** The task says what happens, one step a line, as with the stand-in agents. The README lists the steps. */
import { splitShellCommand } from '@tarrowind/core/context/bundle/shell-words.ts';
import { delegation } from '../../agents/delegation.ts';
import { taskSteps } from '../../agents/task-steps.ts';
import { words } from '../plan.ts';
import type { Reply } from '../reply.ts';
import { codingAction, scripted } from './scripted.ts';

/**
 * The loop's last branch treats whatever is not `run` as `write`, so a verb added here needs a
 * branch of its own.
 */
const VERBS = ['say', 'question', 'wait', 'tool', 'delegate', 'write', 'run', 'end'];

const ENDINGS: Record<string, Reply> = {
  'signed-out': { fault: { status: 401 } },
  limit: { fault: { status: 429 } },
  refusal: { stop: 'refused' },
  crash: { fault: { midway: 'break' } },
  silence: { fault: { midway: 'silence' } },
};

export const followsTheTask = scripted(function* ({ task }) {
  // Text and pauses in milliseconds wait here until a reply takes them along.
  const unsaid: (string | number)[] = [];
  // A blank line parts the steps: 'A' and then 'B' become "A\n\nB". Pauses alone do not count as
  // something said.
  const say = (line: string) =>
    unsaid.push(...words(unsaid.some((piece) => typeof piece === 'string') ? `\n\n${line}` : line));
  // `splice` empties the list as it hands it over, so no text is sent twice.
  const saying = (reply: Reply): Reply => ({ text: unsaid.splice(0), ...reply });
  let isPrepared = false;

  for (const { verb, rest } of taskSteps(task, VERBS)) {
    if (verb === 'end') return saying(ENDINGS[rest.trim()] ?? { fault: { status: 500 } });
    if (verb === 'say' || verb === 'question') say(rest);
    else if (verb === 'wait') unsaid.push(Number(rest) * 1000);
    else if (verb === 'tool') {
      // For `look {"at": 1}` the name is `look` and the rest is passed on unparsed, so a task can
      // also send broken JSON.
      const [, name = '', json] = /^(\w+) *(.*)$/.exec(rest) ?? [];
      say(JSON.stringify(yield saying({ calls: [{ name, raw: json || '{}' }] })));
    } else if (verb === 'delegate') {
      const calls = delegation(rest);
      let call = calls.next({});
      // These replies carry only the call; what is unsaid stays for a later reply.
      while (!call.done) call = calls.next(yield { calls: [call.value] });
      say(call.value);
    } else {
      let problem: unknown;
      // One successful preparation serves all later steps. After a failed one the step is skipped,
      // its problem is told, and the next `write` or `run` prepares again.
      if (!isPrepared) ({ problem } = yield saying(codingAction({ action: 'prepare' })));
      isPrepared = !problem;
      if (isPrepared) ({ problem } = verb === 'run' ? yield saying(command(rest)) : yield* write(rest, saying));
      if (problem) say(`That did not work: ${problem}`);
    }
  }
  if (!unsaid.some((piece) => typeof piece === 'string')) say('Done.');
  return saying({});
});

function* write(step: string, saying: (reply: Reply) => Reply) {
  // The first equals sign divides: `a.txt = b = c` writes "b = c" to a.txt. Without one the whole
  // step is the path, and the content is a bare line break.
  const [, path = step, line = ''] = /^(.*?) *= *(.*)$/.exec(step) ?? [];
  const read: Record<string, unknown> = yield saying(codingAction({ action: 'read', path }));
  const edit = { action: 'edit', path, expectedHash: read.sha256 ?? null, content: `${line}\n` };
  const result: Record<string, unknown> = yield codingAction(edit);
  return result;
}

/** A model's commands are Node's. Any other line is handed to a shell by a line of Node. */
function command(line: string): Reply {
  const [program, ...args] = splitShellCommand(line)[0] ?? [];
  if (program === 'node') {
    // Arguments that look like script files are named as files too: `node --test sum.test.js`
    // names only sum.test.js.
    return codingAction({ action: 'command', args, files: args.filter((word) => /^[\w./-]+\.[cm]?[jt]s$/.test(word)) });
  }
  // `JSON.stringify` turns the line into a JavaScript literal, so its quotes and backslashes
  // survive, and the shell's status becomes that of the command.
  const code = `process.exitCode = child_process.spawnSync(${JSON.stringify(line)}, { shell: true, stdio: 'inherit' }).status`;
  return codingAction({ action: 'command', args: ['-e', code], files: [] });
}
