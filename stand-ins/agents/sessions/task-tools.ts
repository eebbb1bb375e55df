import { connect } from 'node:net';
import { text } from 'node:stream/consumers';
import type { Wire } from './client.ts';

interface Reply {
  status: number;
  body: string;
}

/** The client of the run's own tool server, "vextal_task". */
export class TaskTools {
  names: string[] = [];
  readonly #url: string;
  readonly #headers: Record<string, string>;
  #nextId = 0;

  constructor(url: string, headers: Record<string, string>) {
    this.#url = url;
    this.#headers = headers;
  }

  async connect(protocolVersion = '2025-06-18'): Promise<this> {
    await this.#ask('initialize', {
      protocolVersion,
      capabilities: {},
      clientInfo: { name: 'stand-in', version: '1' },
    });
    await this.#post({ method: 'notifications/initialized' });
    this.names = (await this.#ask('tools/list', {})).tools.map((tool: Wire) => tool.name);
    return this;
  }

  /** Claude Code also tries a newer greeting and a stream of events, and does without either. */
  async connectAsClaudeCode(): Promise<this> {
    await this.#post({ id: 'discover-1', method: 'server/discover', params: {} });
    await this.connect('2025-11-25');
    await this.#request('GET', { accept: 'text/event-stream' });
    return this;
  }

  async call(name: string, input: object, _meta?: object): Promise<string> {
    const { content } = await this.#ask('tools/call', { name, arguments: input, _meta });
    return content.map((part: Wire) => part.text).join('\n');
  }

  async #ask(method: string, params: object): Promise<Wire> {
    const { status, body } = await this.#post({ id: this.#nextId++, method, params });
    if (status !== 200) throw new Error(`the tool server answered ${status}`);
    const { result, error } = JSON.parse(body);
    if (error) throw new Error(error.message);
    return result;
  }

  #post(message: object): Promise<Reply> {
    const types = { 'content-type': 'application/json', accept: 'application/json, text/event-stream' };
    return this.#request('POST', types, JSON.stringify({ jsonrpc: '2.0', ...message }));
  }

  /** Not by `fetch`: to load it takes this program longer than all else that it does. */
  async #request(method: string, types: Record<string, string>, content = ''): Promise<Reply> {
    const { host, hostname, port, pathname, search } = new URL(this.#url);
    const headers = { ...this.#headers, ...types, host, 'content-length': Buffer.byteLength(content) };
    const lines = Object.entries(headers).map(([name, value]) => `${name}: ${value}\r\n`);
    const connection = connect(Number(port), hostname);
    // By this version a server sends its answer whole, and then hangs up.
    connection.write(`${method} ${pathname}${search} HTTP/1.0\r\n${lines.join('')}\r\n${content}`);
    const [head = '', body = ''] = (await text(connection)).split('\r\n\r\n');
    return { status: Number(head.split(' ')[1]), body };
  }
}
