const MESSAGES = {
  invalid_options: 'A valid model, finite budget, unique tools and nonempty run/task identifiers are required.',
  resolve_failed: 'The run could not obtain valid Vextal context.',
  aborted: 'The run was cancelled before context was ready.',
};

/** A run that did not get as far as its first turn. */
export class AgentRunError extends Error {
  override readonly name = 'AgentRunError';
  readonly code: keyof typeof MESSAGES;

  constructor(code: keyof typeof MESSAGES) {
    super(MESSAGES[code]);
    this.code = code;
  }
}
