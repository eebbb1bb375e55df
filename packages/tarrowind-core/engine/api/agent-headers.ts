/** The headers that tell the service which agent asks, and from which computer. */
import { readFileSync } from 'node:fs';
import { hostname } from 'node:os';
import { dirname, join } from 'node:path';
import type { AgentHostKind } from '@tarrowind/shared/documents/vocabularies.ts';
import { currentAgentHost } from './agent-host.ts';

export const agentCapabilityTable: ReadonlyMap<string, readonly string[]> = new Map<AgentHostKind, string[]>([
  ['claude-code', ['cli', 'commands', 'hooks', 'sync', 'scribe', 'resolve']],
  ['cursor', ['mcp', 'commands', 'hooks', 'rules', 'scribe', 'resolve']],
  ['codex', ['mcp', 'cli', 'hooks', 'rules', 'scribe', 'resolve']],
  ['windsurf', ['mcp', 'cli', 'hooks', 'rules', 'scribe', 'resolve']],
  ['vscode', ['mcp', 'cli', 'rules', 'resolve']],
  ['gemini', ['mcp', 'rules', 'resolve']],
  ['grok', ['mcp', 'rules', 'resolve']],
  ['hermes', ['mcp', 'resolve']],
  ['openclaw', ['mcp', 'rules', 'resolve']],
  ['antigravity', ['mcp', 'cli', 'hooks', 'commands', 'rules', 'sync', 'scribe', 'resolve']],
  ['mcp', ['mcp', 'resolve']],
  ['claude-ai', ['mcp', 'resolve']],
  ['tarrowind', ['cli', 'sync', 'realtime', 'resolve']],
]);

/** The agent on whose behalf a call is made. Without a kind, this process speaks for itself. */
export interface AgentIdentity {
  agentKind?: string | undefined;
  agentVersion?: string | undefined;
}

export function agentHeaders({ agentKind, agentVersion }: AgentIdentity): Record<string, string> {
  const capabilities = agentKind ? capabilitiesOf(agentKind) : defaultAgentCapabilities();
  return {
    'Vextal-Agent-Kind': sendable(agentKind || currentAgentHost().kind),
    'Vextal-Agent-Device': sendable(agentDeviceName()),
    'Vextal-Agent-Version': sendable(agentKind ? (agentVersion ?? 'dev') : clientAgentVersion()),
    'Vextal-Agent-Capabilities': capabilities.join(','),
    'Vextal-Agent-Platform': sendable(process.env.VEXTAL_AGENT_PLATFORM ?? process.platform),
    'Vextal-Agent-Architecture': sendable(process.env.VEXTAL_AGENT_ARCH ?? process.arch),
  };
}

/** A header carries printable Latin-1 only; a computer named in another script must still be able to ask. */
function sendable(value: string): string {
  return value.replace(/[^\x20-\x7e\xa0-\xff]/gu, '?');
}

function capabilitiesOf(kind: string): readonly string[] {
  return agentCapabilityTable.get(kind) ?? ['api', 'resolve'];
}

export function defaultAgentCapabilities(): readonly string[] {
  return capabilitiesOf(currentAgentHost().kind);
}

export function agentDeviceName(): string {
  return process.env.VEXTAL_AGENT_DEVICE || hostname() || 'unknown';
}

let keptVersion: string | undefined;

/** The version of this process, found once. The engine sets the variable, so the app itself reads no file for it. */
export function clientAgentVersion(): string {
  keptVersion ??= process.env.VEXTAL_AGENT_VERSION || findPackageVersion() || 'dev';
  return keptVersion;
}

const MAX_PACKAGE_DEPTH = 6;

/** The version in the nearest `package.json` that has one, from this code's folder upwards. */
export function findPackageVersion(): string | undefined {
  let folder = import.meta.dirname;
  for (let depth = 0; depth < MAX_PACKAGE_DEPTH; depth++) {
    const version = packageVersionIn(folder);
    if (version || dirname(folder) === folder) return version;
    folder = dirname(folder);
  }
  return undefined;
}

function packageVersionIn(folder: string): string | undefined {
  try {
    const { version } = JSON.parse(readFileSync(join(folder, 'package.json'), 'utf8'));
    return typeof version === 'string' && version ? version : undefined;
  } catch {
    return undefined;
  }
}
