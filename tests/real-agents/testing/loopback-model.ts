/** A model on loopback that both agents can ask, and that answers every request with one word. */
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { homedir } from 'node:os';
import { text } from 'node:stream/consumers';
import { writeFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import { onTestFinished } from 'vitest';

export const ANSWER = 'Noted.';

const usage = { input_tokens: 1, output_tokens: 1 };
const FOR_CLAUDE_CODE = [
  {
    type: 'message_start',
    message: { id: 'msg_1', type: 'message', role: 'assistant', model: 'loopback', content: [], usage },
  },
  { type: 'content_block_start', index: 0, content_block: { type: 'text', text: '' } },
  { type: 'content_block_delta', index: 0, delta: { type: 'text_delta', text: ANSWER } },
  { type: 'content_block_stop', index: 0 },
  { type: 'message_delta', delta: { stop_reason: 'end_turn' }, usage },
  { type: 'message_stop' },
];
const item = { type: 'message', id: 'msg_1', role: 'assistant', content: [{ type: 'output_text', text: ANSWER }] };
const FOR_CODEX = [
  { type: 'response.created', response: { id: 'resp_1' } },
  { type: 'response.output_item.done', output_index: 0, item },
  { type: 'response.completed', response: { id: 'resp_1', usage: { ...usage, total_tokens: 2 } } },
];

/**
 * Signs both agents of the test's home in to it, with a made-up key, and gives the bodies of their requests as they
 * arrive. Each answer waits for `beforeAnswer`, so that a test can look while the agent is at work.
 */
export async function startLoopbackModel(beforeAnswer: () => Promise<unknown>): Promise<string[]> {
  const requests: string[] = [];
  const server = createServer(async (request, response) => {
    const path = request.url?.split('?')[0] ?? '';
    const events = { '/v1/messages': FOR_CLAUDE_CODE, '/v1/responses': FOR_CODEX }[path];
    if (request.method !== 'POST' || !events) return void response.writeHead(404).end();
    requests.push(await text(request));
    await beforeAnswer();
    response.writeHead(200, { 'content-type': 'text/event-stream' });
    response.end(events.map((event) => `event: ${event.type}\ndata: ${JSON.stringify(event)}\n\n`).join(''));
  });
  // Codex tries a WebSocket first, and this answer makes it use HTTP at once.
  server.on('upgrade', (_, socket) => socket.end('HTTP/1.1 426 Upgrade Required\r\ncontent-length: 0\r\n\r\n'));
  onTestFinished(() => void server.close().closeAllConnections());
  await once(server.listen(0, '127.0.0.1'), 'listening');

  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  writeFiles(homedir(), {
    '.claude/settings.json': JSON.stringify({ env: { ANTHROPIC_BASE_URL: address, ANTHROPIC_API_KEY: 'made-up' } }),
    '.codex/config.toml': `openai_base_url = "${address}/v1"\n`,
    '.codex/auth.json': JSON.stringify({ OPENAI_API_KEY: 'made-up' }),
  });
  return requests;
}
