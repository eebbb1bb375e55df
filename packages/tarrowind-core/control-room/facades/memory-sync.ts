import { isObservedWorkspace, type WorkspaceRecord } from '@tarrowind/shared/app-records/workspaces.ts';
import { SingleFlight } from '@tarrowind/shared/async/single-flight.ts';
import { buildSettings } from '@tarrowind/shared/build-settings.ts';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import { memoryFailures } from '@tarrowind/shared/failures/memory.ts';
import { isMissing } from '@tarrowind/shared/files/is-missing.ts';
import { checkoutAnswers } from '@tarrowind/shared/workspace/git-identity.ts';
import { isMatchedByClonesInside } from '../../context/workspaces/topology.ts';
import { createAccountApiClient, resolveApiBaseUrl } from '../../engine/account/account-clients.ts';
import type { TokenKeeper } from '../../engine/account/token-keeper.ts';
import { enrolledProject, knownEdition } from '../../engine/api/known-editions.ts';
import type { FerylContext } from '../../engine/core.ts';
import type { MemorySyncCoordinator } from '../../memory/coordinator/coordinator.ts';
import type { EngineServices } from '../lifecycle.ts';
import type { PrivateModeFacade } from './private-mode.ts';

type Services = Pick<EngineServices, 'workspaces' | 'memory'>;
type Mode = Pick<PrivateModeFacade, 'currentLevel'>;

interface Enrolment {
  accountId: string;
  projectId: string;
}

/** The way to memory sync, and what memory sync needs to know of the account and its folders. */
export class MemorySyncFacade {
  readonly #tokens: TokenKeeper;
  readonly #services: Services;
  readonly #mode: Mode;
  /** The screen asks for its view and its lists at once. */
  readonly #resolving = new SingleFlight<Omit<FerylContext, 'ferylRoot'> | undefined>();

  constructor(tokens: TokenKeeper, services: Services, mode: Mode) {
    this.#tokens = tokens;
    this.#services = services;
    this.#mode = mode;
  }

  get feryl(): MemorySyncCoordinator {
    const coordinator = this.#services.memory.ferylCoordinator;
    if (!coordinator) throw new Failure(memoryFailures.notRunning);
    return coordinator;
  }

  /** None without a sign-in, an enrolment, or a folder of the enrolled project. */
  async resolveFerylContext(checkout?: string): Promise<FerylContext | undefined> {
    const account = await this.#resolving.run(() => this.#resolveAccount());
    const ferylRoot = account && (await this.#latestCheckout(account, checkout));
    return ferylRoot ? { ...account, ferylRoot } : undefined;
  }

  /** Agents may have started in other checkouts. The service is not asked: that happens with every session. */
  async followCheckouts(): Promise<void> {
    const { accountId } = await this.#tokens.accountStatus();
    const projectId = accountId && enrolledProject(await knownEdition(accountId));
    if (!projectId) return;
    // Only now: each start is told once.
    const started = this.#services.workspaces.registry.takeStarts();
    // The latest at the end: it may merely have been linked.
    for (const root of [...started, undefined]) {
      const checkout = await this.#latestCheckout({ accountId, projectId }, root);
      if (checkout) this.#services.memory.ferylCoordinator?.noteCheckout(checkout);
    }
  }

  async #resolveAccount(): Promise<Omit<FerylContext, 'ferylRoot'> | undefined> {
    const { ready, accountId } = await this.#tokens.accountStatus();
    if (!ready) return undefined;
    const api = await createAccountApiClient(accountId);
    const projectId = enrolledProject(await api.ferylStatus().catch(() => knownEdition(accountId)));
    if (!projectId) return undefined;
    const webBaseUrl = siteOf(await resolveApiBaseUrl());
    return { api, accountId, projectId, webBaseUrl, pausedBy: () => this.#mode.currentLevel() };
  }

  /**
   * Where an agent last worked on the project, or the person linked it. A folder that merely holds its clones has to be
   * linked: what was noted there may be of anything.
   *
   * @param wanted comes before all others, if it is one of the project or shares the link of one
   */
  async #latestCheckout({ accountId, projectId }: Enrolment, wanted?: string): Promise<string | undefined> {
    const isWanted = ({ root, binding_root }: WorkspaceRecord) =>
      wanted ? Number([root, binding_root].includes(wanted)) : 0;
    const workspaces = this.#services.workspaces.registry
      .list()
      .filter((record) => record.account_id === accountId && record.project_id === projectId)
      .filter(isObservedWorkspace)
      .sort((a, b) => isWanted(b) - isWanted(a) || Date.parse(b.last_seen_at) - Date.parse(a.last_seen_at));
    for (const record of workspaces) {
      const folder = record.binding_root ?? record.root;
      if (!(await checkoutAnswers(folder))) continue;
      // The registry keeps a worktree for hours after it was deleted.
      if (await isMissing(folder).catch(() => false)) continue;
      if (!(await isMatchedByClonesInside(record))) return folder;
    }
    return undefined;
  }
}

/** The built-in API has a host of its own. Any other service is taken to serve its pages beside its API. */
function siteOf(apiBaseUrl: string): string | undefined {
  return apiBaseUrl === buildSettings.apiBaseUrl ? buildSettings.siteUrl : URL.parse(apiBaseUrl)?.origin;
}
