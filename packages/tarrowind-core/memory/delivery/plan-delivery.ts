/** Decides for each agent which file of the workspace carries its index. Reads, and writes nothing. */
import { dirname, join, posix, resolve } from 'node:path';
import type { DeliveryTarget, HostDeliveryStatus } from '@tarrowind/shared/app-records/memory-sync.ts';
import { restWhenDue } from '@tarrowind/shared/async/rest.ts';
import { indexBehindLink, unusableIndex } from '@tarrowind/shared/failures/memory.ts';
import type { SyncedHost } from '@tarrowind/shared/memory-agents.ts';
import {
  FORMER_IMPORT,
  hasFormerImport,
  hasManagedSection,
  isOursAlone,
} from '@tarrowind/shared/memory-section/managed-section.ts';
import { buildSharedMemoryIndex } from '../shared-index/build-index.ts';
import type { IndexNote, IndexPlan } from '../shared-index/index-lines.ts';
import { sanitizeIndexId } from '../shared-index/safe-text.ts';
import { IGNORE_FILE_TEXT, type IndexTarget } from '../shared-index/targets.ts';
import { checkDeliveryInvariants, type DeliveryPlan, type RemoveOp, type WriteOp } from './delivery-plan.ts';
import { type PathProbe, probeDeliveryPath, statusOf } from './file-text.ts';
import { exceptedPaths } from './git-exceptions.ts';
import { findCheckout, isAgentsMdOurs, isNamedInIndex, locateGitExclude, textInIndex } from './git-queries.ts';
import {
  AGENTS_FILE,
  DELIVERY_HOSTS,
  hasUnsafeParent,
  IGNORE_FILES,
  ignoreFileOf,
  isOwnedIndexFile,
  OWNED_PATHS,
  readerOf,
  ruleFileOf,
} from './owned-files.ts';

export interface DeliveryRequest {
  ferylRoot: string;
  /** Agents that we do not know are passed over. */
  detectedHosts: readonly string[];
  /** Whether the index may go into AGENTS.md. */
  agentsMdDelivery: boolean;
  paid: boolean;
  notes?: IndexNote[];
  plans?: IndexPlan[];
}

const AGENTS_MD: DeliveryTarget = { kind: 'agents_md_section', path: AGENTS_FILE };
const CLAUDE_MD: DeliveryTarget = { kind: 'claude_md_section', path: 'CLAUDE.md' };
/** Windsurf and Antigravity have rule files too, but read none that a `.gitignore` names. */
const NEED_AGENTS_MD: readonly SyncedHost[] = ['codex', 'windsurf', 'antigravity'];

type Owner = 'nobody' | 'us' | 'other' | 'behind a link';

interface Workspace {
  root: string;
  agentsMd: PathProbe;
  overridePresent: boolean;
  /** For each of our own paths. */
  owners: Map<string, Owner>;
}

export async function planIndexDelivery(request: DeliveryRequest): Promise<DeliveryPlan> {
  const { agentsMdDelivery, paid } = request;
  const workspace = await readWorkspace(resolve(request.ferylRoot));
  const detected = DELIVERY_HOSTS.filter((host) => request.detectedHosts.includes(host));
  const usesAgentsMd = agentsMdDelivery && detected.some((host) => NEED_AGENTS_MD.includes(host));

  const routed = await Promise.all(
    detected.map((host) =>
      paid
        ? without(host, 'paid_no_index', 'paid accounts use resolve')
        : route(host, workspace, usesAgentsMd && host !== 'claude'),
    ),
  );
  const seen = await seenByGit(workspace, routed);
  const hosts = routed.map((row) => (row.index && seen.includes(row.index.path) ? searchOnly(row.host) : row));
  const sectionActive = !paid && usesAgentsMd && workspace.agentsMd.kind !== 'unusable';
  const planned = await planWrites(request, workspace, hosts, sectionActive);
  const writes = planned.filter(({ target }) => !seen.includes(target.path));
  const plan: DeliveryPlan = {
    ferylRoot: workspace.root,
    paid,
    agentsMdDelivery,
    overridePresent: workspace.overridePresent,
    hosts,
    ops: [...writes, ...planRemovals(workspace, writes), ...(await planImportRemoval(workspace.root, true))],
    // A `.gitignore` hides itself.
    excludePaths: writes
      .map(({ target }) => target.path)
      .filter((path) => posix.basename(path) !== '.gitignore')
      .sort(),
  };
  checkDeliveryInvariants(plan, detected);
  return plan;
}

async function readWorkspace(root: string): Promise<Workspace> {
  const [agentsMd, override, owners] = await Promise.all([
    probeDeliveryPath(join(root, AGENTS_MD.path)),
    statusOf(join(root, 'AGENTS.override.md')),
    Promise.all([...OWNED_PATHS, ...IGNORE_FILES].map(async (path) => [path, await ownerOf(root, path)] as const)),
  ]);
  return { root, agentsMd, overridePresent: !!override, owners: new Map(owners) };
}

async function ownerOf(root: string, path: string): Promise<Owner> {
  if (await hasUnsafeParent(root, path)) return 'behind a link';
  const found = await probeDeliveryPath(join(root, path));
  if (found.kind === 'missing') return 'nobody';
  return found.kind === 'file' && isOwnedIndexFile(found.text) ? 'us' : 'other';
}

async function route(host: SyncedHost, workspace: Workspace, usesAgentsMd: boolean): Promise<HostDeliveryStatus> {
  const { root, agentsMd, overridePresent } = workspace;
  const ruleFile = await ruleFileOf(root, host);
  const shadowed = without(host, 'shadowed_by_override', 'AGENTS.override.md hides AGENTS.md');
  if (!usesAgentsMd) {
    if (ruleFile) return throughOwnedFile(host, workspace, ruleFile);
    return overridePresent ? shadowed : searchOnly(host);
  }
  const offer = ruleFile && { fallbackOffer: ownedFile(ruleFile) };
  if (agentsMd.kind === 'unusable') return { ...withheld(host, AGENTS_MD.path, agentsMd.reason), ...offer };
  return overridePresent ? { ...shadowed, ...offer } : { host, status: 'delivered', index: AGENTS_MD };
}

async function throughOwnedFile(host: SyncedHost, workspace: Workspace, path: string): Promise<HostDeliveryStatus> {
  const owner = workspace.owners.get(path);
  if (owner === 'other') return withheld(host, path, 'not ours');
  if (owner === 'behind a link') {
    return { ...withheld(host, path, 'not ours'), sentence: indexBehindLink.of({ agent: readerOf(path) }) };
  }
  // Rules that several projects share may have a repository of their own, where the exclude file counts for nothing.
  const [around, own] = await Promise.all([workspace.root, dirname(join(workspace.root, path))].map(findCheckout));
  if (own !== around && !isHidden(workspace, path)) return searchOnly(host);
  // A team that shares its rules may have committed Cursor's, and nothing hides what Git tracks.
  if (host === 'cursor' && (await isNamedInIndex(join(workspace.root, path)))) return searchOnly(host);
  return { host, status: 'delivered', index: ownedFile(path) };
}

/** By a `.gitignore` of ours beside it, which counts more than all else that Git goes by. */
function isHidden({ owners }: Workspace, path: string): boolean {
  return (owners.get(posix.join(posix.dirname(path), '.gitignore')) ?? 'other') !== 'other';
}

/** What Git would see of the rule files, and of what is to lie beside them, though the exclude file names it. */
async function seenByGit(workspace: Workspace, hosts: HostDeliveryStatus[]): Promise<string[]> {
  const rules = hosts.flatMap(({ index }) => (index?.kind === 'owned_file' ? index.path : []));
  // With an `.npmignore` in the project, npm packs what its `.gitignore` names. Then ours has to be there, seen or not.
  const isPacked = !!(await statusOf(join(workspace.root, '.npmignore')));
  const open = rules
    .filter((path) => !isHidden(workspace, path))
    .flatMap((path) => (isPacked ? path : [path, ignoreFileOf(path)]));
  const exclude = open.length > 0 && (await locateGitExclude(workspace.root));
  return exclude ? exceptedPaths(exclude, open) : [];
}

/** The agent would read a file that we may not touch. */
function withheld(host: SyncedHost, path: string, problem: keyof typeof unusableIndex): HostDeliveryStatus {
  const sentence = unusableIndex[problem].of({ file: posix.basename(path) });
  return { ...without(host, 'needs_attention', `${path} is ${problem}`), sentence };
}

function searchOnly(host: SyncedHost): HostDeliveryStatus {
  return without(host, 'search_only', 'no project-scoped channel besides AGENTS.md');
}

function without(host: SyncedHost, status: HostDeliveryStatus['status'], reason: string): HostDeliveryStatus {
  return { host, status, index: null, reason };
}

function ownedFile(path: string): DeliveryTarget {
  return { kind: 'owned_file', path };
}

async function planWrites(
  request: DeliveryRequest,
  workspace: Workspace,
  hosts: HostDeliveryStatus[],
  sectionActive: boolean,
): Promise<WriteOp[]> {
  // Without an id, the next pass would take a note's line for one that a person wrote.
  const notes = (request.notes ?? []).filter(({ id }) => sanitizeIndexId(id));
  const indexFor = async (target: IndexTarget) => {
    await restWhenDue();
    return buildSharedMemoryIndex(target, notes, request.plans ?? []).text;
  };
  const writes: WriteOp[] = [];
  if (sectionActive) {
    const serves = hosts.filter(({ index }) => index === AGENTS_MD).map(({ host }) => host);
    writes.push({ op: 'upsert_section', target: AGENTS_MD, content: await indexFor('agents_md'), serves });
  }
  for (const { host, index } of hosts) {
    if (index?.kind !== 'owned_file') continue;
    // First, so that Git sees no rule where only a `.gitignore` hides it.
    const ignoreFile = ownedFile(ignoreFileOf(index.path));
    if (await mayWriteIgnoreFile(workspace, ignoreFile.path)) {
      writes.push({ op: 'write_owned', target: ignoreFile, content: IGNORE_FILE_TEXT, serves: [] });
    }
    writes.push({ op: 'write_owned', target: index, content: await indexFor(host), serves: [host] });
  }
  return writes;
}

/** Beside a person's `.gitignore`, an `.npmignore` would have npm pack what theirs names. */
async function mayWriteIgnoreFile({ root, owners }: Workspace, path: string): Promise<boolean> {
  const gitignore = posix.join(posix.dirname(path), '.gitignore');
  return owners.get(path) !== 'other' && (path === gitignore || !(await statusOf(join(root, gitignore))));
}

/** Whatever an earlier pass delivered and this one does not. */
function planRemovals({ agentsMd, owners }: Workspace, writes: WriteOp[]): RemoveOp[] {
  const hasSection = agentsMd.kind === 'file' && hasManagedSection(agentsMd.text);
  // A rule that a person has made their own still has memories in it, so what hides it stays.
  const theirs = OWNED_PATHS.filter((path) => owners.get(path) === 'other').map((path) => posix.dirname(path));
  const files = [...owners.keys()].filter((path) => owners.get(path) === 'us' && !theirs.includes(posix.dirname(path)));
  return [
    ...(hasSection ? [{ op: 'remove_section' as const, target: AGENTS_MD }] : []),
    ...files.map((path): RemoveOp => ({ op: 'remove_owned', target: ownedFile(path) })),
  ].filter(({ target }) => !writes.some((write) => write.target.path === target.path));
}

/**
 * Earlier versions had Claude Code import its memories in CLAUDE.md, and made one for that. It reads no AGENTS.md beside it.
 * An import that was committed stays, or CLAUDE.md would count as changed, unless all it does is to hide a person's rules
 * where an agent works.
 */
export async function planImportRemoval(root: string, hasAgents: boolean): Promise<RemoveOp[]> {
  const file = join(root, CLAUDE_MD.path);
  const found = await probeDeliveryPath(file);
  if (found.kind !== 'file' || !hasFormerImport(found.text)) return [];
  const removal: RemoveOp = { op: 'remove_section', target: CLAUDE_MD };
  if (hasAgents && isOursAlone(found.text) && !(await isAgentsMdOurs([root]))) return [removal];
  const committed = await textInIndex(file);
  return committed === undefined || committed?.includes(FORMER_IMPORT) ? [] : [removal];
}
