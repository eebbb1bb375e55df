/*
 * Fills the run with what the agents' files hold: memories by host, then plans and skills where
 * these are enabled. Each host has its own `try`, so one that fails leaves the others to be read.
 */
import { memoryHosts } from '@tarrowind/shared/memory-agents.ts';
import { readClaudeSettings } from '../agents/claude/settings.ts';
import { readAllPlans, readHostMemory } from '../agents/read-agents.ts';
import { readSkills } from '../skills/read-skills.ts';
import { addError, type Run } from './run-record.ts';

/** Every agent's memories are read, included or not, so that its row can count them. A failure costs only its part. */
export async function readSources(run: Run): Promise<void> {
  const { home, ferylRoot: root } = run.options;
  const { hosts, plansEnabled, skillsEnabled } = run.state;
  const includeGlobal = hosts.codex?.includeGlobal === true;

  for (const host of memoryHosts) {
    try {
      run.memories.set(host, await readHostMemory(host, { home, root, includeGlobal }));
    } catch (error) {
      // An empty result stands in, so each host still has an entry in the map, and its note
      // carries the sentence that `addError` put in the report.
      const nothing = { flags: [], items: [], files: [], skipped: [], sources: [], experimental: false, counts: {} };
      const notes = [`Reading failed: ${addError(run, `${host} memory`, error)}`];
      run.memories.set(host, { ...nothing, host, kind: 'memory', status: 'needs_attention', notes });
    }
  }
  try {
    if (plansEnabled) {
      // Unreadable settings count as none, and the plans are read all the same.
      const settings = await readClaudeSettings(home, root).catch(() => undefined);
      run.planReads = await readAllPlans(home, root, settings);
    }
  } catch (error) {
    addError(run, 'plans', error);
  }
  try {
    if (skillsEnabled) run.skills = await readSkills(home, root);
  } catch (error) {
    addError(run, 'skills', error);
  }
}
