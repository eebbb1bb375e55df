import type { Wire } from './client.ts';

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
    await fetch(this.#url, { headers: { ...this.#headers, accept: 'text/event-stream' } });
    return this;
  }

  async call(name: string, input: object, _meta?: object): Promise<string> {
    const { content } = await this.#ask('tools/call', { name, arguments: input, _meta });
    return content.map((part: Wire) => part.text).join('\n');
  }

  async #ask(method: string, params: object): Promise<Wire> {
    const reply = await this.#post({ id: this.#nextId++, method, params });
    if (!reply.ok) throw new Error(`the tool server answered ${reply.status}`);
    const { result, error } = await reply.json();
    if (error) throw new Error(error.message);
    return result;
  }

  #post(message: object): Promise<Response> {
    return fetch(this.#url, {
      method: 'POST',
      headers: { ...this.#headers, 'content-type': 'application/json', accept: 'application/json, text/event-stream' },
      body: JSON.stringify({ jsonrpc: '2.0', ...message }),
    });
  }
}
