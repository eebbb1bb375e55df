/** For code that refuses everything with one sentence, so that nothing about the cause reaches a peer. */
import type { z } from 'zod';

/** Where it can be given a cause, that is told to the person who asked. */
export interface Refusal<Cause extends string = never> {
  error(cause?: Cause): Error;
  need(condition: unknown, cause?: Cause): asserts condition;
  /** The value, if it is such a record. */
  read<Kind extends z.ZodType>(record: Kind, value: unknown): z.output<Kind>;
}

/**
 * The constant must be declared with its type, or `need` narrows nothing.
 *
 * @example const rejected: Refusal = refusal(() => new Error('The message was rejected.'));
 */
export function refusal<Cause extends string = never>(error: (cause?: Cause) => Error): Refusal<Cause> {
  return {
    error,
    need(condition, cause) {
      if (!condition) throw error(cause);
    },
    read(record, value) {
      const parsed = record.safeParse(value);
      if (!parsed.success) throw error();
      return parsed.data;
    },
  };
}

/** Runs a step between two checks, since what allowed it may end while it waits. */
export function between(check: () => unknown): <Answer>(step: () => Promise<Answer>) => Promise<Answer> {
  return async (step) => {
    await check();
    const answer = await step();
    await check();
    return answer;
  };
}
