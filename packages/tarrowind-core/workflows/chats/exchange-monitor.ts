/** Stops two agents that keep telling each other the same. */
import { closed, int, list, Sha256Hex } from '@tarrowind/shared/contracts/fields.ts';
import { EpochMilliseconds } from '@tarrowind/shared/contracts/workflows/vocabulary.ts';
import { type Refusal, refusal } from '@tarrowind/shared/refusal.ts';
import { sha256Hex } from '@tarrowind/shared/sha256.ts';
import { z } from 'zod';
import type { Persistence } from '../../devices/sealed/crypto-context.ts';
import { MessageFingerprint, messageFingerprint, nearIdentical } from './fingerprint.ts';

/**
 * Counts repeats, not messages: the first message gives 0, so the sixth repeat is the seventh
 * message in a row.
 */
const LIMIT = 6;
/**
 * Bounds the remembered message ids and progress hashes, dropping the oldest first; a duplicate is
 * recognized within this window.
 */
const HISTORY = 64;

const damaged: Refusal = refusal(() => new Error('Native agent fleet operation is unavailable.'));

const PeerExchangeState = closed({
  version: z.literal(1),
  seen: list(z.string(), 0, HISTORY),
  last: closed({ out: MessageFingerprint.optional(), in: MessageFingerprint.optional() }),
  repeats: int(0),
  progress: list(Sha256Hex, 0, HISTORY),
  stoppedAt: EpochMilliseconds.optional(),
});
type PeerExchangeState = z.output<typeof PeerExchangeState>;

/**
 * Shared by all conversations without a record, so a change must build a new object and not alter
 * this one.
 */
const UNTOUCHED: PeerExchangeState = { version: 1, seen: [], last: {}, repeats: 0, progress: [] };

export interface PeerObservation {
  messageId: string;
  direction: 'out' | 'in';
  content: string;
}

export interface ExchangeStatus {
  /** Near-identical messages in a row. */
  repeats: number;
  limit: number;
  stopped: boolean;
}

export type RepeatedStepsNotice = ReturnType<typeof repeatedStepsNotice>;

/** Stops the run that is told of it. */
export function repeatedStepsNotice(count: number) {
  return { kind: 'repeated_steps', limit: 'repeated_steps', count } as const;
}

/** Watches each conversation of one scope. A stop is for good, and outlasts a restart. */
export class PeerExchangeMonitor {
  readonly #persistence: Persistence;
  readonly #scope: string;

  constructor({ persistence, scope }: { persistence: Persistence; scope: string }) {
    this.#persistence = persistence;
    this.#scope = scope;
  }

  /** A message that was observed before does not count again. */
  observe(conversationId: string, { messageId, direction, content }: PeerObservation): Promise<ExchangeStatus> {
    // The direction is part of the key, so the same id counts separately as sent and as received.
    const key = `${direction}:${messageId}`;
    return this.#change(conversationId, (state) => {
      if (state.seen.includes(key)) return undefined;
      const fingerprint = messageFingerprint(content);
      // Looks at the last message of both directions. An agent that echoes the other counts, and
      // so do two agents that each repeat their own, different sentence.
      const isRepeat = [state.last.out, state.last.in].some((last) => last && nearIdentical(last, fingerprint));
      const repeats = isRepeat ? state.repeats + 1 : 0;
      // Replaces the fingerprint of this direction alone. At a count of 5 one more repeat makes 6,
      // and the stop is saved in the same write.
      return {
        ...state,
        seen: [...state.seen, key].slice(-HISTORY),
        last: { ...state.last, [direction]: fingerprint },
        repeats,
        ...(repeats >= LIMIT && { stoppedAt: Date.now() }),
      };
    });
  }

  /** A result or artifact that is new starts the count again. */
  progress(conversationId: string, marker: string): Promise<ExchangeStatus> {
    const hash = sha256Hex(marker);
    // Keeps the last fingerprints, so the same words after new progress count as 1, not 0.
    return this.#change(conversationId, (state) =>
      state.progress.includes(hash)
        ? undefined
        : { ...state, progress: [...state.progress, hash].slice(-HISTORY), repeats: 0 },
    );
  }

  status(conversationId: string): Promise<ExchangeStatus> {
    // Goes through the same lock as a change, so it waits for one under way, and it refuses a
    // damaged record too.
    return this.#change(conversationId, () => undefined);
  }

  #change(
    conversationId: string,
    change: (open: PeerExchangeState) => PeerExchangeState | undefined,
  ): Promise<ExchangeStatus> {
    // JSON keeps the two parts apart: scope "a:b" with "c" cannot give the same key as scope "a"
    // with "b:c".
    const key = `native-agent:peer-exchange:${JSON.stringify([this.#scope, conversationId])}`;
    return this.#persistence.exclusive(key, async () => {
      // A missing record means an untouched conversation, but one that fails the schema is
      // refused: taking it for new would lift a stop.
      const state = damaged.read(PeerExchangeState, (await this.#persistence.read(key)) ?? UNTOUCHED);
      // Once stopped, no change runs, which is what makes a stop final.
      const changed = state.stoppedAt === undefined ? change(state) : undefined;
      if (changed) await this.#persistence.write(key, changed);
      const { repeats, stoppedAt } = changed ?? state;
      return { repeats, limit: LIMIT, stopped: stoppedAt !== undefined };
    });
  }
}
