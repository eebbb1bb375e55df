/** A project's agents as a peer sees them, and the change of one in two steps: a review, and then its saving. */
import { randomUUID } from 'node:crypto';
import type { LocalAgentDefinition } from '@tarrowind/shared/agent/views/agents.ts';
import { parseLocalAgentDefinition } from '../../../agent/records/local-agent.ts';
import { type DeviceIdentity, sameDeviceIdentity } from '../../sealed/identity.ts';
import { remoteRefusal } from '../remote-refusal.ts';
import { configurationsOf } from '../workflow-statuses.ts';
import type { InputOf, PeerActionContext } from './action.ts';

const REVIEWS = 'remote-reviews';
const MAX_REVIEWS = 64;
const REVIEW_LIFE_MS = 300_000;
const NOTICE =
  'This agent uses its signed-in provider or approved model connection. Project context and shared memories may be sent to that provider and use its billing. CLI agents can edit this project under normal permissions. Remember saves verified notes after successful tasks. Additional permissions require review.';

interface SettingsReview {
  reviewId: string;
  agent: LocalAgentDefinition;
  /** The remote project's id, and its revision then. */
  project: string;
  revision: string;
  sender: DeviceIdentity;
  expiresAt: number;
  used?: true;
}

export async function agentCatalogue({ agent: { handlers }, roles, project: { cwd } }: PeerActionContext) {
  const [list, { preferences }, features] = await Promise.all([
    handlers['agent.local.list']({ cwd }),
    handlers['agent.preferences.get']({ cwd }),
    handlers['agent.local.features']({ cwd }).catch(() => undefined),
  ]);
  return {
    ...list,
    features: features?.features ?? [],
    featuresState: features ? 'available' : 'unavailable',
    apiEffortOverride: true,
    taskRead: true,
    ...(roles && { roleSetup: true }),
    models: preferences.map(({ endpointId, model: { model, protocol, reasoningEffort } }) => ({
      endpointId,
      model,
      protocol,
      reasoningEffort,
    })),
  };
}

/**
 * Stores the parsed definition under a new id. `saveAgent` later saves this stored copy and takes
 * only `reviewId` from the peer, so what is saved is what was reviewed.
 */
export async function prepareAgent(context: PeerActionContext, input: InputOf<'prepare'>) {
  const { access, project, now } = context;
  const agent = parseLocalAgentDefinition(input.agent);
  const reviews = await pendingReviews(context);
  // Counts the unexpired reviews in the session's store, used ones too. With 64 of them the next
  // one is refused until one expires.
  if (reviews.length >= MAX_REVIEWS)
    throw remoteRefusal('Too many settings reviews are pending. Wait briefly and try again.');
  const shown = { reviewId: randomUUID(), agent, expiresAt: now() + REVIEW_LIFE_MS };
  // Project id, revision and sender are stored but not shown; `saveAgent` compares them. As
  // `reviews` is already filtered, this write also drops the expired ones.
  await access.session.store.write(REVIEWS, [
    ...reviews,
    { ...shown, project: project.id, revision: project.revision, sender: access.sender },
  ]);
  return { ...shown, project: project.name, folder: project.folder, notice: NOTICE };
}

/** The peer's confirmation of its review stands for the user's word on this computer. */
export async function saveAgent(context: PeerActionContext, { reviewId }: InputOf<'save'>) {
  const { agent, access, project } = context;
  const { cwd } = project;
  const reviews = await pendingReviews(context);
  const review = reviews.find((other) => other.reviewId === reviewId);
  // An expired review is already filtered out and so counts as missing. A project whose revision
  // has changed since the review needs a new one, and only the device that asked for the review
  // can confirm it.
  if (
    !review ||
    review.used ||
    review.project !== project.id ||
    review.revision !== project.revision ||
    !sameDeviceIdentity(review.sender, access.sender)
  ) {
    throw remoteRefusal('This approval expired or changed. Review the agent again.');
  }
  // Tested before the review is marked as used, so after this refusal the same review still works
  // once the role is disabled, if it has not expired.
  if (await servesRole(context, review.agent.id)) {
    throw remoteRefusal(
      'Stop and disable this agent’s Workflow role before changing its saved settings, or choose a separate agent.',
    );
  }
  // `review` is an element of `reviews`, so the write below stores the mark. It is stored before
  // the saving: if a later step fails, the peer needs a new review, and no review is saved twice.
  review.used = true;
  await access.session.store.write(REVIEWS, reviews);
  await access.recheck(project);
  const intentId = await agent.approvals.createLocalIntent(cwd);
  // Checked again because the project may have changed while the intent was being created.
  await access.recheck(project);
  return agent.handlers['agent.local.save']({ cwd, agent: review.agent, intentId });
}

async function pendingReviews({ access, now }: PeerActionContext): Promise<SettingsReview[]> {
  // A store without reviews gives an empty list. A review made when `now()` is 1,000,000 expires
  // at 1,300,000 and is already gone at exactly that time.
  return ((await access.session.store.read<SettingsReview[]>(REVIEWS)) ?? []).filter(
    ({ expiresAt }) => expiresAt > now(),
  );
}

/**
 * False when there are no roles. If their status can't be read, the error passes through and the
 * save stops, with the review still unused.
 */
async function servesRole({ roles, project }: PeerActionContext, agentId: string): Promise<boolean> {
  const status = await roles?.status(project.cwd);
  return (
    status !== undefined &&
    [...configurationsOf(status), ...(status.roles ?? [])].some((role) => role.agentId === agentId)
  );
}
