/** What the phone reads when a command is refused or a connection ends. */
import { codingAgentNames } from '@tarrowind/shared/coding-agents.ts';
import { DEVICE } from '../../../agent/cli/sessions/wording.ts';
import type { Provider } from './command.ts';

/**
 * The noun for one saved conversation, set behind the agent's name in the sentences below.
 */
const CONVERSATION = { codex: 'conversation', 'claude-code': 'session', cursor: 'chat' };
/**
 * Both texts of `openElsewhere` end with this, so it has to read well after either first sentence.
 */
const SPLIT =
  'Continuing it from here would split the conversation: that window would not see this reply. Close it there, or continue it in that window.';

/**
 * Sentences that depend on the agent are functions of the provider; the rest are plain strings,
 * with the device's name filled in once at load.
 */
export const TEXTS = {
  expired: 'The command expired before this computer received it.',
  expiredMeanwhile: 'The request expired while this computer checked the task.',
  folderOff: 'This project folder is no longer enabled for remote work on this computer.',
  startedBefore: 'This task already exists; it was not started twice.',
  notOwned: 'This computer does not own the requested task.',
  noApproval: 'This approval is no longer waiting on this computer.',
  noConnection: 'The local task connection is unavailable; no stop was claimed.',
  failed: 'The local command could not be completed.',
  gone: 'This task is no longer available on this computer.',
  otherKind: 'Continuing this kind of task from Vextal is not supported yet.',
  connectedBefore: 'This task is already connected to Vextal on this computer.',
  working: `This task is working on your ${DEVICE}. Try again when it finishes.`,
  // A choice of two: whatever is not cursor gets the Claude wording.
  openElsewhere: (provider: Provider) =>
    provider === 'cursor'
      ? `This chat is open in a Cursor terminal on your ${DEVICE}. ${SPLIT}`
      : `This session is open in Claude on your ${DEVICE}. ${SPLIT}`,
  unavailable: (provider: Provider) => `${codingAgentNames[provider]} is not available on this computer.`,
  // The escaped backticks stay in the text, around the command that the user is to run.
  signIn: (provider: Provider) =>
    provider === 'cursor'
      ? `Sign in to Cursor on this ${DEVICE} first: run \`cursor-agent login\`.`
      : `Sign in to Claude Code on this ${DEVICE} first.`,
  // With cursor the last slot reads "chat", with claude-code "session".
  nothingSaved: (provider: Provider) =>
    `This task has no saved ${codingAgentNames[provider]} ${CONVERSATION[provider]} to continue.`,
  // This promises that nothing was sent, so it holds only where the mismatch is found before the
  // instruction goes out.
  otherConversation: (provider: Provider) =>
    `${codingAgentNames[provider]} opened a different ${CONVERSATION[provider]} than the selected task. Nothing was sent.`,
  // A failed check doesn't tell whether the conversation exists, so this asks for another try,
  // unlike `nothingSaved`.
  notChecked: (provider: Provider) =>
    `${codingAgentNames[provider]} could not check this task on this computer. Try again.`,
  folderRemoved: (provider: Provider) =>
    `The project folder was removed from remote access. Its local ${codingAgentNames[provider]} connection was closed.`,
  // Only the connection is gone here, not the saved task, hence the advice to go on with a new
  // instruction.
  closed: (provider: Provider) =>
    `The local ${codingAgentNames[provider]} connection closed. Refresh and send a new instruction to continue this saved task.`,
};
