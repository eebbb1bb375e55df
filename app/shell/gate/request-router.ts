import type { Sender } from '@tarrowind/platform/desktop/desktop-platform.ts';
import type { WindowRequest } from '../../windows/bridge/wiring.ts';
import type { Handler, Route } from './handler.ts';
import type { Gate, GateName } from './window-gate.ts';

export interface IncomingRequest extends WindowRequest {
  /** How many arguments the page passed, before the contract gave them their shape. */
  passed: number;
  sender: Sender;
}

/** The one door for the windows' requests: first the gate, then the removal refusal, then the arguments, then the work. */
export class RequestRouter {
  readonly #handlers = new Map<string, { gate: Gate; handler: Handler }>();
  readonly #isUninstalling: () => boolean;

  constructor(isUninstalling: () => boolean) {
    this.#isUninstalling = isUninstalling;
  }

  register(routes: readonly Route[], gates: Record<GateName, Gate>): void {
    for (const [channel, handler] of routes) {
      if (this.#handlers.has(channel)) throw new Error(`The request ${channel} has two handlers.`);
      this.#handlers.set(channel, { gate: gates[handler.from], handler });
    }
  }

  async answer({ channel, args, passed, sender }: IncomingRequest): Promise<unknown> {
    const registered = this.#handlers.get(channel);
    if (!registered) throw new Error(`The request ${channel} has no handler.`);
    const { changes, takes = 0, run } = registered.handler;
    registered.gate(sender);
    if (changes && this.#isUninstalling()) {
      throw new Error('Wait for Tarrowind uninstall to finish before changing the app.');
    }
    if (passed > takes) throw new Error('This request has more arguments than it takes.');
    return run(args, sender);
  }
}
