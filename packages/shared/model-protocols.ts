interface ModelProtocol {
  /** As the user chooses it, in the order of this table. */
  name: string;
  /** Whose own protocol it is. Whoever else speaks it is reached as an "endpoint". */
  provider: string;
  /** How the key of a new connection is marked: "api_key" where it travels in a header of its own. */
  auth: 'api_key' | 'bearer';
  takesEffort: boolean;
}

/** What a wire protocol is to the whole app. How it is spoken stands in `agent/providers/protocols`. */
export const modelProtocols = {
  'openai-chat': { name: 'OpenAI-compatible', provider: 'xai', auth: 'bearer', takesEffort: false },
  'anthropic-messages': { name: 'Anthropic', provider: 'anthropic', auth: 'api_key', takesEffort: false },
  'openai-responses': { name: 'OpenAI Responses', provider: 'openai', auth: 'bearer', takesEffort: true },
  'google-gemini': { name: 'Google Gemini', provider: 'google', auth: 'api_key', takesEffort: false },
} as const satisfies Record<string, ModelProtocol>;
