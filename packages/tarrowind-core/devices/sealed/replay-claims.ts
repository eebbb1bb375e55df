/*
 * Keeps a stored list of claimed message keys, so that a key can be claimed only once before it
 * expires. Each claim reads the list, drops what has expired and writes it back with the new key,
 * all inside the store's exclusive section, so two claims at once cannot both succeed.
 */
import { list, open, text } from '@tarrowind/shared/contracts/fields.ts';
import { z } from 'zod';
import type { Persistence } from './crypto-context.ts';
import type { ReplayClaims } from './envelope.ts';

const Claim = open({ key: text(1, 4096), expiresAt: z.int() });

/** The messages that were opened and have not yet expired, kept across restarts. When full, it takes no new one. */
export class ReplayClaimStore implements ReplayClaims {
  readonly #persistence: Persistence;
  readonly #key: string;
  readonly #capacity: number;

  constructor(persistence: Persistence, namespace: string, capacity = 10_000) {
    if (
      namespace === '' ||
      namespace.length > 256 ||
      !Number.isSafeInteger(capacity) ||
      capacity < 1 ||
      capacity > 100_000
    ) {
      throw new Error('Invalid replay storage configuration.');
    }
    this.#persistence = persistence;
    this.#key = `native-agent:replay:${namespace}`;
    this.#capacity = capacity;
  }

  async claim(key: string, expiresAt: number, now: number): Promise<boolean> {
    // A claim that has already expired would be dropped by the next call, and its key could then
    // be claimed again.
    if (!Claim.safeParse({ key, expiresAt }).success || !Number.isSafeInteger(now) || expiresAt <= now) return false;
    return this.#persistence.exclusive(this.#key, async () => {
      const stored = list(Claim, 0, this.#capacity).safeParse((await this.#persistence.read(this.#key)) ?? []);
      // Starting over with an empty list would let claimed keys through a second time.
      if (!stored.success) throw new Error('Replay storage could not be validated.');
      const kept = stored.data.filter((claim) => claim.expiresAt > now);
      if (kept.length >= this.#capacity || kept.some((claim) => claim.key === key)) return false;
      await this.#persistence.write(this.#key, [...kept, { key, expiresAt }]);
      return true;
    });
  }
}
