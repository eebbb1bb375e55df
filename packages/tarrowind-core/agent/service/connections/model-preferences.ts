/** The saved models. Each holds only for the destination that its connection had when it was saved. */

import type { ModelPreference, SavedModelRef } from '@tarrowind/shared/agent/views/models.ts';
import { isRecord } from '@tarrowind/shared/json.ts';
import type { FolderIdentity } from '../../../engine/identity/folder-identity.ts';
import { endpointFingerprint } from '../../connections/approval.ts';
import { checkModelSettings, parseModelSettings } from '../../records/model-settings.ts';
import type { Folders } from '../access/folders.ts';
import type { CreditFunding } from './credit-funding.ts';
import type { Endpoints } from './endpoints.ts';

/**
 * One entry of the store holds the whole list, so each save rewrites all of it. The same name
 * serves as the key of the exclusive section in `save`.
 */
const KEY = 'model-preferences';
const MAX_PREFERENCES = 100;

interface PreferenceEntry {
  preference: ModelPreference;
  /**
   * Taken from the endpoint at the time of the save. When the endpoint's present fingerprint
   * differs, the entry stays in the store but is neither listed nor returned as a saved
   * preference.
   */
  fingerprint: string;
}

export class ModelPreferences {
  readonly #folders: Folders;
  readonly #endpoints: Endpoints;
  readonly #credit: CreditFunding;

  constructor(folders: Folders, endpoints: Endpoints, credit: CreditFunding) {
    this.#folders = folders;
    this.#endpoints = endpoints;
    this.#credit = credit;
  }

  /**
   * Every failure ends in the one error at the bottom: an unreadable store, an endpoint that is
   * not approved, a model that was not saved, a changed destination, or settings that no longer
   * pass the check.
   */
  async savedPreference(identity: FolderIdentity, wanted: SavedModelRef): Promise<ModelPreference> {
    try {
      const entry = (await this.#entries(identity)).find((one) => isOf(wanted, one));
      const { endpoint } = await this.#endpoints.endpoint(identity, wanted.endpointId);
      // Without an entry the left side is undefined, which equals no fingerprint, so the code
      // falls through to the error. The settings are checked again because they are about to be
      // used with the endpoint as it is now.
      if (entry?.fingerprint === endpointFingerprint(endpoint)) return checkModelSettings(entry.preference, endpoint);
    } catch {}
    throw new Error('The saved model needs configuration or renewed endpoint approval');
  }

  /** The names of the models that are saved on a connection. */
  async modelsOn(identity: FolderIdentity, endpointId: string): Promise<string[]> {
    // Fingerprints are not compared here, so models that were saved for an earlier destination of
    // the same connection are included.
    const preferences = (await this.#entries(identity)).map(({ preference }) => preference);
    return preferences.filter((one) => one.endpointId === endpointId).map(({ model }) => model.model);
  }

  async list(request: unknown): Promise<{ preferences: ModelPreference[] }> {
    const [{ identity }] = await this.#endpoints.open(request);
    const entries = await this.#entries(identity);
    const ids = new Set(entries.map(({ preference }) => preference.endpointId));
    // Each connection is looked up once, however many models it has. A lookup that fails must not
    // fail the list: it only leaves out the models of that connection, which `Promise.all` would
    // not allow.
    const lookups = await Promise.allSettled([...ids].map((id) => this.#endpoints.endpoint(identity, id)));
    const approved = lookups.flatMap((one) =>
      one.status === 'fulfilled' ? endpointFingerprint(one.value.endpoint) : [],
    );
    return {
      preferences: entries
        .filter(({ fingerprint }) => approved.includes(fingerprint))
        .map(({ preference }) => preference),
    };
  }

  async save(request: unknown): Promise<{ saved: true }> {
    const [folder, { preference: asked }] = await this.#endpoints.open(request);
    if (!isRecord(asked) || typeof asked.endpointId !== 'string') throw new Error('Invalid model settings');
    const { endpoint } = await this.#endpoints.endpoint(folder.identity, asked.endpointId);
    // A funded endpoint must also pass the admission for credit, asked here for this one model
    // with its budget, before anything is stored.
    if (endpoint.funding) {
      const { model, budget, localOnly } = parseModelSettings(asked);
      await this.#credit.creditAdmission(folder.identity, { models: [{ model }], budget, localOnly });
    }
    const preference = checkModelSettings(asked, endpoint);
    // The admission may have taken a while, so the approval is confirmed once more before the
    // write.
    await this.#endpoints.recheck(folder, endpoint, 'Model settings approval changed');

    // The list is read inside the exclusive section. Were it read before, two saves at once could
    // start from the same list, and the later write would drop the model of the earlier one.
    await folder.store.exclusive(KEY, async () => {
      const replaced = { endpointId: endpoint.id, model: preference.model.model };
      const others = (await this.#entries(folder.identity)).filter((entry) => !isOf(replaced, entry));
      // The entry being replaced is already taken out. With 100 saved, saving one of them again
      // leaves 99 others and passes, while a new model finds 100 and is refused.
      if (others.length >= MAX_PREFERENCES) throw new Error('Model settings limit reached');
      await folder.store.write(KEY, [...others, { preference, fingerprint: endpointFingerprint(endpoint) }]);
    });
    return { saved: true };
  }

  async #entries(identity: FolderIdentity): Promise<PreferenceEntry[]> {
    return (await this.#folders.store(identity).read<PreferenceEntry[]>(KEY)) ?? [];
  }
}

function isOf({ endpointId, model }: SavedModelRef, { preference }: PreferenceEntry): boolean {
  return preference.endpointId === endpointId && preference.model.model === model;
}
