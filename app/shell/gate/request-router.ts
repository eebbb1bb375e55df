import type { Sender } from '@tarrowind/platform/desktop/desktop-platform.ts';
import { appFailures, UNEXPLAINED } from '@tarrowind/shared/failures/app.ts';
import { Failure, sentenceOf } from '@tarrowind/shared/failures/failure.ts';
import type { Logger } from '@tarrowind/shared/logging/logger.ts';
import { redactForLog } from '@tarrowind/shared/logging/redact-for-log.ts';
import { withoutRepeats } from '@tarrowind/shared/logging/without-repeats.ts';
import type { WindowRequest } from '../../windows/bridge/wiring.ts';
import type { Handler, Route } from './handler.ts';
import { FixedRefusal, refuse } from './refusal.ts';
import type { Gate, GateName } from './window-gate.ts';

export interface IncomingRequest extends WindowRequest {
  /** How many arguments the page passed, before the contract gave them their shape. */
  passed: number;
  sender: Sender;
}

/** The one door for the windows' requests: first the gate, then the removal refusal, then the arguments, then the work. */
export class RequestRouter {
  readonly #handlers = new Map<string, { gate: Gate; handler: Handler }>();
  readonly #log: Logger;
  readonly #isUninstalling: () => boolean;

  constructor(log: Logger, isUninstalling: () => boolean) {
    this.#log = withoutRepeats(log);
    this.#isUninstalling = isUninstalling;
  }

  register(routes: readonly Route[], gates: Record<GateName, Gate>): void {
    for (const [channel, handler] of routes) {
      if (this.#handlers.has(channel)) refuse(`The request ${channel} has two handlers.`);
      this.#handlers.set(channel, { gate: gates[handler.from], handler });
    }
  }

  /** A window gets only the sentence of a failure, so what really happened is logged here. Handlers just throw. */
  async answer(request: IncomingRequest): Promise<unknown> {
    try {
      return await this.#run(request);
    } catch (error) {
      this.#log.warn(`request ${request.channel} failed: ${redactForLog(error)}`);
      throw error instanceof FixedRefusal ? error : new FixedRefusal(sentenceOf(error) ?? UNEXPLAINED);
    }
  }

  #run({ channel, args, passed, sender }: IncomingRequest): unknown {
    const registered = this.#handlers.get(channel);
    if (!registered) return refuse(`The request ${channel} has no handler.`);
    const { changes, takes = 0, run } = registered.handler;
    registered.gate(sender);
    if (changes) this.#requireNotUninstalling();
    if (passed > takes) refuse('This request has more arguments than it takes.');
    return run(args, sender);
  }

  #requireNotUninstalling(): void {
    if (this.#isUninstalling()) throw new Failure(appFailures.uninstalling);
  }
}
