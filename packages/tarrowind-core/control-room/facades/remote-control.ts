/*
 * Keeps the stored list of folders open to phone access, and tells for each registered folder
 * whether it qualifies. Reading combines the settings, the signed-in account and the registry's
 * records. Switching runs through a queue, checks the folder, writes the new list, nudges the
 * worker and answers the status read afresh. The status and the switch share one eligibility
 * function, so they judge a folder alike.
 */
import type { RemoteControlEligibility, RemoteControlStatus } from '@tarrowind/shared/app-records/remote-control.ts';
import type { WorkspaceRecord } from '@tarrowind/shared/app-records/workspaces.ts';
import { SerialQueue } from '@tarrowind/shared/async/serial-queue.ts';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import { projectFailures } from '@tarrowind/shared/failures/projects.ts';
import { realFolder } from '@tarrowind/shared/workspace/chosen-folder.ts';
import { readRemoteControlSettings, writeRemoteControlSettings } from '../../devices/phone-access/settings.ts';
import type { TokenKeeper } from '../../engine/account/token-keeper.ts';
import type { EngineServices } from '../lifecycle.ts';

/** Switches phone access on and off, folder by folder. */
export class RemoteControlFacade {
  readonly #tokens: TokenKeeper;
  readonly #services: EngineServices;
  readonly #changes = new SerialQueue();

  constructor(tokens: TokenKeeper, services: EngineServices) {
    this.#tokens = tokens;
    this.#services = services;
  }

  async getRemoteControlSettings(): Promise<RemoteControlStatus> {
    const [settings, { accountId }] = await Promise.all([readRemoteControlSettings(), this.#tokens.accountStatus()]);
    const available = this.#services.devices.remoteControl !== undefined;
    const workspace_eligibility = this.#records().map((record) => ({
      root: record.root,
      state: remoteControlEligibility(available, accountId, record),
    }));
    return { ...settings, available, workspace_eligibility };
  }

  /** A folder is stored by its real path, and switched off by the stored one: it need not exist any more for that. */
  setRemoteControlWorkspace(folder: string, enabled: boolean): Promise<RemoteControlStatus> {
    // Each change reads the whole list and writes it back. Two that overlapped would start from
    // the same list, and the later write would lose the other's folder.
    return this.#changes.run(async () => {
      const { remoteControl } = this.#services.devices;
      // Only switching on needs the worker; a folder can be switched off without it.
      if (enabled && !remoteControl) throw new Failure(projectFailures.phoneUnavailable);
      const { workspace_roots: stored } = await readRemoteControlSettings();
      const roots = enabled ? [...stored, await this.#eligibleRoot(folder)] : stored.filter((root) => root !== folder);
      // The main switch follows the list: taking out the only stored folder writes an empty list
      // and `enabled: false`.
      await writeRemoteControlSettings({ enabled: roots.length > 0, workspace_roots: roots });
      // The switch does not wait for the service.
      void remoteControl?.tick();
      return this.getRemoteControlSettings();
    });
  }

  async #eligibleRoot(folder: string): Promise<string> {
    const { accountId } = await this.#tokens.accountStatus();
    if (!accountId) throw new Failure(projectFailures.phoneSignedOut);
    const root = await realFolder(folder);
    const record = this.#records().find((candidate) => candidate.root === root);
    // Checked ahead of the general test below, which would otherwise tell the user to link a
    // folder that is already linked under another account.
    if (record?.account_id && record.account_id !== accountId) {
      throw new Failure(projectFailures.phoneOtherAccount);
    }
    // `true` stands for the worker, whose presence the caller has already checked.
    if (!record || remoteControlEligibility(true, accountId, record) !== 'ready') {
      throw new Failure(projectFailures.phoneNeedsLink);
    }
    return root;
  }

  #records(): WorkspaceRecord[] {
    return this.#services.workspaces.registry.list();
  }
}

/**
 * The first obstacle in this order is the answer. A signed-out user with a conflicting folder gets
 * `sign-in-required`, and sees the conflict only after signing in.
 */
function remoteControlEligibility(
  hasWorker: boolean,
  signedInAccount: string | undefined,
  record: WorkspaceRecord,
): RemoteControlEligibility {
  if (!hasWorker) return 'build-unavailable';
  if (!signedInAccount) return 'sign-in-required';
  if (record.hazard !== 'none') return 'project-conflict';
  if (!record.explicitly_bound || !record.project_id || !record.account_id) return 'project-required';
  return record.account_id === signedInAccount ? 'ready' : 'account-scope-unavailable';
}
