/*
 * Draws the footer of a task from its latest status, leaving out each part that has nothing to
 * tell. The wording of commands, memory and usage comes from the text helpers, while these
 * components decide what appears and what is folded away. Saved files also need the run itself,
 * not just its status.
 */
import type { CodingCommandView, MemoryActivity, RunStatus } from '@tarrowind/shared/agent/views/run-status.ts';
import { Disclosure } from '../../../../windows/look/layout/Disclosure.tsx';
import { summarizeTaskTiming } from '../../../task-answer/timing.ts';
import { summarizeTaskUsage } from '../../../task-answer/usage.ts';
import type { TaskRunEntry } from '../task-run.ts';
import { SavedFiles } from './SavedFiles.tsx';
import { CopyButton } from './TellingButton.tsx';
import { cliUsageText, commandOutput, commandsTitle, commandTitle, memoryText } from './texts.ts';
import './details.css';

/** What stands under the answer: where the task worked, what it saved and ran, and what it used. */
export function Details({ run, status }: { run: TaskRunEntry; status: RunStatus }) {
  const { codingWorkspace, codingCommands = [], memory, cliUsage } = status;
  // Usage reported by a CLI takes precedence. The summary of results and credit is worked out when
  // there is none.
  const usage = cliUsage ? cliUsageText(cliUsage) : summarizeTaskUsage(status.results, status.creditFunding);
  const timing = summarizeTaskTiming(status.timing);
  return (
    <footer class="run-details">
      {codingWorkspace && <CodingFolder {...codingWorkspace} />}
      <SavedFiles run={run} status={status} />
      {codingCommands.length > 0 && <Commands commands={codingCommands} />}
      {memory && (
        <p class="run-figures" role="status">
          {memoryText(memory, run.state.value)}
        </p>
      )}
      {usage && <p class="run-figures">{usage}</p>}
      {timing && <p class="run-figures">{timing}</p>}
      {memory && memory.saved.length > 0 && <SavedMemories saved={memory.saved} />}
    </footer>
  );
}

/**
 * The path is shown and copied from the same value, so what is pasted is what was read.
 */
function CodingFolder({ root, branch }: { root: string; branch: string }) {
  return (
    <Disclosure title="Separate coding folder">
      <p class="selectable">
        Separate coding folder: <code>{root}</code> · Branch: <code>{branch}</code>. When the task is done, review,
        commit and merge your file changes from this folder.
      </p>
      <CopyButton label="Copy folder path" done="Folder path copied" text={root} />
    </Disclosure>
  );
}

/**
 * Folded twice: the outer title sums up the commands, and each one opens its own output. Keys by
 * operation keep an opened command open when later ones join the list.
 */
function Commands({ commands }: { commands: CodingCommandView[] }) {
  return (
    <Disclosure title={commandsTitle(commands)}>
      {commands.map((command) => (
        <Disclosure key={command.operationId} title={commandTitle(command)}>
          <pre class="run-code">{commandOutput(command)}</pre>
        </Disclosure>
      ))}
    </Disclosure>
  );
}

/**
 * One document can be saved more than once in a task, so its id alone would not be a unique key.
 * Versions 1 and 2 of it give two rows.
 */
function SavedMemories({ saved }: Pick<MemoryActivity, 'saved'>) {
  return (
    <Disclosure title="Saved to Vextal">
      <ul class="selectable">
        {saved.map(({ documentId, title, path, version }) => (
          <li key={`${documentId} ${version}`}>{`${title} · ${path} · v${version}`}</li>
        ))}
      </ul>
    </Disclosure>
  );
}
