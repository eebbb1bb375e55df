/** Decides for each agent which file of the workspace carries its index. Reads, and writes nothing. */
import { readlink } from 'node:fs/promises';
import { basename, dirname, join, posix, resolve } from 'node:path';
import type { DeliveryTarget, HostDeliveryStatus } from '@tarrowind/shared/app-records/memory-sync.ts';
import { restWhenDue } from '@tarrowind/shared/async/rest.ts';
import { indexBehindLink, unusableIndex } from '@tarrowind/shared/failures/memory.ts';
import { realpathOrResolved } from '@tarrowind/shared/files/real-path.ts';
import type { SyncedHost } from '@tarrowind/shared/memory-agents.ts';
import { buildSharedMemoryIndex } from '../shared-index/build-index.ts';
import type { IndexNote, IndexPlan } from '../shared-index/index-lines.ts';
import { sanitizeIndexId } from '../shared-index/safe-text.ts';
import type { IndexTarget } from '../shared-index/targets.ts';
import { checkDeliveryInvariants, type DeliveryPlan, type RemoveOp, type WriteOp } from './delivery-plan.ts';
import { type PathProbe, probeDeliveryPath, splitMark, statusOf } from './file-text.ts';
import { CLAUDE_IMPORT_SECTION, hasManagedSection } from './managed-section.ts';
import {
  AGENTS_FILE,
  CLAUDE_INDEX_FILE,
  DELIVERY_HOSTS,
  hasUnsafeParent,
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
const IMPORTS_AGENTS_MD = /^[ \t]*@(\.\/)?AGENTS\.md[ \t]*$/m;

type Owner = 'nobody' | 'us' | 'other' | 'behind a link';

interface Workspace {
  root: string;
  agentsMd: PathProbe;
  claudeMd: PathProbe;
  /** By a link. Claude Code then reads the index there or nowhere. */
  claudeMdIsAgentsMd: boolean;
  overridePresent: boolean;
  /** For each of our own paths. */
  owners: Map<string, Owner>;
}

export async function planIndexDelivery(request: DeliveryRequest): Promise<DeliveryPlan> {
  const { agentsMdDelivery, paid } = request;
  const workspace = await readWorkspace(resolve(request.ferylRoot));
  const detected = DELIVERY_HOSTS.filter((host) => request.detectedHosts.includes(host));
  const sectionActive =
    !paid &&
    agentsMdDelivery &&
    workspace.agentsMd.kind !== 'unusable' &&
    detected.some((host) => host !== 'claude' || workspace.claudeMdIsAgentsMd);

  const hosts = await Promise.all(
    detected.map((host) => {
      if (paid) return without(host, 'paid_no_index', 'paid accounts use resolve');
      if (host !== 'claude') return route(host, workspace, agentsMdDelivery);
      return routeClaude(workspace, agentsMdDelivery, sectionActive);
    }),
  );
  const writes = await planWrites(request, hosts, sectionActive);
  const plan: DeliveryPlan = {
    ferylRoot: workspace.root,
    paid,
    agentsMdDelivery,
    overridePresent: workspace.overridePresent,
    hosts,
    ops: [...writes, ...planRemovals(workspace, writes)],
    excludePaths: writes
      .map(({ target }) => target.path)
      .filter((path) => path !== CLAUDE_MD.path)
      .sort(),
  };
  checkDeliveryInvariants(plan, detected);
  return plan;
}

async function readWorkspace(root: string): Promise<Workspace> {
  const [agentsMd, claudeMd, claudeMdIsAgentsMd, override, owners] = await Promise.all([
    probeDeliveryPath(join(root, AGENTS_MD.path)),
    probeDeliveryPath(join(root, CLAUDE_MD.path)),
    isLinkToAgentsMd(root),
    statusOf(join(root, 'AGENTS.override.md')),
    Promise.all(OWNED_PATHS.map(async (path) => [path, await ownerOf(root, path)] as const)),
  ]);
  return { root, agentsMd, claudeMd, claudeMdIsAgentsMd, overridePresent: !!override, owners: new Map(owners) };
}

/** Whether CLAUDE.md leads to the AGENTS.md beside it, which may still be missing. */
async function isLinkToAgentsMd(root: string): Promise<boolean> {
  const folder = await realpathOrResolved(root);
  const target = resolve(folder, await readlink(join(root, CLAUDE_MD.path)).catch(() => ''));
  return basename(target) === AGENTS_MD.path && (await realpathOrResolved(dirname(target))) === folder;
}

async function ownerOf(root: string, path: string): Promise<Owner> {
  if (await hasUnsafeParent(root, path)) return 'behind a link';
  const found = await probeDeliveryPath(join(root, path));
  if (found.kind === 'missing') return 'nobody';
  return found.kind === 'file' && isOwnedIndexFile(found.text) ? 'us' : 'other';
}

function routeClaude(workspace: Workspace, agentsMdDelivery: boolean, sectionActive: boolean): HostDeliveryStatus {
  const { agentsMd, claudeMd, claudeMdIsAgentsMd } = workspace;
  if (claudeMdIsAgentsMd && !agentsMdDelivery) return searchOnly('claude');
  if (claudeMdIsAgentsMd && agentsMd.kind === 'unusable') return withheld('claude', AGENTS_MD.path, agentsMd.reason);
  const imports = claudeMd.kind === 'file' && IMPORTS_AGENTS_MD.test(splitMark(claudeMd.text)[1]);
  if (sectionActive && (claudeMdIsAgentsMd || imports)) {
    return { host: 'claude', status: 'delivered', index: AGENTS_MD, reason: 'CLAUDE.md imports AGENTS.md' };
  }
  if (claudeMd.kind === 'unusable') return withheld('claude', CLAUDE_MD.path, claudeMd.reason);
  return throughOwnedFile('claude', workspace, CLAUDE_INDEX_FILE);
}

async function route(
  host: Exclude<SyncedHost, 'claude'>,
  workspace: Workspace,
  agentsMdDelivery: boolean,
): Promise<HostDeliveryStatus> {
  const { root, agentsMd, overridePresent } = workspace;
  const ruleFile = await ruleFileOf(root, host);
  const shadowed = without(host, 'shadowed_by_override', 'AGENTS.override.md hides AGENTS.md');
  if (!agentsMdDelivery) {
    if (ruleFile) return throughOwnedFile(host, workspace, ruleFile);
    return overridePresent ? shadowed : searchOnly(host);
  }
  const offer = ruleFile && { fallbackOffer: ownedFile(ruleFile) };
  if (agentsMd.kind === 'unusable') return { ...withheld(host, AGENTS_MD.path, agentsMd.reason), ...offer };
  return overridePresent ? { ...shadowed, ...offer } : { host, status: 'delivered', index: AGENTS_MD };
}

function throughOwnedFile(host: SyncedHost, { owners }: Workspace, path: string): HostDeliveryStatus {
  const owner = owners.get(path);
  if (owner === 'other') return withheld(host, path, 'not ours');
  if (owner === 'behind a link') {
    return { ...withheld(host, path, 'not ours'), sentence: indexBehindLink.of({ agent: readerOf(path) }) };
  }
  return { host, status: 'delivered', index: ownedFile(path) };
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
    writes.push({ op: 'write_owned', target: index, content: await indexFor(host), serves: [host] });
  }
  if (writes.some(({ target }) => target.path === CLAUDE_INDEX_FILE)) {
    writes.push({ op: 'upsert_section', target: CLAUDE_MD, content: CLAUDE_IMPORT_SECTION, serves: [] });
  }
  return writes;
}

/** Whatever an earlier pass delivered and this one does not. */
function planRemovals({ agentsMd, claudeMd, owners }: Workspace, writes: WriteOp[]): RemoveOp[] {
  const section = (target: DeliveryTarget, found: PathProbe): RemoveOp[] =>
    found.kind === 'file' && hasManagedSection(found.text) ? [{ op: 'remove_section', target }] : [];
  const files = OWNED_PATHS.filter((path) => owners.get(path) === 'us');
  return [
    ...section(AGENTS_MD, agentsMd),
    ...section(CLAUDE_MD, claudeMd),
    ...files.map((path): RemoveOp => ({ op: 'remove_owned', target: ownedFile(path) })),
  ].filter(({ target }) => !writes.some((write) => write.target.path === target.path));
}
