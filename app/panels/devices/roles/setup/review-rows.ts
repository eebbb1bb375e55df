/** What a role would be allowed, in words. */
import type { RoleReviewView } from '@tarrowind/core/devices/requests/roles.ts';
import type { DeviceRecord } from '@tarrowind/core/devices/requests/table.ts';

/**
 * RoleReview uses the name as the key of its row, so no two rows of a review may share one.
 */
type ReviewRow = [name: string, value: string];

const CHILD_TASKS =
  'May request up to eight child tasks on a different paired computer and wait for their results. You must review each exact agent, task and return message in your paired browser. No unattended delegation, files, or worker export. Existing model or subscription costs still apply; child usage is recorded separately.';
/**
 * The eight here is the same total that CHILD_TASKS names, not a further eight, so the two texts
 * have to change together.
 */
const SAME_HOST_CHILDREN =
  'May also request another saved agent on this computer, up to the same total of eight children. Each task and returned result still needs review in your paired browser. Available capacity and each agent’s limits apply; coding agents cannot use the same folder at once.';
const AGENT_CHAT =
  'May exchange messages with other active, approved roles in this Flow. Conversations with registered workers use server-readable text; paired-computer conversations remain encrypted. Messages cannot grant permissions or start tasks.';

/**
 * The rows appear on screen in this order. In the first, empty parts are dropped: provider openai
 * with model heron and no effort reads "openai · heron", and without a model it says "provider
 * default" in its place.
 */
export function reviewRows(review: RoleReviewView, devices: DeviceRecord[]): ReviewRow[] {
  // The review knows its controller only by id. The label comes from the device list, and the id
  // itself is shown if the device is not in it.
  const { deviceId } = review.peer;
  return [
    ['Run with', [review.provider, review.model || 'provider default', review.effort].filter(Boolean).join(' · ')],
    ['Role', `${review.personaName} · revision ${review.personaRevision}`],
    [
      'Access',
      'Until you remove access. This project and agent stay remembered. Changed permissions need a new review.',
    ],
    ['Child tasks', review.reviewedChildren ? CHILD_TASKS : 'Off'],
    ['Children on this computer', review.reviewedSameHostChildren ? SAME_HOST_CHILDREN : 'Off'],
    ['Agent conversations', review.agentChat ? AGENT_CHAT : 'Off'],
    ['Folder', review.folder],
    ['Controller', devices.find((device) => device.deviceId === deviceId)?.label ?? deviceId],
    ['Memory', review.memoryWrites ? 'Read and save project memories' : 'Read only'],
    ...(review.modelPolicy ? modelRows(review.modelPolicy) : []),
  ];
}

/**
 * These rows follow the general ones only when the review has a model policy. Token counts are
 * grouped for the reader's locale, so 500000 reads "500,000" in English, while dollar amounts are
 * printed as they are, so 2.5 reads "$2.5".
 */
function modelRows({ budget, ...policy }: NonNullable<RoleReviewView['modelPolicy']>): ReviewRow[] {
  return [
    ['Connection', `${policy.kind === 'local' ? 'Local inference' : 'Direct API'} · ${policy.destination}`],
    [
      'Task limits',
      `${budget.maxTurns} turns · ${budget.maxTokens.toLocaleString()} tokens · $${budget.maxCostUsd} estimated model cost`,
    ],
    [
      'Model limits',
      `${policy.contextWindow.toLocaleString()} context · ${policy.maxOutputTokens.toLocaleString()} output tokens`,
    ],
    ['Requested API effort', policy.reasoningEffort ?? 'Provider default'],
    [
      'Saved token rates',
      `$${policy.inputUsdPerMillion} input / $${policy.outputUsdPerMillion} output per million tokens`,
    ],
  ];
}

/**
 * Depends on the same model policy as the extra rows, so the limits shown there and the text about
 * them appear together. Without a policy the text says that no caps can be guaranteed.
 */
export function explanationOf({ modelPolicy }: RoleReviewView): string {
  return modelPolicy
    ? 'This approval declares that this model supports tools at these limits. Uses your personal connection. The endpoint address and model names are saved to your Vextal account for remote routing; credentials stay on this computer. Estimates exclude subscriptions, hardware and invoices. Tasks appear under this agent in Tarrowind. Preparing a coding folder, editing files and running agent commands each require a separate task approval. Required tests run against that coding folder with the reviewed test unchanged. Changed connection or model settings require a new review.'
    : 'Uses your provider sign-in and subscription. Token and spending caps cannot be guaranteed for CLI tasks.';
}
