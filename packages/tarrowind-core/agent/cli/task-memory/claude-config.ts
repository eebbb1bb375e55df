/** Claude Code learns of the run's tool server from a file: in an argument, every process list would show the token. */
import { randomUUID } from 'node:crypto';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { makeFolder } from '@tarrowind/shared/files/disk.ts';
import { removeTree } from '@tarrowind/shared/files/removing/remove-tree.ts';
import { writeNewFile } from '@tarrowind/shared/files/writing/write-new-file.ts';
import { checkTaskMemoryConnection, TASK_MEMORY_SERVER, type TaskMemoryConnection } from './connection.ts';

/** As long as Codex is given. Left to itself, Claude Code gives a call up after a minute. */
const TOOL_CALL_LIMIT_MS = 120_000;

export interface McpConfigFile {
  file: string;
  remove(): Promise<void>;
}

export async function writeMcpConfig(connection: TaskMemoryConnection, parent = tmpdir()): Promise<McpConfigFile> {
  checkTaskMemoryConnection(connection);
  const folder = join(parent, `vextal-task-${randomUUID()}`);
  const file = join(folder, 'mcp.json');
  const remove = () => removeTree(folder);
  const server = {
    type: 'http',
    url: connection.url,
    headers: { Authorization: `Bearer ${connection.token}` },
    timeout: TOOL_CALL_LIMIT_MS,
  };
  try {
    await makeFolder(folder);
    await writeNewFile(file, JSON.stringify({ mcpServers: { [TASK_MEMORY_SERVER]: server } }));
    return { file, remove };
  } catch (cause) {
    await remove().catch(() => {});
    throw new Error('Task memory tools could not be prepared on this computer.', { cause });
  }
}
