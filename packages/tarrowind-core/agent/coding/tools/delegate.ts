/** Hands one task to a coding agent's command line, under a grant that a supervisor can withdraw at any time. */
import { setTimeout as sleep } from 'node:timers/promises';
import { waitAtMost } from '@tarrowind/shared/async/wait-at-most.ts';
import { isFilled, isRecord } from '@tarrowind/shared/json.ts';
import { sha256Hex } from '@tarrowind/shared/sha256.ts';
import { type ToolContext, ToolRefusal } from '../../run-loop/tool.ts';
import { type CodingClaim, EVERY_PATH } from '../ownership/coding-claim.ts';
import { defineStrictTool, isTextUpTo, strictFields, strictObjectSchema } from './strict-tool.ts';
import { assertNotAborted, raceAbort, requirePermission, type ToolAccess, withCodingClaim } from './tool-access.ts';

const PROVIDERS = ['codex', 'claude-code'] as const;
const MAX_TASK_LENGTH = 10_000;
/**
 * The pause between two looks at a running session. Each look also checks the grant.
 */
const POLL_MS = 50;
/**
 * The pause between the background checks, which go on while `run` waits for the start, the
 * sending or the closing of a session.
 */
const WATCH_MS = 250;
const CLOSE_MS = 2000;

type Provider = (typeof PROVIDERS)[number];

/**
 * The two optional methods weigh differently: without `usage` the receipt carries null, but
 * without `completionOutcome` a session cannot count as completed.
 */
export interface DelegatedSession {
  send(task: string, clientMessageId: string): Promise<unknown>;
  snapshot(): { status: string };
  completionOutcome?(): string;
  usage?(): unknown;
  interrupt(): Promise<unknown>;
  close(): Promise<void>;
}

type SessionFactory = (options: {
  cwd: string;
  runId: string;
  onEvent(event: { text: string }): void;
}) => Promise<DelegatedSession>;

export interface GrantRequest {
  root: string;
  parentRunId: string;
  operationId: string;
  provider: Provider;
  taskSha256: string;
}

export interface DelegationGrant extends GrantRequest {
  mode: 'guided_unpriced';
  childRunId: string;
  reservationId: string;
}

export interface DelegationRules {
  supervisor: {
    reserve(request: GrantRequest): Promise<unknown>;
    /** Fails once the grant is withdrawn. */
    check(grant: DelegationGrant): Promise<void>;
    record(receipt: { grant: DelegationGrant; outcome: 'completed'; usage: unknown; costUsd: null }): Promise<unknown>;
  };
  factories: Partial<Record<Provider, SessionFactory>>;
  /**
   * Null, zero or nothing sets no timer; the call's signal, the claim and the grant can still end
   * the work.
   */
  timeoutMs?: number | null;
  maxOutputBytes: number;
}

/** Without a factory there is no such tool. */
export function delegateTool(access: ToolAccess, rules: DelegationRules) {
  // The model is offered just the providers that have a factory, and `parse` looks the name up in
  // this same list. That is why `run` can take the factory for granted.
  const providers = PROVIDERS.filter((provider) => rules.factories[provider]);
  if (providers.length === 0) return undefined;
  return defineStrictTool({
    name: 'delegate_to_agent',
    description:
      'Delegate one host-supervised, explicitly approved task to a configured vendor CLI. Child usage is recorded separately; subscription cost remains unknown and requires human review. This does not enforce a subscription dollar cap.',
    inputSchema: strictObjectSchema(
      {
        provider: { type: 'string', enum: providers },
        task: { type: 'string', minLength: 1, maxLength: MAX_TASK_LENGTH },
      },
      ['provider', 'task'],
    ),
    parse(input) {
      const { task, ...fields } = strictFields(input, ['provider', 'task']);
      const provider = providers.find((name) => name === fields.provider);
      if (!provider || !isFilled(task) || task.length > MAX_TASK_LENGTH) throw new ToolRefusal('Invalid delegation.');
      return { provider, task };
    },
    async run(input, call) {
      // Permission comes before the claim, so other work is not locked out while the user decides.
      await requirePermission(access, { kind: 'delegate', input }, call);
      return withCodingClaim(access, [EVERY_PATH], call, async (claim) => {
        const delegation = new Delegation(rules, claim, call);
        try {
          return await delegation.run(access.workspace.root, input.provider, input.task);
        } catch {
          // One message stands for all failures, because the agent may have changed files before
          // any of them. It is a plain Error and not a ToolRefusal, since the model should not
          // simply try again.
          throw new Error(
            'Delegation did not finish with a confirmed result. Reconcile its possible effects before retrying.',
          );
        } finally {
          // Runs after success and failure alike, inside the claim, so that closing the session is
          // attempted before the claim's callback settles.
          await delegation.end();
        }
      });
    },
  });
}

/**
 * One delegation from grant to receipt, for a single use: `run` once, then `end` whatever
 * happened. All waiting in `run` gives way to the one signal `#stop`, and `#ended` is the part of
 * it that the class itself can trigger.
 */
class Delegation {
  readonly #rules: DelegationRules;
  readonly #claim: CodingClaim;
  readonly #call: ToolContext;
  readonly #ended = new AbortController();
  readonly #stop: AbortSignal;
  readonly #timeLimit: NodeJS.Timeout | undefined;
  readonly #texts: string[] = [];
  /**
   * Bytes of output that may still be kept. It starts at `maxOutputBytes` and does not fall below
   * zero.
   */
  #room: number;
  #truncated = false;
  #watching: Promise<void> | undefined;
  /** From the order to start it until it has closed in good order. */
  #session: Promise<DelegatedSession> | undefined;

  constructor(rules: DelegationRules, claim: CodingClaim, call: ToolContext) {
    this.#rules = rules;
    this.#claim = claim;
    this.#call = call;
    this.#room = rules.maxOutputBytes;
    // Three causes stop the work: the caller's signal, this object's own end (time limit, failed
    // watch or `end`), and the claim's process signal. Without the last, the call's signal fills
    // the place a second time, which changes nothing.
    this.#stop = AbortSignal.any([call.signal, this.#ended.signal, claim.processSignal ?? call.signal]);
    this.#timeLimit = rules.timeoutMs ? setTimeout(() => this.#ended.abort(), rules.timeoutMs) : undefined;
  }

  /**
   * The order matters: reserve, check, watch, start, send, poll, close, record, and the claim
   * last. A claim is thus completed only after the session has closed and the supervisor has
   * confirmed the receipt.
   */
  async run(root: string, provider: Provider, task: string) {
    const { supervisor, factories } = this.#rules;
    const { runId, operationId } = this.#call;
    const request = { root, parentRunId: runId, operationId, provider, taskSha256: sha256Hex(task) };
    // The supervisor gets a copy, so whatever it does to its argument cannot alter the request
    // that its answer is compared with.
    const grant = grantOf(request, await this.#wait(supervisor.reserve({ ...request })));
    const { childRunId, reservationId } = grant;
    await this.#check(grant);
    // The catch turns a failed check into an abort, which rejects whatever `run` is waiting for.
    // It also means that this promise does not reject, so `end` can await it plainly.
    this.#watching = this.#watch(grant).catch(() => this.#ended.abort());
    await this.#wait(this.#claim.beforeWrite?.());
    this.#assertValid();

    const start = factories[provider] as SessionFactory;
    // The promise is stored before it is awaited. If the stop comes during a slow start, `end`
    // still has a hold on the session and can close it.
    this.#session = start({ cwd: root, runId: childRunId, onEvent: ({ text }) => this.#keep(text) });
    const session = await this.#wait(this.#session);
    await this.#check(grant);
    await this.#wait(session.send(task, operationId));
    while (session.snapshot().status === 'running') {
      await this.#check(grant);
      await sleep(POLL_MS, undefined, { signal: this.#stop });
    }
    // Idle alone is not enough: a session may also come to rest after a failure, so it must report
    // `completed` as well.
    const isCompleted = session.snapshot().status === 'idle' && session.completionOutcome?.() === 'completed';
    const usage = session.usage?.() ?? null;
    await closeCliSession(session, false);
    // Forgotten once closed, so `end` does not close it twice. Had closing failed, the field would
    // still be set and `end` would try again, with an interrupt first.
    this.#session = undefined;
    if (!isCompleted) throw new Error('The delegated agent did not confirm completion.');

    await this.#check(grant);
    // The grant is checked once more before this, as it may have been withdrawn while the session
    // closed.
    const receipt = await this.#wait(supervisor.record({ grant, outcome: 'completed', usage, costUsd: null }));
    const recorded = { childRunId, reservationId, status: 'recorded_unpriced' };
    if (!repeats(receipt, recorded)) throw new Error('The delegated usage receipt is unconfirmed.');
    this.#assertValid();
    await this.#wait(this.#claim.complete({ operationId }));
    const accounting = { ...recorded, costUsd: null, needsHumanReview: true };
    return { provider, text: this.#texts.join('\n'), truncated: this.#truncated, usage, accounting };
  }

  /**
   * The abort comes before the wait for the watch, which would otherwise loop on. It ends the
   * pause or the check that the watch is in.
   */
  async end(): Promise<void> {
    clearTimeout(this.#timeLimit);
    this.#ended.abort();
    await this.#watching;
    // A session that is still starting is closed whenever it is there; the call does not wait for that without end.
    await waitAtMost(
      2 * CLOSE_MS,
      this.#session?.then((session) => closeCliSession(session, true)).catch(() => {}),
    );
  }

  /**
   * Has no normal end: it leaves the loop by an error, from a failed check or from the stop.
   */
  async #watch(grant: DelegationGrant): Promise<never> {
    for (;;) {
      await sleep(WATCH_MS, undefined, { signal: this.#stop });
      await this.#check(grant);
    }
  }

  /**
   * The state is looked at after the supervisor has answered, because the stop or the loss of the
   * claim may fall within that wait.
   */
  async #check(grant: DelegationGrant): Promise<void> {
    await this.#wait(this.#rules.supervisor.check(grant));
    this.#assertValid();
  }

  #assertValid(): void {
    assertNotAborted(this.#stop);
    this.#claim.assertCurrent?.();
  }

  /**
   * Accepts plain values too, so an optional claim method that is absent counts as work already
   * done.
   */
  #wait<Value>(work: Value | Promise<Value>): Promise<Value> {
    return raceAbort(Promise.resolve(work), this.#stop);
  }

  /**
   * Counts bytes, not characters. With room for 5, `abcdefgh` is kept as `abcde`, marked as
   * truncated, and leaves 0; later texts are dropped. A cut inside a multi-byte character leaves a
   * replacement character at the end. The line breaks that join the texts are not counted.
   */
  #keep(text: string): void {
    const bytes = Buffer.from(text);
    const kept = bytes.subarray(0, this.#room);
    if (kept.length < bytes.length) this.#truncated = true;
    if (kept.length > 0) this.#texts.push(kept.toString());
    this.#room -= kept.length;
  }
}

/**
 * The answer must repeat all fields of the request along with the mode. If one differs, the ids
 * are read from an empty object and fail the same test as malformed ids, so there is one error for
 * both. A child with its parent's run id is refused, since the two could not be told apart.
 */
function grantOf(request: GrantRequest, answer: unknown): DelegationGrant {
  const asked = { ...request, mode: 'guided_unpriced' as const };
  const { childRunId, reservationId } = repeats(answer, asked) ? answer : ({} as Record<string, unknown>);
  if (!isIdentifier(childRunId) || !isIdentifier(reservationId) || childRunId === request.parentRunId) {
    throw new Error('Delegation supervision is unavailable.');
  }
  return { ...asked, childRunId, reservationId };
}

/**
 * Compares with `===`, which suits fields of plain values. Further fields in the answer do no
 * harm.
 */
function repeats(answer: unknown, fields: object): answer is Record<string, unknown> {
  return isRecord(answer) && Object.entries(fields).every(([key, value]) => answer[key] === value);
}

/**
 * At least one character, and no control characters, such as line breaks.
 */
function isIdentifier(value: unknown): value is string {
  return isTextUpTo(value, 256) && /^\P{Cc}+$/u.test(value);
}

/** Fails when the session has not closed in time. */
async function closeCliSession(session: DelegatedSession, interrupt: boolean): Promise<void> {
  // A failed or slow interrupt is passed over, because closing must be tried in any case.
  if (interrupt) await waitAtMost(CLOSE_MS, session.interrupt()).catch(() => {});
  await raceAbort(session.close(), AbortSignal.timeout(CLOSE_MS));
}
