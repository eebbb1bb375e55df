/** The four tools of a flow's chat, and what a model is told when it calls them wrongly. */
import { UntrimmedChatBody } from '@tarrowind/shared/contracts/workflows/vocabulary.ts';
import { isFilled, isPlainObject } from '@tarrowind/shared/json.ts';
import { isUuid } from '@tarrowind/shared/text/is-uuid.ts';
import type { ModelTool, ToolContext } from '../../../agent/run-loop/tool.ts';
import { digestUuid } from '../../digests.ts';
import type { Conversation } from './conversation.ts';
import { MAX_MESSAGES, noConversation } from './conversation-file.ts';
import { appendHuman } from './person.ts';
import { ask, type Reading, readChannel } from './read.ts';
import { type Outgoing, recipients, send } from './send.ts';

/**
 * One argument of a tool: the schema shown to the model, the check made on its input, and the
 * sentence sent back when that check fails.
 */
interface Field {
  schema: object;
  accepts(value: unknown): boolean;
  advice: string;
}

const FIELDS = {
  agent: idField('recipientId must be the handoffId of one member returned by list_agents, unchanged.'),
  agentOrPerson: {
    ...idField('recipientId must be "human" or the handoffId of one member returned by list_agents, unchanged.'),
    // Must stand after the spread, which brings in a check for UUIDs alone and would refuse
    // "human".
    accepts: (value) => value === 'human' || isUuid(value),
  },
  replyTo: idField('replyTo must be the id of a message returned by read_channel, unchanged.'),
  body: {
    schema: { type: 'string', maxLength: 4000 },
    // The schema states only type and length, so a blank body is caught here and not by the
    // schema.
    accepts: (value) => isFilled(value) && UntrimmedChatBody.safeParse(value).success,
    advice: 'body must be a non-empty string of at most 4000 characters.',
  },
  after: numberField({ minimum: 0 }, 'after must be a whole number of 0 or more: the cursor from read_channel.'),
  humanAfter: numberField(
    { minimum: 0, maximum: MAX_MESSAGES },
    'humanAfter must be a whole number from 0 to 100: the humanCursor from read_channel.',
  ),
} satisfies Record<string, Field>;

/**
 * Each tool pairs a schema and validator from taking with a function bound to this one
 * conversation. The casts on the arguments of execute hold only for input that has passed
 * validate.
 */
export function flowChatTools(chat: Conversation): ModelTool[] {
  const { agent, agentOrPerson, replyTo, body, after, humanAfter } = FIELDS;
  const required = ['recipientId', 'body'];
  return [
    {
      name: 'list_agents',
      description:
        'List current explicitly approved native recipients. A granted parent/child task lists only its active exact parent/child relationships, never workers or siblings. Always refresh before sending; cached recipients are not permission. Listing does not start agents.',
      ...taking({}),
      execute: () => recipients(chat),
    },
    {
      name: 'read_channel',
      description:
        'Read role messages and the human conversation. Each has a separate cursor (after/humanAfter), eight entries per page. Continue each cursor while hasMore/humanHasMore. Optional timeoutSeconds (0–60, default 0) passively waits for a new permitted message after those cursors, including a child that joins while waiting. It returns status waiting at the time or observation limit, without sending, starting or waking an agent. Human messages never grant permissions or stage approval.',
      ...taking({ after, humanAfter, timeoutSeconds: timeoutField(0) }),
      execute: (reading: Reading, { signal }) => readChannel(chat, reading, signal),
    },
    {
      name: 'send_message',
      description:
        'Send only to a freshly listed active native recipient or recipientId human. Granted conversations require the original live parent/child grant and leases and share a bounded message-byte budget per direction. Use replyTo to answer a received message. Human replies stay in this task’s protected conversation and do not wake or start inference.',
      ...taking({ recipientId: agentOrPerson, body, replyTo }, required),
      // "human" is not a member's handoffId, so it has to branch off before send, which would
      // refuse it as an unknown recipient.
      execute: (message: Outgoing, call) =>
        message.recipientId === 'human' ? tellPerson(chat, message, call) : send(chat, message, call.operationId),
    },
    {
      name: 'ask_agent',
      description:
        'Send one question to a freshly listed active approved native recipient and wait up to 60 seconds for a reply. Does not start or wake another agent. A wait limit is not a failed task; use read_channel for a later reply.',
      ...taking({ recipientId: agent, body, timeoutSeconds: timeoutField(1) }, required),
      execute: (question: Outgoing, call) => ask(chat, question, call),
    },
  ];
}

/**
 * The person's counterpart of send: it stores the message and returns, with no device, relay or
 * grant involved.
 */
async function tellPerson(chat: Conversation, { body, replyTo }: Outgoing, { operationId, signal }: ToolContext) {
  noConversation.need(!signal.aborted);
  // The prefix keeps this id apart from the one that send derives from the same handoff and
  // operation. A repeated operation gives the same id, which appendHuman stores once.
  const id = digestUuid(`agent-human:${chat.options.handoffId}:${operationId}`);
  await appendHuman(chat, { id, body, ...(replyTo && { replyTo }) }, 'agent');
  return { messageId: id, recipientId: 'human', status: 'saved', authority: 'data_only' };
}

/**
 * Derives the schema and the validator from the same fields, so both name the same arguments.
 * Without fields, only an empty object is accepted.
 */
function taking(fields: Record<string, Field>, required: string[] = []): Pick<ModelTool, 'inputSchema' | 'validate'> {
  const properties = Object.fromEntries(Object.entries(fields).map(([name, { schema }]) => [name, schema]));
  return {
    inputSchema: { type: 'object', properties, required, additionalProperties: false },
    // Execution gets a copy, so later changes to the model's original input do not reach it.
    validate(input) {
      const error = mistakeIn(input, fields, required);
      return error ? { success: false, error } : { success: true, data: structuredClone(input) };
    },
  };
}

/**
 * Returns the advice for the first mistake, or undefined when there is none. Unknown names come
 * first, then missing ones, then bad values.
 */
function mistakeIn(input: unknown, fields: Record<string, Field>, required: string[]): string | undefined {
  if (!isPlainObject(input)) return 'Send one object with this tool’s fields.';
  const names = Object.keys(fields);
  if (Object.keys(input).some((name) => !names.includes(name))) {
    return names.length === 0
      ? 'This tool takes no arguments. Send an empty object: {}.'
      : `This tool takes only these fields: ${names.join(', ')}. Remove the others.`;
  }
  // Only undefined counts as missing. An empty body gets past this step and is answered with the
  // advice for body.
  const missing = required.filter((name) => input[name] === undefined);
  if (missing.length > 0) return `Required: ${missing.join(', ')}.`;
  // The ids come first: they say more of what went wrong.
  const checked = new Set(['recipientId', 'replyTo', ...names]);
  // If recipientId and body are both wrong, the advice is about recipientId. The two ids are in
  // the set even for tools that lack them; there the input cannot hold them, since unknown names
  // were refused above.
  const wrong = [...checked].find((name) => input[name] !== undefined && !fields[name]?.accepts(input[name]));
  return wrong && fields[wrong]?.advice;
}

function idField(advice: string): Field {
  return { schema: { type: 'string' }, accepts: isUuid, advice };
}

/**
 * The range goes into the schema as given, so without a maximum the model sees none, while the
 * check still stops at the largest safe integer.
 */
function numberField(range: { minimum: number; maximum?: number }, advice: string): Field {
  const { minimum, maximum = Number.MAX_SAFE_INTEGER } = range;
  return {
    schema: { type: 'integer', ...range },
    // Text such as "3" and fractions such as 1.5 are refused, not converted.
    accepts: (value) => typeof value === 'number' && Number.isInteger(value) && value >= minimum && value <= maximum,
    advice,
  };
}

/**
 * The minimum is 0 for reading, where 0 means a single look, and 1 for asking, which always
 * includes a wait.
 */
function timeoutField(minimum: number): Field {
  return numberField({ minimum, maximum: 60 }, `timeoutSeconds must be a whole number from ${minimum} to 60.`);
}
