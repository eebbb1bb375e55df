/** What a coding CLI is told of its run's tool server. */

/** The server's name in every CLI. */
export const TASK_MEMORY_SERVER = 'vextal_task';

/** The tools that a bridge can offer, and whether each only reads. */
export const TOOL_READS_ONLY: ReadonlyMap<string, boolean> = new Map([
  ['return_workflow_file', false],
  ['read_workflow_page', true],
  ['vextal_search', true],
  ['get_document', true],
  ['write_memory', false],
  ['list_agents', true],
  ['read_channel', true],
  ['send_message', false],
  ['ask_agent', false],
  ['list_worker_agents', true],
  ['read_worker_channel', true],
  ['send_worker_message', false],
  ['list_native_child_agents', true],
  ['delegate_native_task', false],
]);

export interface TaskMemoryConnection {
  url: string;
  /** The bearer token, as 64 hexadecimal digits. */
  token: string;
  tools: string[];
}

/** All three values end up in a CLI's arguments or settings, so nothing but their plain forms may pass. */
export function checkTaskMemoryConnection({ url, token, tools }: TaskMemoryConnection): void {
  const isValid =
    /^http:\/\/127\.0\.0\.1:\d+\/mcp$/.test(url) &&
    URL.canParse(url) &&
    /^[0-9a-f]{64}$/.test(token) &&
    tools.length > 0 &&
    new Set(tools).size === tools.length &&
    tools.every((name) => TOOL_READS_ONLY.has(name));
  if (!isValid) throw new Error('Invalid task memory connection');
}
