/*
 * Looks up the implementation of a wire protocol by its name; the `Record` type makes the compiler
 * demand an entry for each member of `WireProtocol`.
 */
import type { WireProtocol } from '@tarrowind/shared/contracts/workflows/model-settings.ts';
import { anthropicMessages } from './anthropic-messages.ts';
import { googleGemini } from './google-gemini.ts';
import { openaiChat } from './openai-chat.ts';
import { openaiResponses } from './openai-responses.ts';
import type { Protocol } from './protocol.ts';

export const protocols: Readonly<Record<WireProtocol, Protocol>> = {
  'anthropic-messages': anthropicMessages,
  'openai-responses': openaiResponses,
  'google-gemini': googleGemini,
  'openai-chat': openaiChat,
};
