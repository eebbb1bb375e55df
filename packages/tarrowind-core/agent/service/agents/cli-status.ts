/** Whether each coding CLI can take a task now. */

import { parseOrRefuse } from '@tarrowind/shared/agent/fields.ts';
import type { CliStatus } from '@tarrowind/shared/agent/views/agents.ts';
import type { CodingCliId } from '@tarrowind/shared/app-records/integrations.ts';
import { codingCliIds } from '@tarrowind/shared/coding-agents.ts';
import { firstUnits } from '@tarrowind/shared/text/cut-text.ts';
import type { AgentCliLocator } from '../../cli/locator/locator.ts';
import type { Folders } from '../access/folders.ts';
import { agentTable, anyFolder } from '../requests/table.ts';

/** The window refuses a whole list for one longer message. */
const MAX_MESSAGE_LENGTH = 500;
const RuntimesRequest = agentTable.localRuntimes.takes.extend(anyFolder);
const LIST_REUSE_MS = 15_000;
const HELD_REUSE_MS = 15 * 60_000;

/** A workflow role has a stage at hand, or none, or is held until its setup is as approved. */
export type RoleNeed = 'working' | 'idle' | 'held';

export class CliStatuses {
  readonly #locator: AgentCliLocator;
  readonly #folders: Folders;

  constructor(locator: AgentCliLocator, folders: Folders) {
    this.#locator = locator;
    this.#folders = folders;
  }

  /** Asks the CLI. For starts and saves. */
  cliStatus(provider: CodingCliId): Promise<CliStatus> {
    return this.#status(provider, 0);
  }

  /** For lists, which are asked for every other second. A sign-in that a task saw refused shows at once. */
  recentCliStatus(provider: CodingCliId): Promise<CliStatus> {
    return this.#status(provider, LIST_REUSE_MS);
  }

  /**
   * Roles without a stage ask all day. For them, a CLI that was ready when last asked is not started again; for a role that
   * is held, any other is only now and then.
   */
  async cliStatusForRole(provider: CodingCliId, need: RoleNeed): Promise<CliStatus> {
    if (need === 'working') return this.recentCliStatus(provider);
    const last = await this.#status(provider, Infinity);
    return last.state === 'ready' ? last : this.#status(provider, need === 'held' ? HELD_REUSE_MS : LIST_REUSE_MS);
  }

  async cliRuntimes(request: unknown): Promise<{ runtimes: CliStatus[] }> {
    const { cwd, recheck } = parseOrRefuse(RuntimesRequest, request, 'Invalid CLI readiness request');
    const folder = await this.#folders.open(cwd);
    if (recheck) this.#locator.forgetSignInRefusal(recheck);
    const runtimes = await Promise.all(codingCliIds.map((provider) => this.cliStatus(provider)));
    await folder.check();
    return { runtimes };
  }

  async #status(provider: CodingCliId, maxAgeMs: number): Promise<CliStatus> {
    const status = await this.#locator.status(provider, maxAgeMs);
    return { ...status, message: firstUnits(status.message, MAX_MESSAGE_LENGTH) };
  }
}
