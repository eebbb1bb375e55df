import { join, sep } from 'node:path';
import type {
  IntegrationHostId,
  IntegrationInspection,
  IntegrationPlan,
} from '@tarrowind/shared/app-records/integrations.ts';
import { errorMessage } from '@tarrowind/shared/errors.ts';
import { UNEXPLAINED } from '@tarrowind/shared/failures/app.ts';
import { agentFailures } from '@tarrowind/shared/failures/plugins.ts';
import { isSameOrInside } from '@tarrowind/shared/files/paths.ts';
import { realpathOrResolved } from '@tarrowind/shared/files/real-path.ts';
import { telling, toldOf } from '../failures.ts';

/** Where a path ends in a refusal: with the text, with its brackets or quotes, or where the next clause begins. */
const REST_OF_PATH = /^.*?(?=[;:] |[)']|$)/m;
const AGENT_FOLDERS = { 'claude-code': '.claude', codex: '.codex', cursor: '.cursor', antigravity: '.gemini' };
/** What is wrong in it is not the user's to mend. */
const OWN_FOLDER = '.config/vextal';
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
  return async (cause) => telling((await findPath(errorMessage(cause), home)) ? heldUp : blocked)(cause);
}

/** Most plans are refused for other reasons than a file. */
export async function withPlanAttention(plan: IntegrationPlan, home: string): Promise<IntegrationPlan> {
  const { hostId, sentence = UNEXPLAINED, blockedReason } = plan;
  const { blocked, busy } = agentFailures[hostId];
  if (!blockedReason || sentence === busy) return plan;
  const attentionPath = (await findPath(blockedReason, home)) ?? folderToLookInto(plan, home);
  if (!attentionPath || isSameOrInside(attentionPath, join(home, OWN_FOLDER))) return plan;
  return { ...plan, attentionPath, sentence: sentence === UNEXPLAINED ? blocked : sentence };
}

/** For the agents whose inspections do not know it: where the sentence speaks of the path, there has to be one. */
export async function withInspectionAttention(
  inspection: IntegrationInspection,
  home: string,
): Promise<IntegrationInspection> {
  const folder = folderToLookInto(inspection, home);
  if (inspection.attentionPath || !folder) return inspection;
  return { ...inspection, attentionPath: (await findPath(inspection.inspectionError ?? '', home)) ?? folder };
}

function folderToLookInto(
  { hostId, sentence }: Pick<IntegrationInspection, 'hostId' | 'sentence'>,
  home: string,
): string | undefined {
  const { blocked, heldUp } = agentFailures[hostId];
  return sentence === blocked || sentence === heldUp ? join(home, AGENT_FOLDERS[hostId]) : undefined;
}

async function findPath(refusal: string, home: string): Promise<string | undefined> {
  for (const root of [await realpathOrResolved(home), home]) {
    const [, rest] = refusal.split(root + sep);
    if (rest) return join(root, REST_OF_PATH.exec(rest)?.[0] ?? '');
  }
  const named = FROM_HOME.exec(refusal)?.[0];
  return named && join(home, named);
}
