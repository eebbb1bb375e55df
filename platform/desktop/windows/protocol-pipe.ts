import type { Readable, Writable } from 'node:stream';

interface Incoming {
  id?: number;
  result?: unknown;
  error?: { message: string };
  method?: string;
  params?: unknown;
  sessionId?: string;
}

interface Call {
  session: ProtocolSession;
  method: string;
  resolve(result: unknown): void;
  reject(error: Error): void;
}

/** The browser as a whole, or one of its pages: takes commands and reports events. */
export class ProtocolSession {
  readonly id: string | undefined;
  readonly #pipe: ProtocolPipe;
  readonly #handlers = new Map<string, ((params: never) => void)[]>();

  constructor(pipe: ProtocolPipe, id: string | undefined) {
    this.#pipe = pipe;
    this.id = id;
  }

  send<Result = void>(method: string, params: object = {}): Promise<Result> {
    return this.#pipe.call(this, method, params) as Promise<Result>;
  }

  /** Sends a command whose only way to fail is that its page or request is gone, when nobody needs it any more. */
  post(method: string, params: object = {}): void {
    this.send(method, params).catch(() => {});
  }

  on<Params>(method: string, handler: (params: Params) => void): void {
    this.#handlers.set(method, [...(this.#handlers.get(method) ?? []), handler]);
  }

  dispatch(method: string, params: unknown): void {
    for (const handler of this.#handlers.get(method) ?? []) handler(params as never);
  }
}

/** A client of Chromium's debugging protocol over its pipe: JSON messages, each ended by a zero byte. */
export class ProtocolPipe {
  readonly browser = new ProtocolSession(this, undefined);
  readonly #output: Writable;
  readonly #sessions = new Map<string | undefined, ProtocolSession>([[undefined, this.browser]]);
  readonly #calls = new Map<number, Call>();
  #unfinished: Buffer[] = [];
  #lastId = 0;

  constructor(input: Readable, output: Writable) {
    this.#output = output;
    input.on('data', (chunk: Buffer) => this.#read(chunk));
    input.on('close', () => this.close());
    for (const stream of [input, output]) stream.on('error', () => this.close());
  }

  /** Begins to hear a page that the browser attached under this id. */
  openSession(id: string): ProtocolSession {
    const session = new ProtocolSession(this, id);
    this.#sessions.set(id, session);
    return session;
  }

  /** Fails what the session still waits for, since the browser never answers for a page that is gone. */
  closeSession(session: ProtocolSession): void {
    this.#sessions.delete(session.id);
    for (const [id, call] of this.#calls) {
      if (call.session !== session) continue;
      this.#calls.delete(id);
      call.reject(goneError(session));
    }
  }

  close(): void {
    for (const session of this.#sessions.values()) this.closeSession(session);
  }

  call(session: ProtocolSession, method: string, params: object): Promise<unknown> {
    if (!this.#sessions.has(session.id)) return Promise.reject(goneError(session));
    return new Promise((resolve, reject) => {
      const id = ++this.#lastId;
      this.#output.write(`${JSON.stringify({ id, method, params, sessionId: session.id })}\0`);
      this.#calls.set(id, { session, method, resolve, reject });
    });
  }

  #read(chunk: Buffer): void {
    let start = 0;
    for (let end = chunk.indexOf(0); end !== -1; end = chunk.indexOf(0, start)) {
      const text = Buffer.concat([...this.#unfinished, chunk.subarray(start, end)]).toString();
      this.#unfinished = [];
      start = end + 1;
      this.#receive(JSON.parse(text));
    }
    if (start < chunk.length) this.#unfinished.push(chunk.subarray(start));
  }

  #receive(message: Incoming): void {
    if (message.id === undefined) {
      if (message.method) this.#sessions.get(message.sessionId)?.dispatch(message.method, message.params);
      return;
    }
    const call = this.#calls.get(message.id);
    this.#calls.delete(message.id);
    if (message.error) call?.reject(new Error(`${call.method}: ${message.error.message}`));
    else call?.resolve(message.result);
  }
}

function goneError(session: ProtocolSession): Error {
  return new Error(session.id ? 'The window was closed.' : 'The browser that shows the windows has ended.');
}
