/** The tool methods of the Model Context Protocol, as JSON-RPC. */
import { fieldsOf, isRecord } from '@tarrowind/shared/json.ts';
import type { ModelTool } from '../../run-loop/tool.ts';
import { TOOL_READS_ONLY } from './connection.ts';
import type { ToolCalls } from './tool-calls.ts';

const PROTOCOL_VERSIONS = ['2024-11-05', '2025-03-26', '2025-06-18', '2025-11-25'];
const USUAL_PROTOCOL_VERSION = '2025-06-18';
const MAX_ID_LENGTH = 120;

/** The one answer to every failure, so that the CLI learns nothing of tools, permissions or limits from it. */
const FAILURE = { code: -32603, message: 'Task memory request unavailable or invalid.' };

export interface ToolServer {
  tools: readonly ModelTool[];
  calls: ToolCalls;
  checkPermission(): Promise<void>;
  onFailure(method: string, error: unknown): void;
}

/** The answer to one message, or nothing for a notification. Never fails. */
export async function answerMessage(server: ToolServer, message: unknown): Promise<object | undefined> {
  if (!isRecord(message) || message.jsonrpc !== '2.0' || typeof message.method !== 'string') return failure(null);
  const { id, method, params } = message;
  if (id === undefined) return undefined;
  if (!isRequestId(id)) return failure(null);
  try {
    const result = await resultOf(server, id, method, fieldsOf(params));
    return result ? { jsonrpc: '2.0', id, result } : failure(id);
  } catch (error) {
    server.onFailure('request', error);
    return failure(id);
  }
}

const failure = (id: string | number | null) => ({ jsonrpc: '2.0', id, error: FAILURE });

function isRequestId(id: unknown): id is string | number {
  return typeof id === 'string' ? id.length <= MAX_ID_LENGTH : Number.isSafeInteger(id);
}

/** Only a call needs the permission: that may wait for the service, and no agent waits for long to be greeted. */
async function resultOf(server: ToolServer, id: string | number, method: string, params: Record<string, unknown>) {
  switch (method) {
    case 'initialize':
      return {
        protocolVersion: PROTOCOL_VERSIONS.find((known) => known === params.protocolVersion) ?? USUAL_PROTOCOL_VERSION,
        capabilities: { tools: {} },
        serverInfo: { name: 'vextal-task', version: '1.0.0' },
      };
    case 'ping':
      return {};
    case 'tools/list':
      return { tools: server.tools.map(published) };
    case 'tools/call': {
      await server.checkPermission();
      const result = await server.calls.call(id, params);
      await server.checkPermission();
      return result;
    }
    default:
      return undefined;
  }
}

function published({ name, description, inputSchema }: ModelTool) {
  const annotations = { readOnlyHint: TOOL_READS_ONLY.get(name), destructiveHint: false, openWorldHint: false };
  return { name, description, inputSchema: asPlainObjectSchema(inputSchema), annotations };
}

/**
 * Claude Code silently drops a tool whose schema offers alternatives at its top. So these become one object with the
 * members of them all; the tool's own validation still decides what passes.
 */
function asPlainObjectSchema(schema: Record<string, unknown>): Record<string, unknown> {
  const { oneOf, anyOf, ...common } = schema;
  const alternatives = [oneOf, anyOf].flat().filter(isRecord);
  if (alternatives.length === 0) return schema;

  const forms = new Map<string, Map<string, unknown>>();
  for (const { properties } of [common, ...alternatives]) {
    for (const [name, form] of Object.entries(fieldsOf(properties))) {
      forms.set(name, (forms.get(name) ?? new Map()).set(JSON.stringify(form), form));
    }
  }
  const merged = (all: unknown[]) => (all.length > 1 ? { anyOf: all } : all[0]);
  const requires = (name: string, { required }: Record<string, unknown>) =>
    Array.isArray(required) && required.includes(name);
  return {
    ...common,
    type: 'object',
    properties: Object.fromEntries(forms.entries().map(([name, all]) => [name, merged([...all.values()])])),
    required: [...forms.keys()].filter(
      (name) => requires(name, common) || alternatives.every((one) => requires(name, one)),
    ),
  };
}
