/*
 * Loads the models that a coding CLI offers into a signal that the choosers can follow. A load
 * first shows that it is under way, then asks the host, and stores the answer only if neither a
 * newer load nor another folder has come in between.
 */
import type { ReadonlySignal } from '@preact/signals';
import type { CodingCliId } from '@tarrowind/shared/app-records/integrations.ts';
import { bridge } from '../../../manager/frame/bridge.ts';
import { Scope } from '../../../windows/kit/scope.ts';
import { agentFolder, root } from '../../models/folder/folder-state.ts';
import { type CliCatalog, LOADING, loadedCatalog, NOT_LOADED } from './cli-models.ts';

export interface CatalogLoader {
  readonly catalog: ReadonlySignal<CliCatalog>;
  /** Starts the CLI, so it is never for a poll. The latest load wins. Never rejects. */
  load(provider: CodingCliId): Promise<void>;
}

export function catalogLoader(): CatalogLoader {
  const loads = new Scope();
  const catalog = agentFolder.state<CliCatalog>(() => ({ models: null, note: '' }));

  async function load(provider: CodingCliId): Promise<void> {
    // All three are taken before the wait, as the folder may change during it. Even a load that
    // ends below for want of a folder outdates the one before.
    const [isNewest, isSameFolder, cwd] = [loads.next(), agentFolder.ask(), root.value];
    if (!cwd) return;
    catalog.value = LOADING;
    // A failure becomes null, which ends as `NOT_LOADED` rather than as a rejection.
    const answer = await bridge.nativeAgent.localModels(cwd, provider).catch(() => null);
    if (isNewest() && isSameFolder()) catalog.value = answer ? loadedCatalog(provider, answer.models) : NOT_LOADED;
  }

  return { catalog, load };
}
