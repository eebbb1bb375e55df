export type ProviderErrorCode =
  'invalid_request' | 'provider_error' | 'incomplete_stream' | 'malformed_reply' | 'aborted';

/** A failed model call. It has a fixed sentence and no cause: what a provider or Node says may quote the key. */
export class AgentProviderError extends Error {
  override readonly name = 'AgentProviderError';
  readonly code: ProviderErrorCode;
  /** Only of a failed HTTP response; otherwise the member is absent. */
  declare readonly status?: number;

  constructor(code: ProviderErrorCode, message: string, status?: number) {
    super(message);
    this.code = code;
    if (status !== undefined) this.status = status;
  }
}

const FAILURES = {
  invalid: ['invalid_request', 'The provider configuration or conversation is invalid.'],
  broken: ['provider_error', 'The model stream failed.'],
  incomplete: ['incomplete_stream', 'The model stream ended before a complete response.'],
  malformed: ['malformed_reply', 'The model’s reply could not be read as a valid tool call.'],
  cancelled: ['aborted', 'The model request was cancelled.'],
  overdue: ['aborted', 'The model request reached its configured time limit.'],
  silent: ['aborted', 'The model connection stopped sending data and timed out.'],
} as const;

export function providerFailure(kind: keyof typeof FAILURES): AgentProviderError {
  const [code, message] = FAILURES[kind];
  return new AgentProviderError(code, message);
}

export function failedResponse(status: number): AgentProviderError {
  return new AgentProviderError('provider_error', `The model request failed (HTTP ${status}).`, status);
}
