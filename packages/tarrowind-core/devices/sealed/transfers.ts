/** What the sealed records of stages and of children have in common. */
import { between, type Refusal } from '@tarrowind/shared/refusal.ts';
import type { DeviceCryptoContext } from './crypto-context.ts';
import { type DeviceEnvelope, openEnvelopeFrom, type Sending, sealEnvelope, WIDE_CLOCK_SKEW_MS } from './envelope.ts';
import { areRegistered, type DeviceIdentity } from './identity.ts';

const LIFE_MS = 3_600_000;
/** As much as the executor API carries. */
export const MAX_TRANSFER_CIPHERTEXT = 48_000;

/** One sealed value on its way to or from a peer, with a record that makes a repeat give the same answer. */
export class Transfer {
  readonly #context: DeviceCryptoContext;
  readonly #peer: DeviceIdentity;
  readonly #refusal: Refusal;
  readonly #alsoCheck: (() => Promise<void>) | undefined;

  constructor(context: DeviceCryptoContext, peer: DeviceIdentity, refusal: Refusal, alsoCheck?: () => Promise<void>) {
    this.#context = context;
    this.#peer = peer;
    this.#refusal = refusal;
    this.#alsoCheck = alsoCheck;
  }

  async authorize(): Promise<void> {
    const { identity, registry, authorize } = this.#context;
    await between(authorize)(async () => {
      const isPeer = this.#peer.accountId === identity.accountId && this.#peer.deviceId !== identity.deviceId;
      if (!isPeer || !(await areRegistered(registry, identity, this.#peer))) throw this.#refusal.error();
      await this.#alsoCheck?.();
    });
  }

  /** `next` gives the record as it is to be, which is written unless it is the stored one. */
  async withRecord<Stored>(key: string, next: (stored: Stored | null) => Promise<Stored>): Promise<Stored> {
    const { persistence } = this.#context;
    await this.authorize();
    return persistence.exclusive(key, () =>
      between(() => this.authorize())(async () => {
        const stored = await persistence.read<Stored>(key);
        const record = await next(stored);
        if (record !== stored) await persistence.write(key, record);
        return structuredClone(record);
      }),
    );
  }

  hasExpired({ expiresAt }: DeviceEnvelope): boolean {
    return expiresAt <= this.#context.now();
  }

  seal(ids: Pick<Sending, 'runId' | 'messageId'>, payload: unknown): DeviceEnvelope {
    const issuedAt = this.#context.now();
    const envelope = sealEnvelope(
      this.#context.sodium,
      this.#context.identity,
      this.#peer,
      { ...ids, issuedAt, expiresAt: issuedAt + LIFE_MS },
      payload,
    );
    if (envelope.ciphertext.length > MAX_TRANSFER_CIPHERTEXT) throw this.#refusal.error();
    return envelope;
  }

  /** Claims nothing: the record is what keeps a second message out. */
  open(envelope: DeviceEnvelope, expectedRunId: string): Promise<unknown> {
    const { sodium, identity, registry, now } = this.#context;
    return openEnvelopeFrom(sodium, identity, envelope, this.#peer, {
      registry,
      now,
      clockSkewMs: WIDE_CLOCK_SKEW_MS,
      expectedRunId,
      replay: { claim: () => true },
    });
  }
}
