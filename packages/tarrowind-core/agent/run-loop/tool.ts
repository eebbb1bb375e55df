/** What the run loop asks of a tool. */

export type ToolValidation<Data> = { success: true; data: Data } | { success: false; error: string };

export interface ToolContext {
  runId: string;
  /** The same on every resumption of the run, so a tool can key its own receipts by it. */
  operationId: string;
  signal: AbortSignal;
}

/** Name, description, schema and the order of the tools enter the journal's digests: changed, they end resuming. */
export interface ModelTool<Data = unknown> {
  name: string;
  description: string;
  inputSchema: Record<string, unknown>;
  /** The error is told to the model. The data must have a JSON form: `execute` gets a copy made from it. */
  validate(input: Record<string, unknown>): ToolValidation<Data>;
  /** Gives any JSON value. A `ToolRefusal` goes back to the model; any other failure ends the run as unconfirmed. */
  execute(data: Data, context: ToolContext): unknown;
  /** The work that must be resolved before the run may finish. */
  pendingWork?(): readonly string[] | Promise<readonly string[]>;
  /** Whether a call only looked at work that is still pending, which is not going round in circles. */
  isPendingObservation?(data: Data, result: unknown): boolean;
}

/**
 * A tool's "no" before it did anything outward: a misspelt path, an old hash, a step out of order. The model reads the
 * message and may try again, so it must hold nothing that the model may not see.
 */
export class ToolRefusal extends Error {
  override readonly name = 'ToolRefusal';
}

/** A "no" that other arguments don't change, such as the user's. Told to correct them, a model would only ask again. */
export class ToolDeclined extends ToolRefusal {}
