/** The whole model form as one record, and the record that follows from each thing that the user does. */

import type {
  EndpointModel,
  ListedEndpoint,
  ModelEndpoint,
  ModelPreference,
} from '@tarrowind/shared/agent/views/models.ts';
import { localModelBases } from '@tarrowind/shared/build-settings.ts';
import type { ReasoningEffort } from '@tarrowind/shared/contracts/workflows/model-settings.ts';
import { modelProtocols } from '@tarrowind/shared/model-protocols.ts';
import { creditFunded, creditListedModel } from '../../task-answer/credit.ts';
import { reportedLength } from './model-facts.ts';
import { PRESETS, type PresetKey, presetOf } from './presets.ts';

export interface ConnectionEntries
  extends Pick<ModelEndpoint, 'name' | 'baseUrl' | 'protocol' | 'kind' | 'privateNetwork' | 'localInference'> {
  noKey: boolean;
}

export type NumberEntry =
  'maxCostUsd' | 'maxTokens' | 'maxOutputTokens' | 'maxTurns' | 'contextWindow' | 'inputPrice' | 'outputPrice';

/** Numbers are kept as they were typed. */
export interface ModelEntries extends Record<NumberEntry, string> {
  model: string;
  /** Empty for the provider's default. */
  effort: ReasoningEffort | '';
  localOnly: boolean;
}

export interface FormDraft extends ConnectionEntries, ModelEntries {
  /** As it was last listed or checked. Undefined for "New connection…". */
  connection: ListedEndpoint | undefined;
  preset: PresetKey | 'custom';
  /** The HTTP box was ticked by a preset, for that preset's address only, and not by the user. */
  presetAllowsHttp: boolean;
  /** The context window is the server's figure and follows the model, until the user types one. */
  contextPrefilled: boolean;
  detailsOpen: boolean;
  limitsOpen: boolean;
}

/** The form for a saved model, or for a new one. */
export function draftOf(saved?: ModelPreference, connection?: ListedEndpoint): FormDraft {
  return withModelFacts({
    ...connectionPart(connection),
    model: saved?.model.model ?? '',
    maxCostUsd: String(saved?.budget.maxCostUsd ?? 1),
    maxTokens: String(saved?.budget.maxTokens ?? 32_000),
    maxOutputTokens: String(saved?.model.maxOutputTokens ?? 2_048),
    maxTurns: String(saved?.budget.maxTurns ?? 8),
    contextWindow: String(saved?.model.contextWindow ?? ''),
    contextPrefilled: false,
    effort: saved?.model.reasoningEffort ?? '',
    inputPrice: String(saved?.model.inputUsdPerMillion ?? ''),
    outputPrice: String(saved?.model.outputUsdPerMillion ?? ''),
    localOnly: saved?.localOnly ?? false,
    limitsOpen: !saved,
  });
}

export function withConnection(draft: FormDraft, connection: ListedEndpoint | undefined): FormDraft {
  const next = { ...draft, ...connectionPart(connection) };
  // The prices listed for credits are not the rates of the next connection, and no provider's are those of a free one.
  if (creditFunded(draft.connection) || (isFree(next) && !isFree(draft))) next.inputPrice = next.outputPrice = '';
  if (creditFunded(connection)) next.localOnly = false;
  return withModelFacts(withFittingPrices(withFittingEffort(next), draft));
}

/** A preset always starts a new connection, so an approved one is never changed by choosing it. */
export function withPreset(draft: FormDraft, preset: PresetKey | 'custom'): FormDraft {
  if (preset === 'custom') {
    const privateNetwork = draft.privateNetwork && !draft.presetAllowsHttp;
    return withFittingPrices({ ...draft, preset, presetAllowsHttp: false, privateNetwork }, draft);
  }
  const { local, ...entries } = PRESETS[preset];
  const price = local ? '0' : '';
  return withFittingEffort({
    ...draft,
    ...connectionPart(undefined),
    ...entries,
    preset,
    noKey: local,
    privateNetwork: local,
    presetAllowsHttp: local,
    localOnly: false,
    model: '',
    inputPrice: price,
    outputPrice: price,
    contextWindow: draft.contextPrefilled ? '' : draft.contextWindow,
    limitsOpen: true,
  });
}

export function withConnectionEdit(draft: FormDraft, edit: Partial<ConnectionEntries>): FormDraft {
  const base = 'baseUrl' in edit && draft.presetAllowsHttp ? withPreset(draft, 'custom') : draft;
  const presetAllowsHttp = base.presetAllowsHttp && !('privateNetwork' in edit);
  return withFittingPrices(withFittingEffort({ ...base, ...edit, presetAllowsHttp }), draft);
}

export function withModelEdit(draft: FormDraft, edit: Partial<ModelEntries>): FormDraft {
  const next = { ...draft, ...edit };
  // Not filled in again here, or the field could never be emptied to type another figure.
  if ('contextWindow' in edit) return { ...next, contextPrefilled: false };
  return 'model' in edit ? withModelFacts(next) : next;
}

/** After a check that has listed the connection's models. */
export function withCheckedConnection(draft: FormDraft, connection: ListedEndpoint): FormDraft {
  const only = connection.models.length === 1 ? connection.models[0] : undefined;
  return withModelFacts({ ...draft, connection, model: draft.model || (only?.id ?? '') });
}

/** Whether something was typed that the connection does not have. */
export function isEdited(draft: FormDraft): boolean {
  const listed = entriesOf(draft.connection);
  const typed = { ...draft, name: draft.name.trim(), baseUrl: asApproved(draft.baseUrl) };
  return Object.entries(listed).some(([name, value]) => typed[name as keyof ConnectionEntries] !== value);
}

/** The connection, if it was approved as it stands in the form. Only such a one may be used from there. */
export function approvedConnection(draft: FormDraft): ListedEndpoint | undefined {
  return draft.connection?.approved && !isEdited(draft) ? draft.connection : undefined;
}

export function recordedModel({ connection, model }: FormDraft): EndpointModel | undefined {
  return connection?.models.find(({ id }) => id === model.trim());
}

function entriesOf(connection: ListedEndpoint | undefined): ConnectionEntries {
  return {
    name: connection?.name ?? '',
    baseUrl: connection?.baseUrl ?? '',
    protocol: connection?.protocol ?? 'openai-chat',
    kind: connection?.kind ?? 'provider',
    privateNetwork: connection?.privateNetwork ?? false,
    localInference: connection?.localInference ?? false,
    noKey: connection?.auth === 'none',
  };
}

function connectionPart(connection: ListedEndpoint | undefined) {
  return {
    connection,
    ...entriesOf(connection),
    preset: (connection && presetOf(connection)) ?? 'custom',
    presetAllowsHttp: false,
    // Paying with credits has nothing to review.
    detailsOpen: !connection?.approved && !creditFunded(connection),
  } as const;
}

function withFittingEffort(draft: FormDraft): FormDraft {
  return modelProtocols[draft.protocol].takesEffort ? draft : { ...draft, effort: '' };
}

/** A free server brings a price of zero along, but no zero passes to the next connection. What else was typed stays. */
function withFittingPrices(draft: FormDraft, before: FormDraft): FormDraft {
  const isNext = before.connection && before.connection.id !== draft.connection?.id;
  if (!isNext && isFree(draft) === isFree(before)) return draft;
  const fitting = (price: string) => (Number(price) ? price : isFree(draft) ? '0' : '');
  return { ...draft, inputPrice: fitting(draft.inputPrice), outputPrice: fitting(draft.outputPrice) };
}

/** An approval drops spaces, and slashes at the end. */
function asApproved(baseUrl: string): string {
  return baseUrl.trim().replace(/\/+$/, '');
}

/**
 * A model server of one's own, like those of the local presets. Who charges for a model asks for a key, but a gateway
 * holds that itself. So other software is free only where the search finds it, or if the person says that all runs there.
 */
function isFree({ kind, baseUrl, noKey, privateNetwork, localInference }: ConnectionEntries): boolean {
  const isWhereFound = asApproved(baseUrl) === localModelBases.other;
  const mayBeGateway = kind === 'openai-compatible' && !isWhereFound && !localInference;
  return kind !== 'provider' && !mayBeGateway && noKey && privateNetwork;
}

/** Fills in what the connection knows of the model: its context window and, for credits, its prices. */
function withModelFacts(draft: FormDraft): FormDraft {
  const next = { ...draft };
  if (creditFunded(draft.connection)) {
    const offer = creditListedModel(draft.connection, draft.model.trim());
    next.inputPrice = String(offer?.inputUsdPerMillion ?? '');
    next.outputPrice = String(offer?.outputUsdPerMillion ?? '');
  }
  if (draft.contextPrefilled || !draft.contextWindow) {
    const length = reportedLength(recordedModel(draft));
    next.contextWindow = String(length ?? '');
    next.contextPrefilled = length !== undefined;
  }
  return next;
}
