/** Why an agent's task ended, or was not begun. */
import { codingAgentNames, codingCliPrograms } from '../coding-agents.ts';
import { agentCodeMessages } from './host-code-messages.ts';
import { sentences } from './sentence.ts';

/** The codes whose sentence depends on nothing else. Some are told otherwise of a task than of a refused request. */
export const nativeCodeMessages = sentences({
  ...agentCodeMessages,
  NATIVE_CLI_WORKSPACE_BUSY:
    'Another CLI agent is editing this working tree. Wait for it to finish or stop it before starting this task.',
  NATIVE_CLI_UNAVAILABLE:
    'The selected CLI is unavailable or not signed in. Check its installation and sign-in in the current Tarrowind profile.',
  NATIVE_CLI_READ_ONLY:
    'Read-only mode is on. CLI coding agents can edit files and run integrations. Use a model connection or turn off Read-only mode before running this CLI agent.',
  NATIVE_CLI_FAILED:
    'The CLI could not complete this task. Review the output, sign-in, and its normal permissions before starting another task.',
  NATIVE_CLI_CONTEXT_LIMIT:
    'The task and its required context exceed the CLI input limit. Shorten the task or project context.',
  NATIVE_CLI_OUTPUT_LIMIT: 'The CLI task reached its output limit. Review the saved output and any file changes.',
  NATIVE_CAPTURE_POLICY_UNAVAILABLE:
    'Vextal Agent could not verify Private or Read-only mode. Refresh before running a task.',
  NATIVE_PROJECT_REQUIRED: 'Link this folder to a project in your current Vextal account to use Vextal Agent.',
  NATIVE_SCHEMA_UNAVAILABLE:
    'Vextal Agent server support is not ready. Apply the native agent backend migrations before running a task.',
  NATIVE_CONNECTION_CHANGED:
    'This task’s model connection was changed or removed after the task had started, so the task stopped. Review the connection in Models, then start a new task.',
  NATIVE_KEY_MISSING:
    'This task’s model connection has no saved API key. Open Models and set the key, then start a new task.',
});
/**
 * The union takes in the codes spread from `agentCodeMessages` as well as those written out above,
 * so a code added to either becomes part of it. The spread stands first so that an entry written
 * here replaces the shared sentence for the same code; placed last, it would undo those
 * replacements. The type exists only while compiling: a code that arrives as a plain string has to
 * be checked against the table before it is used as a key, because an unknown one finds no
 * sentence. The sentences here are for tasks, and changing one leaves the shared table as it was.
 */
export type NativeCode = keyof typeof nativeCodeMessages;

/** By the HTTP status of the service's agent endpoints. */
export const statusMessages = sentences({
  401: 'Sign in to Vextal again before running a native agent task.',
  403: 'Your account does not have access to this native agent operation.',
  404: 'Vextal Agent server support is not available on this server. Update or deploy the native agent backend before running a task.',
  423: 'The workspace capture policy blocked this native agent operation. Check Private or Read-only mode.',
  other: 'Vextal Agent could not reach its server support. Check your connection and try again.',
});

/** By the coding agent whose command line worked on the task. */
const signInRefusalsWith = (remedy: (program: string) => string) => {
  // Both arguments are pieces of running text. `agent` opens the sentence, which is why the
  // fallback is 'The coding agent' with a capital. `program` is a whole phrase with its article,
  // such as 'its own program', so that a remedy can set it right after 'with'. Only a space is
  // added before the remedy, which must therefore be complete sentences with their own full stop.
  // With the fallback values and the terminal remedy, the text ends '…was revoked or has expired.
  // Sign in again from a terminal with its own program, then edit this agent in Agents and use
  // Check again before you start a new task.'
  const refusal = (agent: string, program: string) =>
    `${agent}’s provider refused its saved sign-in, so this task could not finish. The sign-in was revoked or has expired. ${remedy(program)}`;
  // The keys are agent ids plus `other`, and the tables for both remedies have the same ones, so a
  // caller can first choose the table by system and then use the same key in either. Not every
  // agent has an entry: 'antigravity', which has a table of plugin failures, is absent here. A
  // lookup must turn such an id, or an unknown one, into `other` itself, since plain indexing
  // would give undefined. A new entry needs both a name in `codingAgentNames` and a program in
  // `codingCliPrograms`, and it then appears in both tables at once.
  return sentences({
    codex: refusal(codingAgentNames.codex, `the ${codingCliPrograms.codex} program`),
    'claude-code': refusal(codingAgentNames['claude-code'], `the ${codingCliPrograms['claude-code']} program`),
    cursor: refusal(codingAgentNames.cursor, `the ${codingCliPrograms.cursor} program`),
    other: refusal('The coding agent', 'its own program'),
  });
};

/** No other system has the button "Sign in". */
export const signInRefusalsOnMac = signInRefusalsWith(
  () => 'Edit this agent in Agents and choose Sign in, then start a new task.',
);

/**
 * For systems without the button. Unlike the remedy for the Mac, which ignores its argument, this
 * one names the program to run, so its entries differ in the program as well as in the agent. Both
 * tables are built when the module loads, whatever the system, and nothing here picks between
 * them: the caller has to, and the wrong one would send a person to a button that isn't there. The
 * steps are in the order they must be done, signing in before Check again, and both before a new
 * task. The key `codex` yields 'with the … program', with the name from `codingCliPrograms`.
 */
export const signInRefusals = signInRefusalsWith(
  (program) =>
    `Sign in again from a terminal with ${program}, then edit this agent in Agents and use Check again before you start a new task.`,
);

/** What a model, its server or a limit put an end to. */
export const modelFailures = sentences({
  tokenLimit:
    'This task reached its total token limit before the next model call. Review Maximum tokens per task in Models, or start a smaller task. The saved task was not restarted.',
  contextWindow:
    'The next request exceeds this model’s configured context window. Review its context setting in Models or choose a model with more capacity. Required project rules were not removed.',
  costLimit:
    'This task reached its saved cost limit before the next model call. Review Maximum cost per task in Models before starting more work.',
  repeatedTools:
    'The model repeated the same tool requests with unchanged results four times. Review the saved results and adjust the task before starting again.',
  keyRejected:
    'The model provider rejected the saved API key or this account’s access to the model. Open Models, set the key again for this connection and check the model, before starting more work.',
  notFound:
    'The model server could not find this model. Load it in the model server, or choose a model the server lists in Models, before starting more work.',
  requestRejected:
    'The model server rejected this request. The model may not support tool calls, or the request may exceed the context length loaded in the server. Check both in the model server and in Models before starting more work.',
  rateLimited: 'The model provider is rate limiting this connection. Wait before starting more work.',
  serverError: 'The model server reported an internal error. Check the model server before starting more work.',
});

/** All other ends of a task. */
export const taskFailures = sentences({
  unexplained: 'Native run stopped. Check identity, endpoint approval and context availability before resuming.',
  didNotComplete:
    'This task did not complete. Review its connection, saved output and limits before starting more work.',
  interrupted: 'Execution was interrupted. Resume this run to reconcile durable operations.',
  /** The same where there is nothing to resume. */
  brokenOff: 'This task was interrupted. Review its saved output and any file changes before starting more work.',
  /** What the host says instead is that the mode is on, which may long be over. */
  stoppedByPrivateMode: 'Private mode stopped this task.',
  noRoute: 'No approved route passed metadata preflight. Start a new run after checking the configured endpoints.',
  repeatedExchange:
    'This task and another agent kept exchanging the same messages or results with nothing new, so the task was stopped. Review the saved work before starting again.',

  connectionTurnFailed:
    'The model connection did not complete this turn. Review the connection before starting more work.',
  unreadableReply:
    'The model’s reply could not be read as a valid answer or tool call, so nothing in it was acted on. The model may not handle this task’s tools reliably. Review this task, then start again or choose another model.',
  unsavedTurn:
    'The model replied, but this computer could not confirm it saved that turn, so nothing in the reply was acted on. Check this computer’s connection to Vextal and its storage, then review this task before starting more work.',
  invalidToolCalls:
    'The model could not form a valid call to one of this task’s tools, although it was told what was wrong each time, so the task stopped. None of those calls was run. The model may not handle this task’s tools reliably. Review this task, then start again or choose another model.',
  usageUnconfirmed: 'Usage reporting was not confirmed. Review this task before starting more work.',
  usageTimedOut: 'Task usage reporting timed out. Keep this task for reconciliation; do not repeat it as a new task.',
  usageIncomplete: 'The model did not report complete token usage. Review this task before continuing.',

  notesUnsaved:
    'The task finished, but saving its Vextal memory could not be confirmed. Review the saved notes before repeating this task.',
  notesUnreleased:
    'The task finished, but releasing its pending Vextal notes could not be confirmed. They remain pending in the project inbox; review them there before repeating this task.',

  cliOutOfTime:
    'This CLI task reached its configured time limit. Review the output and any file changes before continuing.',
  /** Of tasks that an earlier version saved. */
  cliOutOfTenMinutes:
    'This CLI task reached its 10-minute time limit. Review the output and any file changes before continuing.',
  cliOutOfTurns: 'The CLI reached its turn limit. Review the partial answer and file changes.',
  cliStopUnconfirmed:
    'The CLI process did not confirm it stopped. Review the running CLI before starting more work in this folder.',
});

/** Why an answer was not copied. */
export const copyFailures = sentences({
  nothing: 'There is nothing to copy.',
  tooLong: 'This answer is too long to copy. Open the task to read it instead.',
});
