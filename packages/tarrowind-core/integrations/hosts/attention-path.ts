/** The file or folder that a card or a dialog shows under “Needs attention”. */
import { basename, join, sep } from 'node:path';
import type {
  IntegrationHostId,
  IntegrationInspection,
  IntegrationPlan,
} from '@tarrowind/shared/app-records/integrations.ts';
import { codingAgentNames } from '@tarrowind/shared/coding-agents.ts';
import { appFailures, UNEXPLAINED } from '@tarrowind/shared/failures/app.ts';
import { agentFailures, agentFolderLinked } from '@tarrowind/shared/failures/plugins.ts';
import type { Sentence } from '@tarrowind/shared/failures/sentence.ts';
import { linkStatus } from '@tarrowind/shared/files/link-status.ts';
import { isSameOrInside } from '@tarrowind/shared/files/paths.ts';
import { realpathOrResolved } from '@tarrowind/shared/files/real-path.ts';
import { telling, toldOf } from '../failures.ts';
import { pathOf } from '../files/path-failure.ts';
import { agentFolders } from './host-table.ts';

/** What is wrong in it is not the user's to mend. */
const OWN_FOLDER = join(sep, '.config', 'vextal');

type Attention = Pick<IntegrationInspection, 'attentionPath' | 'sentence'>;

/** For an inspection that failed: the path in its way, or else the `folder` that was being read. */
export async function attentionFor(
  hostId: IntegrationHostId,
  failure: unknown,
  home: string,
  folder: string = agentFolders[hostId],
): Promise<Attention> {
  if (isAboutNoFile(hostId, toldOf(failure))) return {};
  return attentionTo(hostId, (await findPath(failure, home)) ?? join(home, folder));
}

/** For a plan that was refused. Most are for other reasons than a file. */
export async function attentionForPlan(
  { hostId, sentence = UNEXPLAINED }: IntegrationPlan,
  refusal: unknown,
  home: string,
): Promise<Attention> {
  if (isAboutNoFile(hostId, sentence)) return {};
  const { blocked } = agentFailures[hostId];
  const path = (await findPath(refusal, home)) ?? (sentence === blocked && join(home, agentFolders[hostId]));
  if (!path || path.includes(OWN_FOLDER)) return {};
  return { ...(sentence === UNEXPLAINED && { sentence: blocked }), ...(await attentionTo(hostId, path)) };
}

/** For `catch` around the end of an earlier change: what was edited meanwhile has to go, if it can be named. */
export function tellingWhatHoldsUp(hostId: IntegrationHostId, home: string): (cause: unknown) => Promise<never> {
  const { heldUp, blocked } = agentFailures[hostId];
  return async (cause) => {
    const path = await findPath(cause, home);
    return telling(path && !isWholeFolder(hostId, path) ? heldUp : blocked)(cause);
  };
}

/** An agent's command only has to end, and a full disk is no fault of the file that was being written. */
const isAboutNoFile = (hostId: IntegrationHostId, sentence: Sentence) =>
  sentence === agentFailures[hostId].busy || sentence === appFailures.diskFull;

/** It is only ever to be checked, never to be moved out of the way. */
const isWholeFolder = (hostId: IntegrationHostId, path: string) => basename(path) === agentFolders[hostId];

/** Cursor and Antigravity are refused while a link stands for their folder, whose path alone tells nobody why. */
async function attentionTo(hostId: IntegrationHostId, path: string): Promise<Attention> {
  const attention = { attentionPath: path };
  if ((hostId !== 'cursor' && hostId !== 'antigravity') || !isWholeFolder(hostId, path)) return attention;
  if (!(await linkStatus(path))?.isSymbolicLink()) return attention;
  const place = agentFolders[hostId];
  return { ...attention, sentence: agentFolderLinked.of({ agent: codingAgentNames[hostId], place }) };
}

/** What lies elsewhere is not shown. */
async function findPath(failure: unknown, home: string): Promise<string | undefined> {
  const path = pathOf(failure);
  const isBelow = (root: string) => path !== undefined && path !== root && isSameOrInside(path, root);
  return isBelow(home) || isBelow(await realpathOrResolved(home)) ? path : undefined;
}
