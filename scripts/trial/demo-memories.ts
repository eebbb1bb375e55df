import { existsSync } from 'node:fs';
import { dirname } from 'node:path';
import { claudeMemoryFolder, writeAgentHomes } from '@tarrowind/stand-ins/agents/homes/agent-homes.ts';
import { writeWorkspacePlansAndSkills } from '@tarrowind/stand-ins/agents/homes/workspace.ts';

/** A few memories, plans and skills about a checkout. Only once: what is moved or deleted in a trial stays so. */
export function ensureDemoMemories(home: string, root: string): void {
  if (existsSync(dirname(claudeMemoryFolder(home, root)))) return;
  writeAgentHomes({ home, root });
  writeWorkspacePlansAndSkills(root);
}
