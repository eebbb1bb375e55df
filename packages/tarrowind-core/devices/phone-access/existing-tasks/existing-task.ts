/** The owner's own conversations with a coding agent: what the service is told of one, and what stays here. */
import type { CodingCliId } from '@tarrowind/shared/app-records/integrations.ts';

export interface ExistingTask {
  workspace_id: string;
  project_id: string;
  provider: CodingCliId;
  local_ref: string;
  title: string;
  status: 'working' | 'idle' | 'unknown';
  latest_message: string | null;
  activity_at: string;
}

/** For a conversation without a name of its own. */
export const namelessTitles: Record<CodingCliId, string> = {
  codex: 'Codex task',
  'claude-code': 'Claude Code task',
  cursor: 'Cursor chat',
};

/** What a reference stands for. It never leaves this computer. */
export interface ExistingTaskTarget {
  provider: CodingCliId;
  id: string;
  /** The real path of the conversation's working folder. */
  cwd: string;
  workspaceId: string;
}

export interface FoundTask {
  task: ExistingTask;
  target: ExistingTaskTarget;
}

/** A folder that is allowed for remote work. */
export interface TaskWorkspace {
  id: string;
  projectId: string;
  root: string;
}

/** Whether a conversation may be continued now, and in which folder. */
export type Verification = { ok: true; cwd: string } | { ok: false; reason: 'missing' | 'gone' | 'working' | 'open' };

/** Whether another program has the conversation open. */
export type OpenElsewhere = (id: string) => Promise<boolean>;
