/** The one connection that is paid with the workspace's credits: whether it is offered, agreed to and fit for a task. */

import { AgentRefusal } from '@tarrowind/shared/agent/agent-refusal.ts';
import { parseOrRefuse, StrictUuid } from '@tarrowind/shared/agent/fields.ts';
import type { ListedEndpoint, ModelSpec, RunBudget } from '@tarrowind/shared/agent/views/models.ts';
import { closed } from '@tarrowind/shared/contracts/fields.ts';
import { z } from 'zod';
import type { FolderIdentity } from '../../../engine/identity/folder-identity.ts';
import { endpointFingerprint } from '../../connections/approval.ts';
import type { EndpointEntry } from '../../connections/registry.ts';
import {
  type CreditCatalogue,
  creditEndpoint,
  creditMaxOutputTokens,
  creditMaxRunCapUsd,
  parseCreditCatalogue,
  samePrice,
} from '../../credit/catalogue.ts';
import type { Folders } from '../access/folders.ts';
import type { LocalApprovals } from '../access/local-approvals.ts';

const CONSENT_KEY = 'credit-funding-consent';
/**
 * A stored consent of another version no longer holds, so a new number here makes users agree
 * again.
 */
const CONSENT_VERSION = 1;
const ConsentRequest = closed({ cwd: z.string(), localIntentId: StrictUuid });

/**
 * The stored form of the agreement. It names both account and subject, because it binds only the
 * user who gave it.
 */
interface CreditConsent {
  version: number;
  accountId: string;
  subject: string;
  consentedAt: string;
}

/** What a run's request, or a saved model, asks for. */
export interface CreditChoice {
  models: { model: ModelSpec }[];
  budget: RunBudget;
  localOnly?: boolean;
  routingMode?: string;
}

/**
 * Route, offer and consent differ in how they say no: the offer returns undefined where credits do
 * not apply, while the others throw a coded refusal. The route rests on the stored consent and the
 * admission on the catalogue; a caller that needs both has to ask both.
 */
export class CreditFunding {
  readonly enabled: boolean;
  readonly #folders: Folders;
  readonly #approvals: LocalApprovals;

  constructor(folders: Folders, approvals: LocalApprovals, enabled: boolean) {
    this.enabled = enabled;
    this.#folders = folders;
    this.#approvals = approvals;
  }

  /** The user's agreement is its approval. */
  async creditRoute(identity: FolderIdentity): Promise<EndpointEntry> {
    // The enabled switch is not read here: Endpoints.endpoint comes this way only after isReserved
    // has found credits switched on.
    if (!identity.creditGateway) throw new AgentRefusal('NATIVE_CREDIT_UNAVAILABLE');
    if (identity.captureMode === 'private') throw new AgentRefusal('NATIVE_CREDIT_PRIVATE');
    const approvedAt = await this.#creditConsented(identity);
    if (!approvedAt) throw new AgentRefusal('NATIVE_CREDIT_CONSENT');
    const endpoint = creditEndpoint(identity.creditGateway);
    // Built anew from the identity's present gateway on each call, so nothing of it is kept in the
    // registry. The time of the consent serves as the time of approval.
    return {
      endpoint,
      approval: { accountId: identity.accountId, fingerprint: endpointFingerprint(endpoint), approvedAt },
    };
  }

  /** Passes only one listed model, at its listed prices and under a cost limit. */
  async creditAdmission(
    identity: FolderIdentity,
    { models, budget, localOnly, routingMode }: CreditChoice,
  ): Promise<void> {
    if (localOnly) throw new AgentRefusal('NATIVE_CREDIT_LOCAL_ONLY');
    // No model, several models or any routing mode leave this undefined, which fails the provider
    // test below.
    const model = models.length === 1 && routingMode === undefined ? models[0]?.model : undefined;
    // Zero does not mean unlimited: a limit of 0 is refused, and one exactly at the cap passes.
    const isCapped = budget.maxCostUsd > 0 && budget.maxCostUsd <= creditMaxRunCapUsd;
    const isAnthropic = model?.provider === 'anthropic' && model.protocol === 'anthropic-messages';
    if (!isAnthropic || !isCapped || model.maxOutputTokens > creditMaxOutputTokens)
      throw new AgentRefusal('NATIVE_CREDIT_REQUEST');

    // Read only after the checks that need no network, so a request that is wrong in itself costs
    // no call to the service.
    const catalogue = await readCatalogue(identity);
    if (catalogue.accessMode !== 'credits') throw new AgentRefusal('NATIVE_CREDIT_MODE');
    const listed = catalogue.models.find(({ id }) => id === model.model);
    // A model missing from the catalogue fails here too, and gets the same refusal as a wrong
    // price.
    const isAsListed =
      listed &&
      samePrice(model.inputUsdPerMillion, listed.inputUsdPerMillion) &&
      samePrice(model.outputUsdPerMillion, listed.outputUsdPerMillion);
    if (!isAsListed) throw new AgentRefusal('NATIVE_CREDIT_REQUEST');
  }

  /**
   * A failed catalogue read rejects rather than giving undefined; listEndpoints catches it. An
   * offer without consent is still listed, with approved set to false.
   */
  async offer(identity: FolderIdentity): Promise<ListedEndpoint | undefined> {
    if (!this.enabled || !identity.creditGateway || identity.captureMode === 'private') return undefined;
    const { accessMode, models } = await readCatalogue(identity);
    if (accessMode !== 'credits' || models.length === 0) return undefined;
    const consented = (await this.#creditConsented(identity)) !== undefined;
    return { ...creditEndpoint(identity.creditGateway, { consented, models }), approved: consented };
  }

  async consent(request: unknown): Promise<{ consented: true; version: number }> {
    const { cwd, localIntentId } = parseOrRefuse(ConsentRequest, request, 'Invalid credit funding consent');
    const folder = await this.#folders.open(cwd);
    const { accountId, subject, creditGateway, captureMode } = folder.identity;
    if (!this.enabled || !creditGateway) throw new AgentRefusal('NATIVE_CREDIT_UNAVAILABLE');
    // Consumed only once credits are known to be available here, but before the test for private
    // mode.
    this.#approvals.consumeLocalIntent(localIntentId, folder);
    if (captureMode === 'private') throw new AgentRefusal('NATIVE_CREDIT_PRIVATE');
    // The last step before the write: if it throws, no consent is stored.
    await folder.check();
    const consent: CreditConsent = {
      version: CONSENT_VERSION,
      accountId,
      subject,
      consentedAt: new Date().toISOString(),
    };
    await folder.store.write(CONSENT_KEY, consent);
    return { consented: true, version: CONSENT_VERSION };
  }

  async #creditConsented(identity: FolderIdentity): Promise<string | undefined> {
    const consent = await this.#folders.store(identity).read<CreditConsent>(CONSENT_KEY);
    // With nothing stored the first comparison already fails, so no consent and an outdated one
    // both give undefined.
    const holds =
      consent?.version === CONSENT_VERSION &&
      consent.accountId === identity.accountId &&
      consent.subject === identity.subject;
    return holds ? consent.consentedAt : undefined;
  }
}

/**
 * Nothing is cached, so a changed price or access mode counts from the next call.
 */
async function readCatalogue(identity: FolderIdentity): Promise<CreditCatalogue> {
  return parseCreditCatalogue(await identity.request('/agent/models', undefined, 'GET'));
}
