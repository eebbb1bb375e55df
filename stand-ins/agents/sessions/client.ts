/** The agents' side of the pipes: all three speak in lines of JSON. */
import { createInterface } from 'node:readline';
import { setTimeout as sleep } from 'node:timers/promises';
import type { AgentHome } from '../agent-home.ts';
import { lineToGoOnFrom } from '../taken-over.ts';
import { switchesOf } from './switches.ts';

// biome-ignore lint/suspicious/noExplicitAny: a stand-in trusts its client, and fails loudly where that is wrong
export type Wire = any;

/** Even a stubborn agent goes in the end, so that a failed test leaves nothing behind. */
const STUBBORN_MS = 120_000;

export function send(message: object): void {
  process.stdout.write(`${JSON.stringify(message)}\n`);
}

async function* linesHeard(): AsyncGenerator<string> {
  if (lineToGoOnFrom) yield lineToGoOnFrom;
  yield* createInterface(process.stdin);
}

/** Notes and hands on each message until the input ends, and then ends the process, unless a switch says otherwise. */
export async function serve(home: AgentHome, handle: (message: Wire) => void, lingerMs = () => 0): Promise<undefined> {
  const { session } = switchesOf(home);
  process.stdout.on('error', () => {});
  process.on('SIGTERM', () => (session === 'stubborn' ? home.note('ignored', 'SIGTERM') : process.exit(143)));
  for await (const line of linesHeard()) {
    home.note('message', JSON.parse(line.replaceAll(/Bearer \w+/g, 'Bearer …')));
    if (session !== 'deaf') handle(JSON.parse(line));
  }
  if (session === 'lives-on') return;
  await sleep(session === 'stubborn' ? STUBBORN_MS : lingerMs());
  process.exit();
}

export class Refusal extends Error {
  readonly code: number;

  constructor(code: number, message: string) {
    super(message);
    this.code = code;
  }
}

export type Methods = Record<string, (params: Wire) => object | Promise<object>>;

/** Requests in both directions. Ours count from 0, as the real agents' do: a client that tests an id for truth hangs. */
export class Rpc {
  readonly #frame: object;
  readonly #waiting = new Map<number, (result: Wire) => void>();
  #nextId = 0;

  /** The frame's members open every message. */
  constructor(frame: object = {}) {
    this.#frame = frame;
  }

  tell(method: string, params: object): void {
    send({ ...this.#frame, method, params });
  }

  /** The client's result; nothing when it answers with an error. */
  ask(method: string, params: object): Promise<Wire> {
    const id = this.#nextId++;
    send({ ...this.#frame, id, method, params });
    return new Promise((answer) => this.#waiting.set(id, answer));
  }

  async receive({ id, method, params, result }: Wire, methods: Methods): Promise<void> {
    if (method === undefined) return this.#waiting.get(id)?.(result);
    const reply = (outcome: object) => id !== undefined && send({ ...this.#frame, id, ...outcome });
    try {
      const answer = methods[method];
      if (!answer) throw new Refusal(-32601, `Method not found: ${method}`);
      reply({ result: await answer(params) });
    } catch (error) {
      reply({ error: { code: error instanceof Refusal ? error.code : -32603, message: (error as Error).message } });
    }
  }
}
