/*
 * Keeps in memory one entry for each MCP server process or hook run that has reported itself, and
 * sums up for a host which plugin versions are at work. A report is validated by readReport,
 * compared with the entry of the same key, and only then stored; status reads the entries back and
 * lets stateOf judge them against an expected version. Storing and reading both prune first, so
 * stale entries neither take up room nor count in an answer. A host whose report found no room is
 * marked, and its status stays undecided until the mark runs out.
 */
import { codingAgentIds } from '@tarrowind/shared/coding-agents.ts';
import type { PluginRuntimeStatus } from '@tarrowind/shared/control-socket/status.ts';
import { isRecord } from '@tarrowind/shared/json.ts';

/**
 * Counted from the last report, so a server has to report again within 45 seconds to stay listed.
 */
const LIFE_MS = { mcp: 45_000, hook: 300_000 };
const CAPACITY = 512;
const OVERFLOW_MARK_MS = 300_000;
const START_SKEW_MS = 5000;

const HOSTS = new Set<string>([...codingAgentIds, 'windsurf', 'vscode']);
/**
 * The lookahead limits the whole text to 96 characters. Leading zeros are refused: 1.2.3-beta.1
 * passes, 1.02.3 does not.
 */
const VERSION = /^(?=.{1,96}$)(0|[1-9]\d*)\.(0|[1-9]\d*)\.(0|[1-9]\d*)([-+][A-Za-z0-9.-]+)?$/;
const INSTANCE_ID = /^[A-Za-z0-9-]{16,128}$/;

export interface PluginRuntimeReport {
  host: string;
  plugin_version: string;
  instance_id: string;
  /** A running MCP server process, or one run of a hook. */
  source: 'mcp' | 'hook';
  event: 'activity' | 'end';
  /** These two describe the process of an "mcp" report; a hook has neither. */
  pid?: number;
  started_at?: string;
}

interface Entry extends PluginRuntimeReport {
  observedAt: number;
  connectedAt: number;
}

/** Knows which versions of the plugin really run inside the agents: an installed one waits for their restart. */
export class PluginRuntimeRegistry {
  readonly #entries = new Map<string, Entry>();
  readonly #overflowedAt = new Map<string, number>();

  /** Takes what a plugin or hook says of itself, and tells whether it was accepted. */
  report(body: unknown): boolean {
    const now = Date.now();
    const report = readReport(body, now);
    if (!report) return false;
    const key = `${report.host}:${report.source}:${report.instance_id}`;
    const known = this.#entries.get(key);
    // An id already in use with another version, pid or start time is refused, even for an "end",
    // so a mismatched report can neither replace nor remove the entry.
    if (known && !isSameInstance(known, report)) return false;
    if (report.event === 'end') {
      this.#entries.delete(key);
      return true;
    }
    this.#prune(now);
    if (this.#entries.size >= CAPACITY) this.#forgetEarlierHooks();
    // Refreshing a known key adds nothing to the map, so it is still accepted when the map is
    // full.
    if (!this.#entries.has(key) && this.#entries.size >= CAPACITY) {
      this.#overflowedAt.set(report.host, now);
      return false;
    }
    // A hook has no start time and counts as connected when it reports.
    const connectedAt = report.started_at === undefined ? now : Date.parse(report.started_at);
    this.#entries.set(key, { ...report, observedAt: now, connectedAt });
    return true;
  }

  status(host: string, expectedVersion: string | null): PluginRuntimeStatus {
    const now = Date.now();
    this.#prune(now);
    const entries = [...this.#entries.values()].filter((entry) => entry.host === host);
    const servers = entries.filter(({ source }) => source === 'mcp');
    const hooks = entries.filter(({ source }) => source === 'hook');
    // A host without a mark yields an infinite age, which is never within the limit. While a mark
    // holds, the state is "not_observed", though the versions found are still listed.
    const incomplete = now - (this.#overflowedAt.get(host) ?? Number.NEGATIVE_INFINITY) <= OVERFLOW_MARK_MS;
    const observed = entries.map(({ observedAt }) => observedAt);
    return {
      state: incomplete ? 'not_observed' : stateOf(servers, hooks, expectedVersion),
      connected_versions: versionsOf(servers),
      hook_versions: versionsOf(hooks),
      observed_instances: servers.length,
      last_observed_at: observed.length > 0 ? new Date(Math.max(...observed)).toISOString() : null,
      ...(incomplete && { incomplete }),
    };
  }

  #prune(now: number): void {
    for (const [key, { observedAt, source, pid }] of this.#entries) {
      const age = now - observedAt;
      // A negative age means that the clock was set back, after which the entry's lifetime can no
      // longer be judged. A server also goes as soon as its process does, without waiting for its
      // 45 seconds.
      if (age < 0 || age > LIFE_MS[source] || (pid !== undefined && !canSignal(pid))) this.#entries.delete(key);
    }
  }

  /** Each tool call runs a hook, and the last one of each agent and version tells as much as all. */
  #forgetEarlierHooks(): void {
    const hooks = [...this.#entries].filter(([, { source }]) => source === 'hook');
    // With the latest first, the first hook met for a host and version is the one kept. Of three
    // runs of one version seen at 10, 20 and 30, only the run at 30 stays.
    const latestFirst = hooks.sort(([, a], [, b]) => b.observedAt - a.observedAt);
    const told = new Set<string>();
    for (const [key, { host, plugin_version }] of latestFirst) {
      const version = `${host}:${plugin_version}`;
      if (told.has(version)) this.#entries.delete(key);
      told.add(version);
    }
  }
}

function readReport(body: unknown, now: number): PluginRuntimeReport | undefined {
  if (!isRecord(body)) return undefined;
  const { host, plugin_version, instance_id, source, event, pid, started_at } = body;
  if (typeof host !== 'string' || !HOSTS.has(host)) return undefined;
  if (typeof plugin_version !== 'string' || !VERSION.test(plugin_version)) return undefined;
  if (typeof instance_id !== 'string' || !INSTANCE_ID.test(instance_id)) return undefined;
  if (event !== 'activity' && event !== 'end') return undefined;
  const report = { host, plugin_version, instance_id, event } as const;
  if (source === 'hook') return pid === undefined && started_at === undefined ? { ...report, source } : undefined;
  if (source !== 'mcp' || typeof pid !== 'number' || typeof started_at !== 'string') return undefined;
  // To process.kill, zero and negative numbers mean process groups, so they must not get as far as
  // canSignal.
  const isRunning = Number.isInteger(pid) && pid >= 2 && canSignal(pid);
  // A start time that cannot be parsed gives NaN, which fails this comparison, so the report is
  // refused. One up to five seconds ahead of this clock is accepted.
  return isRunning && Date.parse(started_at) <= now + START_SKEW_MS
    ? { ...report, source, pid, started_at }
    : undefined;
}

function isSameInstance(a: PluginRuntimeReport, b: PluginRuntimeReport): boolean {
  return a.plugin_version === b.plugin_version && a.pid === b.pid && a.started_at === b.started_at;
}

/** Another user's process is no plugin of this user's agents, so it counts as gone. */
function canSignal(pid: number): boolean {
  try {
    // Signal 0 delivers nothing and only tests whether the process can be reached; kill throws if
    // it cannot.
    return process.kill(pid, 0);
  } catch {
    return false;
  }
}

function stateOf(servers: Entry[], hooks: Entry[], expectedVersion: string | null): PluginRuntimeStatus['state'] {
  const isExpected = (entry: Entry) => entry.plugin_version === expectedVersion;
  // An empty list passes "every", so having no servers is settled further down. With a null
  // expected version nothing matches, and any server at all gives "older".
  if (!servers.every(isExpected)) return servers.some(isExpected) ? 'mixed' : 'older';
  const expectedHooks = hooks.filter(isExpected);
  if (servers.length === 0) return expectedHooks.length > 0 ? 'hooks_only' : 'not_observed';
  const firstConnectedAt = Math.min(...servers.map(({ connectedAt }) => connectedAt));
  // A hook counts only if seen since the earliest server started. With servers started at 100 and
  // 200, a hook at 150 gives "active", one at 90 only "connected".
  return expectedHooks.some(({ observedAt }) => observedAt >= firstConnectedAt) ? 'active' : 'connected';
}

function versionsOf(entries: Entry[]): string[] {
  return [...new Set(entries.map(({ plugin_version }) => plugin_version))].sort();
}
