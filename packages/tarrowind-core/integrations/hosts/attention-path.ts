import { basename, join, sep } from 'node:path';
import type {
  IntegrationHostId,
  IntegrationInspection,
  IntegrationPlan,
} from '@tarrowind/shared/app-records/integrations.ts';
import { codingAgentNames } from '@tarrowind/shared/coding-agents.ts';
import { errorMessage } from '@tarrowind/shared/errors.ts';
import { appFailures, UNEXPLAINED } from '@tarrowind/shared/failures/app.ts';
import { agentFailures, agentFolderOutside } from '@tarrowind/shared/failures/plugins.ts';
import { linkStatus } from '@tarrowind/shared/files/link-status.ts';
import { realpathOrResolved } from '@tarrowind/shared/files/real-path.ts';
import { telling, toldOf } from '../failures.ts';

/** Where a path ends in a refusal: with the text, with its brackets or quotes, or where the next clause begins. */
const REST_OF_PATH = /^.*?(?=[;:] |[)']|$)/m;
const AGENT_FOLDERS = { 'claude-code': '.claude', codex: '.codex', cursor: '.cursor', antigravity: '.gemini' };
/** What is wrong in it is not the user's to mend. */
const OWN_FOLDER = join(sep, '.config', 'vextal');
const FROM_HOME = /(?<=[ (])\.(?:cursor|gemini|local)\/[^\s;:)]*/;

/** The path that is in an inspection's way, unless a command of the agent's only has to end. */
export async function attentionFor(
  hostId: IntegrationHostId,
  failure: unknown,
  home: string,
  folder: string,
): Promise<Pick<IntegrationInspection, 'attentionPath'>> {
  if (toldOf(failure) === agentFailures[hostId].busy) return {};
  return { attentionPath: await attentionPathOf(errorMessage(failure), home, folder) };
}

/**
 * The path that keeps an agent blocked: the first below the home that the refusal names, else the folder that was being
 * read. The windows never show a failure's own text, and without the path nobody could put it right.
 */
export async function attentionPathOf(refusal: string, home: string, folder: string): Promise<string> {
  return (await findPath(refusal, home)) ?? join(home, folder);
}

/** For `catch` around the end of an earlier change: what was edited meanwhile has to go, if it can be named. */
export function tellingWhatHoldsUp(hostId: IntegrationHostId, home: string): (cause: unknown) => Promise<never> {
  const { heldUp, blocked } = agentFailures[hostId];
  return async (cause) => {
    const path = await findPath(errorMessage(cause), home);
    return telling(path && !isWholeFolder(hostId, path) ? heldUp : blocked)(cause);
  };
}

/** It is only ever to be checked, never to be moved out of the way. */
const isWholeFolder = (hostId: IntegrationHostId, path: string) => basename(path) === AGENT_FOLDERS[hostId];

/** Most plans are refused for other reasons than a file. */
export async function withPlanAttention(plan: IntegrationPlan, home: string): Promise<IntegrationPlan> {
  const { hostId, sentence = UNEXPLAINED, blockedReason } = plan;
  const isAboutNoFile = sentence === agentFailures[hostId].busy || sentence === appFailures.diskFull;
  if (!blockedReason || plan.attentionPath || isAboutNoFile) return plan;
  const attentionPath = await whatToLookAt({ hostId, sentence }, blockedReason, home);
  if (!attentionPath || attentionPath.includes(OWN_FOLDER)) return plan;
  const told = sentence === UNEXPLAINED ? agentFailures[hostId].blocked : sentence;
  return tellingOfLink({ ...plan, attentionPath, sentence: told });
}

/** For the agents whose inspections do not know it: where the sentence speaks of the path, there has to be one. */
export async function withInspectionAttention(
  inspection: IntegrationInspection,
  home: string,
): Promise<IntegrationInspection> {
  const { hostId, sentence, inspectionError = '' } = inspection;
  const { blocked, heldUp } = agentFailures[hostId];
  if (inspection.attentionPath || (sentence !== blocked && sentence !== heldUp)) return tellingOfLink(inspection);
  const attentionPath = await whatToLookAt(inspection, inspectionError, home);
  return { ...inspection, ...(attentionPath && { attentionPath }) };
}

/** Cursor and Antigravity are refused while a link stands for their folder, whose path alone tells nobody why. */
async function tellingOfLink<T extends IntegrationPlan | IntegrationInspection>(record: T): Promise<T> {
  const { hostId, attentionPath: path } = record;
  if ((hostId !== 'cursor' && hostId !== 'antigravity') || !path || !isWholeFolder(hostId, path)) return record;
  if (!(await linkStatus(path))?.isSymbolicLink()) return record;
  const place = AGENT_FOLDERS[hostId];
  return { ...record, sentence: agentFolderOutside.of({ agent: codingAgentNames[hostId], place }) };
}

async function whatToLookAt(
  { hostId, sentence }: Pick<IntegrationInspection, 'hostId' | 'sentence'>,
  refusal: string,
  home: string,
): Promise<string | undefined> {
  const isToBeChecked = sentence === agentFailures[hostId].blocked;
  return (await findPath(refusal, home)) ?? (isToBeChecked ? join(home, AGENT_FOLDERS[hostId]) : undefined);
}

async function findPath(refusal: string, home: string): Promise<string | undefined> {
  for (const root of [await realpathOrResolved(home), home]) {
    const [, rest] = refusal.split(root + sep);
    if (rest) return join(root, REST_OF_PATH.exec(rest)?.[0] ?? '');
  }
  const named = FROM_HOME.exec(refusal)?.[0];
  return named && join(home, named);
}
