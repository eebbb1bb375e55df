import { DEVICE } from '../wording.ts';

export const CLAUDE_TEXTS = {
  signIn: `Sign in to Claude Code on this ${DEVICE} first.`,
  unavailable: 'The local Claude Code connection is unavailable.',
  unknownSession: 'Claude Code cannot continue this task: its session is not recognized.',
  closedDuringStart: 'The local Claude Code connection closed.',
  closed: 'The local Claude Code connection closed. Command outcome may be unknown.',
  noProcess: `Claude Code could not start on this ${DEVICE}.`,
  couldNotOpen: `Claude Code could not open this task on this ${DEVICE}.`,
  couldNotStart: `Claude Code could not start this task on this ${DEVICE}.`,
  stopped: 'The local Claude Code connection stopped. Send a new message to reconnect.',
  writeFailed: 'The local Claude Code connection stopped. Command outcome may be unknown.',
  anotherSession:
    'Claude Code opened a different session than the selected task. It was stopped before any further message was sent.',
  messageUnanswered:
    'Claude Code did not acknowledge the message. Its outcome is unknown; the command will not be retried automatically.',
  stopUnanswered:
    'Claude did not acknowledge the stop request. Its outcome is unknown; it will not be retried automatically.',
  stopRefused: 'Claude did not accept the stop request. Refresh the task and try again.',
  stillAlive: 'Claude process termination could not be confirmed.',
};
