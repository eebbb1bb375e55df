/** Antigravity's plans: a folder for each conversation, with up to three artifacts that together are its plan. */
import { join, resolve } from 'node:path';
import { isRecord, parseJson } from '@tarrowind/shared/json.ts';
import type { HostReadResult } from '../../host-files/host-items.ts';
import { HostReader, hostReadLimits } from '../../host-files/host-reader.ts';
import { rateItemScope } from '../../host-files/item-scope.ts';
import { firstFilled, firstHeading, subHeadings } from '../../host-files/markdown-text.ts';
import { cutTitle } from '../../host-files/secret-free.ts';
import { countChecklist, type ParsedPlan } from '../markdown-plan.ts';
import { isUuidFolder, newestFirst } from '../plan-files.ts';
import { listEach, readEach } from './folders.ts';

/**
 * The order counts: readArtifacts follows it, so the body runs from plan to task to walkthrough,
 * and the first filled summary in this order becomes the overview.
 */
const ARTIFACT_TYPES = ['implementation_plan', 'task', 'walkthrough'] as const;
/**
 * Put before a text that has no heading of its own, so that the parts can be told apart in the
 * joined body. The plan comes first and needs none.
 */
const HEADINGS = { implementation_plan: '', task: '## Task\n\n', walkthrough: '## Walkthrough\n\n' };
const experimental = true;

interface Artifact {
  type: (typeof ARTIFACT_TYPES)[number];
  text: string;
  summary: string | null;
  updatedAt: string | null;
}

export async function readAntigravityPlans(home: string, workspaceRoot: string): Promise<HostReadResult> {
  const root = resolve(workspaceRoot);
  const reader = new HostReader('antigravity', 'plan', home, root);
  const lists = await listEach(reader, 'brain');
  if (lists.length === 0) return reader.result('no_memories_yet', { experimental });
  const conversations = lists.map((entries) => entries.filter(isUuidFolder).sort(newestFirst));
  await readEach(reader, conversations, async ({ abs, name, mtimeMs }) => {
    const assembled = assembleBrainPlan(await readArtifacts(reader, abs), name);
    if (!assembled) return;
    const { updatedAt, ...parsed } = assembled;
    const scope = rateItemScope({ ...parsed, inWorkspace: false }, { root });
    // The folder's own time steps in when no artifact has a date that can be parsed.
    const updated_at = updatedAt ?? new Date(mtimeMs).toISOString();
    reader.addItem({ ...parsed, item_key: `antigravity:plan:brain/${name}`, abs, scope, updated_at, experimental });
  });
  // Looks at the skips because readArtifacts leaves out an artifact with unknown metadata without
  // failing. One readable plan is enough for the usual status.
  const isUnsupported =
    reader.items.length === 0 && reader.skipped.some(({ reason }) => reason === 'format_unsupported');
  return reader.result(isUnsupported ? 'format_unsupported' : reader.itemsStatus(), { experimental });
}

/**
 * A missing artifact is passed over without a note, while a link or unknown metadata leaves a
 * skip. The metadata is read first, so the text of an artifact that fails there is not read at
 * all.
 */
async function readArtifacts(reader: HostReader, folder: string): Promise<Artifact[]> {
  const artifacts: Artifact[] = [];
  for (const type of ARTIFACT_TYPES) {
    const entry = await reader.lstat(join(folder, `${type}.md`));
    if (entry?.kind === 'symlink') reader.skip(entry.abs, 'symlink');
    if (entry?.kind !== 'file') continue;

    const metadataFile = await reader.readText(`${entry.abs}.metadata.json`, hostReadLimits.planFileBytes);
    const metadata = parseArtifactMetadata(metadataFile?.text ?? '', type);
    if (!metadata) {
      reader.skip(entry.abs, 'format_unsupported', 'metadata missing or unrecognised');
      continue;
    }
    const text = (await reader.readText(entry, hostReadLimits.planFileBytes))?.text.trim();
    if (text) artifacts.push({ type, text, ...metadata });
  }
  return artifacts;
}

/**
 * For the type task, artifactType must be ARTIFACT_TYPE_TASK or be absent; any other value gives
 * null, and the artifact is skipped.
 */
function parseArtifactMetadata(text: string, type: Artifact['type']): Pick<Artifact, 'summary' | 'updatedAt'> | null {
  const metadata = parseJson(text);
  const expected = `ARTIFACT_TYPE_${type.toUpperCase()}`;
  // Newer versions leave the type to the file's name.
  if (!isRecord(metadata) || (metadata.artifactType ?? expected) !== expected) return null;
  return { summary: firstFilled(metadata.summary), updatedAt: firstFilled(metadata.updatedAt) };
}

function assembleBrainPlan(
  artifacts: Artifact[],
  conversationId: string,
): (ParsedPlan & { updatedAt: string | undefined }) | null {
  if (artifacts.length === 0) return null;
  const body = artifacts.map(({ type, text }) => (firstHeading(text) ? text : HEADINGS[type] + text)).join('\n\n');
  const plan = artifacts.find(({ type }) => type === 'implementation_plan')?.text;
  const task = artifacts.find(({ type }) => type === 'task')?.text;
  const overview = firstFilled(...artifacts.map(({ summary }) => summary));
  // From the most telling to the least: the plan's heading, a summary, the task's heading, and
  // last the first eight characters of the conversation's id.
  const title =
    firstHeading(plan ?? '') ??
    overview ??
    firstHeading(task ?? '') ??
    `Antigravity plan ${conversationId.slice(0, 8)}`;
  // Dates that do not parse are dropped here. The rest are sorted as text, which is the order of
  // time as long as they share one ISO form and zone; with none left, updatedAt is undefined and
  // the caller takes the folder's time.
  const times = artifacts.flatMap(({ updatedAt }) =>
    updatedAt && !Number.isNaN(Date.parse(updatedAt)) ? [updatedAt] : [],
  );
  // The checklist comes from the task and the headings from the plan; where that artifact is
  // absent, the whole body is searched instead.
  return {
    title: cutTitle(title),
    body,
    plan: {
      checklist: countChecklist(task ?? body),
      overview,
      headings: subHeadings(plan ?? body),
      artifacts: artifacts.map(({ type }) => type),
    },
    updatedAt: times.sort().at(-1),
  };
}
