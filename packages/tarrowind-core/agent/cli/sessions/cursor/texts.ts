/*
 * Gives the wording for a Cursor session that cannot start, continue or take another message. The
 * session throws `queueFull` and others as errors, and also reports `signIn` and `stopped` as
 * events.
 */
import { DEVICE } from '../wording.ts';

export const CURSOR_TEXTS = {
  signIn: `Sign in to Cursor on this ${DEVICE} first: run \`cursor-agent login\`.`,
  unavailable: 'The local Cursor connection is unavailable.',
  unknownChat: 'Cursor cannot continue this task: its chat is not recognized.',
  closedDuringStart: 'The local Cursor connection closed.',
  noToolServers: 'Update Cursor CLI to connect task memory tools.',
  couldNotOpen: `Cursor could not open this task on this ${DEVICE}.`,
  couldNotStart: `Cursor could not start this task on this ${DEVICE}.`,
  stopped: 'The local Cursor connection stopped. Send a new message to reconnect.',
  queueFull: 'Several messages are already waiting for Cursor. Wait for it to finish.',
};
