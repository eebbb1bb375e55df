/** The plugin's MCP server, in lines of JSON-RPC. It has one tool, and lives until its agent hangs up. */
import { createInterface } from 'node:readline';
import { tarrowindStatus } from '@tarrowind/shared/control-socket/calls.ts';
import { isRecord, parseJson } from '@tarrowind/shared/json.ts';
import { reportPresence } from './presence.ts';
import { release } from './release.ts';

/** The app forgets a server that has been silent for 45 seconds. */
const REPORT_EVERY_MS = 15_000;
const STATUS_TOOL = {
  name: 'vextal_status',
  description: 'Says whether Tarrowind is running and signed in.',
  inputSchema: { type: 'object', properties: {} },
};

/**
 * Gives the part of a JSON-RPC reply that differs, either `result` or `error`; the loop below adds
 * the version and the id. The codes are the standard's own: -32601 for an unknown method, -32602
 * for wrong parameters.
 */
async function answer(method: unknown, params: Record<string, unknown>): Promise<object> {
  switch (method) {
    case 'initialize': {
      await reportPresence('mcp');
      const serverInfo = { name: 'vextal', version: release.version };
      // Repeats the protocol version that the agent asked for, so the server never turns one down.
      return { result: { protocolVersion: params.protocolVersion, capabilities: { tools: {} }, serverInfo } };
    }
    case 'ping':
      return { result: {} };
    case 'tools/list':
      return { result: { tools: [STATUS_TOOL] } };
    case 'tools/call':
      if (params.name !== STATUS_TOOL.name) return { error: { code: -32602, message: 'Unknown tool' } };
      return { result: { content: [{ type: 'text', text: await statusSentence() }] } };
    default:
      return { error: { code: -32601, message: 'Method not found' } };
  }
}

async function statusSentence(): Promise<string> {
  const status = await tarrowindStatus();
  if (!status) return 'Tarrowind is not running.';
  return `Tarrowind ${status.daemon_version} is running and ${status.auth.state === 'ok' ? '' : 'not '}signed in.`;
}

// Without `unref` the timer would keep the process alive after the agent has closed the input.
setInterval(() => reportPresence('mcp'), REPORT_EVERY_MS).unref();
for await (const line of createInterface(process.stdin)) {
  const message = parseJson(line);
  // A message without an id is a notification, which JSON-RPC leaves unanswered. Requests are
  // answered one at a time, in the order of their lines.
  if (!isRecord(message) || message.id === undefined) continue;
  const reply = await answer(message.method, isRecord(message.params) ? message.params : {});
  console.log(JSON.stringify({ jsonrpc: '2.0', id: message.id, ...reply }));
}
// Reached only when the input has ended.
await reportPresence('mcp', 'end');
