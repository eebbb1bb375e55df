/*
 * Holds the fixed sentences for the states and failures of a Codex session as plain strings under
 * short keys. Nothing is computed except `declined`, which takes its ending from the shared
 * `DECLINED` when the module loads.
 */
import { DECLINED } from '../wording.ts';

/**
 * Keep apart the texts that admit an unknown outcome, `outcomeUnknown` and `noAnswer`, from
 * `writeFailed`, which says no more than that the connection stopped.
 */
export const CODEX_TEXTS = {
  signIn: 'Sign in to Codex on this computer first.',
  unavailable: 'Codex runtime is unavailable.',
  closed: 'Codex runtime is closed.',
  couldNotStart: 'Codex could not start on this computer.',
  exited: 'The local Codex connection stopped. Send a new message to reconnect.',
  writeFailed: 'The local Codex connection stopped.',
  outcomeUnknown: 'The Codex connection stopped. Command outcome may be unknown.',
  noAnswer:
    'Codex did not acknowledge the request. Its outcome is unknown; the command will not be retried automatically.',
  rejected: 'Codex rejected the request. Refresh the task and try a new instruction.',
  openElsewhere:
    'This task is open in Codex elsewhere on this computer. Close it there, wait a minute, then try again.',
  noThread: 'Codex did not return a task identifier.',
  noTurn: 'Codex did not acknowledge the message.',
  stillAlive: 'Codex process termination could not be confirmed.',
  declined: `Codex needs a permission or answer that this remote client cannot approve. ${DECLINED}`,
  confirmationCancelled:
    'The tool requested an unsupported confirmation. That request was cancelled; the task can continue with its available tools.',
};
