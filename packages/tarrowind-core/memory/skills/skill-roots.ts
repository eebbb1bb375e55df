/** The folders in which agents look for skills, and which agents look in each. */
import type { SkillAvailability, SkillLocation } from '@tarrowind/shared/app-records/agent-files.ts';
import { FERYL_SKILL_HOSTS, type SkillHost } from '@tarrowind/shared/memory-agents.ts';
import type { ReaderHost } from '../host-files/host-items.ts';

export interface SkillRoot {
  id: string;
  scope: SkillLocation['scope'];
  /** Below the workspace for the scope "project", else below the home folder. */
  path: string;
  hosts: readonly SkillHost[];
  /** The reader's limits hold for all folders of an owner together. */
  owner: ReaderHost;
  /** Skills may lie in folders that only group them. */
  nested?: true;
  unverified?: true;
}

const SHARED: SkillHost[] = ['codex', 'cursor', 'windsurf', 'copilot', 'gemini_cli'];
const claude = { owner: 'claude', hosts: ['claude', 'cursor', 'windsurf', 'copilot'], nested: true } as const;
const cursor = { owner: 'cursor', hosts: ['cursor'], nested: true } as const;
const windsurf = { owner: 'windsurf', hosts: ['windsurf'] } as const;
const codex = { owner: 'codex', hosts: ['codex', 'cursor'], unverified: true } as const;
const antigravity = { owner: 'antigravity', hosts: ['antigravity'], unverified: true } as const;

export const skillRoots: readonly SkillRoot[] = [
  {
    id: 'agents-project',
    scope: 'project',
    path: '.agents/skills',
    owner: 'agents',
    hosts: [...SHARED, 'antigravity'],
  },
  { id: 'agents-user', scope: 'user', path: '.agents/skills', owner: 'agents', hosts: SHARED },
  { id: 'claude-project', scope: 'project', path: '.claude/skills', ...claude },
  { id: 'claude-user', scope: 'user', path: '.claude/skills', ...claude },
  { id: 'cursor-project', scope: 'project', path: '.cursor/skills', ...cursor },
  { id: 'cursor-user', scope: 'user', path: '.cursor/skills', ...cursor },
  { id: 'windsurf-project', scope: 'project', path: '.windsurf/skills', ...windsurf },
  { id: 'windsurf-user', scope: 'user', path: '.codeium/windsurf/skills', ...windsurf },
  { id: 'devin-project', scope: 'project', path: '.devin/skills', ...windsurf },
  { id: 'devin-user', scope: 'user', path: '.config/devin/skills', ...windsurf },
  { id: 'antigravity-user', scope: 'user', path: '.gemini/antigravity/skills', ...antigravity },
  { id: 'antigravity-config-user', scope: 'user', path: '.gemini/config/skills', ...antigravity },
  { id: 'antigravity-cli-user', scope: 'user', path: '.gemini/antigravity-cli/skills', ...antigravity },
  { id: 'codex-legacy-user', scope: 'user', path: '.codex/skills', ...codex },
];

/** The agents whose availability is told. */
export const skillHosts = FERYL_SKILL_HOSTS;

/** Which agents load a skill that lies in these roots. */
export function skillAvailability(rootIds: readonly string[]): SkillAvailability {
  const loading = skillRoots.filter(({ id }) => rootIds.includes(id)).flatMap(({ hosts }) => hosts);
  return Object.fromEntries(skillHosts.map((host) => [host, loading.includes(host)])) as SkillAvailability;
}
