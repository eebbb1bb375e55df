/** The folders that earlier releases generated: two of tool descriptors, and a skill. */
import { join } from 'node:path';
import { linkStatus } from '@tarrowind/shared/files/link-status.ts';
import { hasExactKeys, isRecord, parseJson } from '@tarrowind/shared/json.ts';
import { type FileIdentity, identityOf, isSameIdentity } from '../../../files/entry-identity.ts';
import { snapshotTree, type TreeSnapshotEntry } from '../../../files/file-trees.ts';
import { realPathOrNull, resolveAntigravityLegacyPath } from '../../../files/home-paths.ts';
import { namePath, PathFailure } from '../../../files/path-failure.ts';

/**
 * Also chooses the check: this folder must pass `assertOwnedLegacySkill`, the other two
 * `assertOwnedMcpDescriptors`.
 */
const SKILL = '.gemini/antigravity/skills/vextal';
export const LEGACY_DIRECTORIES = ['.gemini/antigravity/mcp/vextal', '.gemini/antigravity/mcp/vextal_local', SKILL];

export interface LegacyDirectory {
  absolutePath: string;
  relativeHomePath: string;
  identity: FileIdentity;
  files: TreeSnapshotEntry[];
}

/** Undefined when there is none. Fails on a folder that holds anything but what we wrote. */
export async function readLegacyAntigravityDirectory(
  realHome: string,
  relativeHomePath: string,
): Promise<LegacyDirectory | undefined> {
  const absolutePath = join(realHome, relativeHomePath);
  const seen = (await realPathOrNull(absolutePath)) && (await resolveAntigravityLegacyPath(realHome, relativeHomePath));
  if (!seen) return undefined;
  if (!seen.isDirectory()) throw new PathFailure('Legacy Antigravity path is not a regular directory', absolutePath);
  // Taken before the files are read and compared with a second look afterwards, so a folder
  // exchanged in between is refused, not returned with the files of another.
  const identity = identityOf(seen);
  const files = await snapshotTree(absolutePath, 'legacy Antigravity path').catch(namePath(absolutePath));
  // Judges the bytes of the snapshot, the same ones that are returned, and throws on the first
  // thing that is not ours.
  (relativeHomePath === SKILL ? assertOwnedLegacySkill : assertOwnedMcpDescriptors)(files, absolutePath);
  const now = await linkStatus(absolutePath);
  if (!now?.isDirectory() || !isSameIdentity(identityOf(now), identity)) {
    throw new PathFailure('Legacy Antigravity directory changed while being inspected', absolutePath);
  }
  return { absolutePath, relativeHomePath, identity, files };
}

/**
 * Accepts exactly one file, `SKILL.md`. Anything else, an empty folder included, leaves `text`
 * empty, so no header is found and the refusal follows.
 */
function assertOwnedLegacySkill([file, ...others]: readonly TreeSnapshotEntry[], path: string): void {
  const text = file?.relativePath === 'SKILL.md' && others.length === 0 ? file.original.toString('utf8') : '';
  // Line ends are made uniform first, as the pattern knows only `\n`. The match stops at the first
  // closing `---`, so a `name: vextal` further down in the body does not count.
  const header = /^---\n(.*?)\n---(?:\n|$)/s.exec(text.replaceAll('\r\n', '\n'))?.[1] ?? '';
  if (!/^name: *vextal *$/m.test(header)) {
    throw new PathFailure('Refusing to remove an unrecognized Vextal skill directory', path);
  }
}

function assertOwnedMcpDescriptors(files: readonly TreeSnapshotEntry[], path: string): void {
  // Needs its own refusal, since the loop below would let an empty folder through unchecked.
  if (files.length === 0) throw new PathFailure('Refusing to remove an empty Vextal MCP descriptor directory', path);
  for (const { relativePath, original } of files) {
    const refusal = (kind: string) =>
      new PathFailure(`Refusing to remove an ${kind} Vextal MCP descriptor`, join(path, relativePath));
    // Allows no slash, so a file in a subfolder, such as `old/vextal_search.json`, is refused. The
    // captured name must also be the one inside: `vextal_other.json` holding the tool
    // `vextal_search` fails below.
    const name = /^(vextal_[a-z0-9_]+)\.json$/.exec(relativePath)?.[1];
    if (!name) throw refusal('unrecognized');
    const tool = parseJson(original.toString('utf8'));
    if (tool === undefined) throw refusal('invalid');
    if (!isRecord(tool) || !hasExactKeys(tool, ['name', 'description', 'parameters'])) throw refusal('unrecognized');
    const isDescribed = typeof tool.description === 'string' && tool.description !== '';
    if (tool.name !== name || !isDescribed || !isRecord(tool.parameters)) throw refusal('unrecognized');
  }
}
