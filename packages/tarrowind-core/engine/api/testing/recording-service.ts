/*
 * Runs a real HTTP server on a free loopback port, so that a test drives the client over actual
 * connections. A request is read to its end and recorded before its answer runs, so a test finds
 * it in `requests` even when the answer hangs up or says nothing.
 */
import { once } from 'node:events';
import { createServer, type IncomingHttpHeaders, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { text } from 'node:stream/consumers';
import { parseJson } from '@tarrowind/shared/json.ts';
import { onTestFinished } from 'vitest';
import { ApiClient } from '../client.ts';
import type { ApiClientConfig } from '../requests.ts';

export interface RecordedRequest {
  /** @example "GET /plans?status=open" */
  line: string;
  headers: IncomingHttpHeaders;
  body: unknown;
}

export type Answer = (response: ServerResponse, request: RecordedRequest) => void;

/** Answers with a text as it is, and with anything else as JSON. */
export function reply(status: number, body: unknown = {}, headers: Record<string, string> = {}): Answer {
  return (response) => response.writeHead(status, headers).end(typeof body === 'string' ? body : JSON.stringify(body));
}

export const hangUp: Answer = (response) => response.destroy();
/**
 * The response is never ended, so the caller waits until its own time-out or abort.
 */
export const staySilent: Answer = () => {};

/** A server that notes every request and gives the answers in turn, the last one again and again. */
export async function recordingService(...answers: Answer[]) {
  const requests: RecordedRequest[] = [];
  const server = createServer(async (incoming, response) => {
    const line = `${incoming.method} ${incoming.url?.replace('/api/v1', '')}`;
    const request = { line, headers: incoming.headers, body: parseJson(await text(incoming)) };
    // `push` returns the new length, so the first request takes index 0. With two answers, a third
    // request finds nothing at index 2 and gets the second again; with none given, the reply is
    // 200 and `{}`.
    const answer = answers[requests.push(request) - 1] ?? answers.at(-1) ?? reply(200);
    answer(response, request);
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  // `close` alone would leave open a connection that `staySilent` holds.
  onTestFinished(() => server.close().closeAllConnections());
  const host = `127.0.0.1:${(server.address() as AddressInfo).port}`;
  return {
    host,
    requests,
    lines: () => requests.map(({ line }) => line),
    client: (config: Partial<ApiClientConfig> = {}) =>
      new ApiClient({
        baseUrl: `http://${host}/api/v1//`,
        accountId: 'own',
        getAccessToken: () => 'token',
        retryBaseDelayMs: 1,
        ...config,
      }),
  };
}
