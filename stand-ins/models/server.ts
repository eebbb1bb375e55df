/** A model server on this computer that speaks every protocol. A model's name is its play. */
import { createServer } from 'node:http';
import type { WireProtocol } from '@tarrowind/shared/contracts/workflows/model-settings.ts';
import { answerWith } from '../service/http/exchange.ts';
import { LoopbackPort } from '../service/http/loopback-port.ts';
import { type Call, json, type Reply } from '../service/http/route.ts';
import type { Asked } from './conversation.ts';
import { generateImage } from './images.ts';
import { describeModels, isForGemini, type ServerKind } from './model-lists.ts';
import { perform } from './perform.ts';
import { allPlays } from './plays/all-plays.ts';
import { anthropicMessages } from './protocols/anthropic-messages.ts';
import { googleGemini } from './protocols/google-gemini.ts';
import { openaiChat } from './protocols/openai-chat.ts';
import { openaiResponses } from './protocols/openai-responses.ts';
import type { Protocol } from './protocols/protocol.ts';
import type { Play } from './reply.ts';

export interface ModelServerOptions {
  kind?: ServerKind;
  /** Without one it takes any or none, as local servers do. */
  key?: string;
  /** In place of its own. */
  plays?: Record<string, Play>;
  /** How many older models its lists name before the plays. */
  retiredModels?: number;
  port?: number;
}

export interface ModelRequest extends Pick<Call, 'method' | 'path' | 'query' | 'headers' | 'body'> {
  /** The body as it was sent. */
  text: string;
}

export interface ModelServer {
  port: number;
  /** Without a path. */
  url: string;
  /** Everything that arrived, oldest first. */
  requests: ModelRequest[];
  /** The model calls among them that came as far as a play, in the same words for every protocol. */
  asked: Asked[];
  connections: number;
  close(): Promise<void>;
}

const PROTOCOLS: Record<WireProtocol, Protocol> = {
  'anthropic-messages': anthropicMessages,
  'openai-responses': openaiResponses,
  'openai-chat': openaiChat,
  'google-gemini': googleGemini,
};
const KEEP_ALIVE_MS = 75_000;
/** A trial may run for days. */
const KEPT_REQUESTS = 1000;

export async function serveModels(options: ModelServerOptions = {}): Promise<ModelServer> {
  const { kind = 'provider', key, plays = allPlays, retiredModels = 0 } = options;
  const names = [...Array.from({ length: retiredModels }, (_, index) => `retired-${index}`), ...Object.keys(plays)];
  const playOf = (asked: Asked) => {
    keep(server.asked, asked);
    return Object.hasOwn(plays, asked.model) ? plays[asked.model] : undefined;
  };

  const answer = async (call: Call): Promise<Reply> => {
    const { method, path, query, headers, body } = call;
    keep(server.requests, { method, path, query, headers, body, text: call.bytes.toString() });
    const protocol = method === 'POST' ? Object.values(PROTOCOLS).find((one) => one.path.test(path)) : undefined;
    if (key && !keysOf(call).includes(key)) return wrongKey(call);
    if (protocol) return perform(protocol, call, playOf);
    if (method === 'POST' && path.endsWith(':generateContent')) return generateImage(call);
    const described = describeModels(kind, names, call);
    return described ? json(described) : json(openaiChat.errorBody(404, `There is no ${method} ${path}.`), 404);
  };

  const http = createServer({ keepAliveTimeout: KEEP_ALIVE_MS }, answerWith(answer));
  const port = new LoopbackPort(options.port ?? 0, (socket) => {
    server.connections++;
    http.emit('connection', socket);
  });
  await port.open();
  const url = `http://127.0.0.1:${port.number}`;
  const server: ModelServer = {
    port: port.number,
    url,
    requests: [],
    asked: [],
    connections: 0,
    close: () => port.close(),
  };
  return server;
}

function keep<Item>(list: Item[], item: Item): void {
  if (list.push(item) > KEPT_REQUESTS) list.shift();
}

/** Each provider looks only into its own headers. */
function keysOf(call: Call): unknown[] {
  const { headers } = call;
  if (isForGemini(call)) return [headers['x-goog-api-key']];
  const bearer = /^Bearer (.+)/.exec(headers.authorization ?? '')?.[1];
  return headers['anthropic-version'] ? [headers['x-api-key'], bearer] : [bearer];
}

/** As real providers do, it quotes the key that it was given. */
function wrongKey(call: Call): Reply {
  const message = `Incorrect API key provided: ${keysOf(call).find(Boolean) ?? 'none'}`;
  if (isForGemini(call)) {
    const details = [{ '@type': 'type.googleapis.com/google.rpc.ErrorInfo', reason: 'API_KEY_INVALID' }];
    return json({ error: { code: 400, message, status: 'INVALID_ARGUMENT', details } }, 400);
  }
  return json((call.headers['anthropic-version'] ? anthropicMessages : openaiChat).errorBody(401, message), 401);
}
