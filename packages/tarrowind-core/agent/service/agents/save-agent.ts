/*
 * Saves one agent into a folder's list after settling whether the user has to approve it. The
 * request is parsed and the folder opened first; the rest runs as one job admitted by the queue.
 * In that job `#approve` deals with memory and CLI use, the saved model is looked up, and the
 * whole list is written back with this agent at the end. A token from `LocalApprovals` serves one
 * save, while the CLI consent it leads to stays in the folder's store for later ones.
 */
import { AgentRefusal } from '@tarrowind/shared/agent/agent-refusal.ts';
import { codedError } from '@tarrowind/shared/agent/errors.ts';
import { optional, parseOrRefuse } from '@tarrowind/shared/agent/fields.ts';
import type { LocalAgentDefinition } from '@tarrowind/shared/agent/views/agents.ts';
import { z } from 'zod';
import { sameRecord } from '../../records/digests.ts';
import type { Folder } from '../access/folders.ts';
import type { Ground } from '../access/ground.ts';
import type { LocalApprovals } from '../access/local-approvals.ts';
import type { ModelConnections } from '../connections/model-connections.ts';
import { agentTable, anyFolder } from '../requests/table.ts';
import { hasCliConsent, localDefinitions, MAX_AGENTS, writeCliConsent } from './saved-agents.ts';

/** The intent comes from the shell, never from a page. */
const SaveRequest = agentTable.saveLocalAgent.takes.extend({
  ...anyFolder,
  intentId: optional(z.string()),
  /** The user has switched memory on, which is no word on the use of a CLI. */
  onlyMemory: optional(z.boolean()),
});
type SaveRequest = z.output<typeof SaveRequest>;

/** Saves an agent. What gives it more power, writing memory or using a CLI's sign-in, needs the user's word. */
export class AgentSaver {
  readonly #ground: Ground;
  readonly #approvals: LocalApprovals;
  readonly #connections: ModelConnections;

  constructor(ground: Ground, approvals: LocalApprovals, connections: ModelConnections) {
    this.#ground = ground;
    this.#approvals = approvals;
    this.#connections = connections;
  }

  async saveLocal(request: unknown): Promise<{ saved: true; agent: LocalAgentDefinition }> {
    const asked = parseOrRefuse(SaveRequest, request, 'Invalid local agent definition');
    const { agent } = asked;
    const folder = await this.#ground.folders.open(asked.cwd);
    // Reading and writing the list belong in the same job: a save that had read it before another
    // one wrote would drop that other agent again.
    return this.#ground.queue.admitted(async () => {
      await folder.check();
      const agents = await localDefinitions(folder);
      const others = agents.filter(({ id }) => id !== agent.id);
      const saved = agents.find(({ id }) => id === agent.id);
      await this.#approve(folder, asked, saved);

      // Or an agent whose connection is gone could not even be paused.
      const isOnlyPaused = agent.paused && saved !== undefined && sameRecord(saved.defaultModel, agent.defaultModel);
      // A new agent saved as paused, or a pause that also changes the model, still has its
      // preference looked up.
      if (agent.defaultModel && !isOnlyPaused)
        await this.#connections.savedPreference(folder.identity, agent.defaultModel);
      // Only the others count: with 32 saved, an edit finds 31 and passes, while a new agent finds
      // 32 and is refused.
      if (others.length >= MAX_AGENTS) throw new Error('Local agent limit reached');

      await folder.check();
      await folder.store.write(folder.scope, [...others, agent]);
      await folder.check();
      return { saved: true, agent };
    });
  }

  async #approve(
    folder: Folder,
    { agent, intentId, onlyMemory }: SaveRequest,
    saved: LocalAgentDefinition | undefined,
  ): Promise<void> {
    const { policy } = this.#ground;
    const { loginAccountId } = folder.identity;
    // Also true for a new agent, as `saved` is then undefined. One that could already write memory
    // is not asked about again.
    const gainsMemory = agent.memoryMode === 'read-write' && saved?.memoryMode !== 'read-write';
    if (gainsMemory) {
      if (!intentId)
        throw codedError(
          'NATIVE_MEMORY_APPROVAL',
          'Allow this agent to save project memory in its local settings first.',
        );
      this.#approvals.consumeLocalIntent(intentId, folder);
      // The policy judges the identity from a new check, not the one from when the folder was
      // opened.
      policy.assertCapturePolicy(await folder.check(), true);
    }

    const provider = agent.execution?.provider;
    if (!provider) return;
    policy.assertCliPolicy(await folder.check());
    // Both must hold, so moving from codex to cursor and back needs approval each time, as does an
    // agent approved under another login.
    if (saved?.execution?.provider === provider && (await hasCliConsent(folder, agent, loginAccountId))) return;
    if (!intentId || onlyMemory)
      throw new AgentRefusal(
        'NATIVE_CLI_APPROVAL',
        'Approve use of this CLI and its signed-in profile before saving this agent.',
      );
    // The user's word on the CLI covers the memory too.
    if (!gainsMemory) this.#approvals.consumeLocalIntent(intentId, folder);
    await folder.check();
    // Written before the list, so a failure between the two leaves a consent without its saved
    // agent rather than a newly saved CLI agent without consent.
    await writeCliConsent(folder, agent.id, provider, loginAccountId);
  }
}
