/** Recognises the server that the early installer put into Codex's `config.toml`, and Codex's trust in its hooks. */
import { isAbsoluteAnywhere } from '@tarrowind/shared/files/paths.ts';
import { fingerprintJson } from '../../inventory/fingerprint-json.ts';
import { legacyCacheVersion, mentionsLegacyCodexCache, normalizeSlashes } from '../../inventory/legacy-cache-paths.ts';
import {
  isBlankOrComment,
  readTomlBasicString,
  readTomlSingleStringArray,
  readTomlTableKeys,
  splitTomlTables,
  type TomlTable,
  tomlCommentStart,
} from './toml-tables.ts';

export interface ConfigAnalysis {
  /** The text without our tables. Comments and blank lines within them stay. One CRLF makes all line ends CRLF. */
  migrated: string;
  /**
   * True for trust tables alone as well. Then `versions` is empty and `nodeExecutable` is null.
   */
  matched: boolean;
  versions: string[];
  nodeExecutable: string | null;
  /**
   * Covers the references that were passed in, sorted, whether or not each has a table in the
   * file.
   */
  ownedFingerprint: string;
}

/** `trustReferences` are those of the hooks that are ours. Fails where ours is not exactly as it was written. */
export function analyzeCodexConfig(
  text: string,
  codexHome: string,
  hooksPath: string,
  trustReferences: ReadonlySet<string>,
): ConfigAnalysis {
  // The tables hold indexes into this array, so all the helpers must be given this same one.
  const lines = text.split(/\r?\n/);
  const tables = splitTomlTables(lines);
  const server = findLegacyServer(lines, tables, codexHome);
  const trusted = tables.filter(({ name }) => trustReferences.has(parseHookTrustReference(name, hooksPath) ?? ''));
  if (!trusted.every((table) => isExactTrustTable(lines, table))) {
    throw new Error('Codex config.toml has a direct Vextal hook trust section with unsupported content');
  }

  const owned = [...(server?.tables ?? []), ...trusted];
  const migrated = withoutTables(lines, owned).join(text.includes('\r\n') ? '\r\n' : '\n');
  // Looks at what would remain, so a path in a user's own setting, such as `notify`, leads to a
  // refusal and not to a half-migrated file.
  if (mentionsLegacyCodexCache(migrated, codexHome)) {
    throw new Error('Codex config.toml has legacy Vextal paths outside the exact no-git installer block');
  }
  const found = { versions: server ? [server.version] : [], nodeExecutable: server?.command ?? null };
  const ownedFingerprint = fingerprintJson({ role: 'config', ...found, trustReferences: [...trustReferences].sort() });
  return { migrated, matched: owned.length > 0, ...found, ownedFingerprint };
}

/**
 * Undefined if no table of this name mentions the legacy cache, for then the server is the user's
 * own. Once one does, it must be exact in every part, or this throws.
 */
function findLegacyServer(lines: string[], tables: TomlTable[], codexHome: string) {
  const servers = tables.filter(({ name }) => name === 'mcp_servers.vextal');
  const isLegacy = ({ start, end }: TomlTable) =>
    mentionsLegacyCodexCache(lines.slice(start, end).join('\n'), codexHome);
  if (!servers.some(isLegacy)) return undefined;
  const environments = tables.filter(({ name }) => name === 'mcp_servers.vextal.env');
  const [serverTable, environmentTable] = [servers[0], environments[0]];
  if (!serverTable || !environmentTable || servers.length > 1 || environments.length > 1) {
    throw new Error('Codex config.toml has an incomplete or duplicate legacy Vextal MCP block');
  }

  // A table with anything but plain one-line assignments gives undefined here, and the size checks
  // below then refuse it.
  const server = readTomlTableKeys(lines, serverTable);
  const environment = readTomlTableKeys(lines, environmentTable);
  const command = readTomlBasicString(server?.get('command')) ?? '';
  const script = readTomlSingleStringArray(server?.get('args')) ?? '';
  const version = legacyCacheVersion(script, codexHome, ['dist', 'mcp-server.js']);
  const variable = (name: string) => readTomlBasicString(environment?.get(name));
  // Such as a tool's approval. It is the user's, and were it left without its server, Codex would no longer start.
  const hasAddedTable = tables.some((one) => one !== environmentTable && one.name.startsWith('mcp_servers.vextal.'));
  // Three keys in all, with each of the three checked, leaves no room for another: `enabled =
  // false` makes four and is refused. Values are compared as they stand in the source, hence '20'
  // as text.
  const isExact =
    !hasAddedTable &&
    server?.size === 3 &&
    isAbsoluteAnywhere(command) &&
    server.get('startup_timeout_sec') === '20' &&
    environment?.size === 3 &&
    variable('VEXTAL_HOST') === 'codex' &&
    variable('VEXTAL_AGENT_VERSION') === version &&
    variable('VEXTAL_AGENT_CAPABILITIES') === 'mcp,cli,hooks,rules,scribe,resolve';
  // The version is tested by itself because two missing versions would count as equal above.
  if (!isExact || !version) {
    throw new Error('Codex config.toml has legacy Vextal MCP content that is not the exact no-git installer block');
  }
  return { tables: [serverTable, environmentTable], command, version };
}

/** Of `hooks.state."<hooks file>:stop:0:0"` it gives "stop:0:0". */
function parseHookTrustReference(tableName: string, hooksPath: string): string | undefined {
  const key = readTomlBasicString(/^hooks\.state\.(.*)$/.exec(tableName)?.[1]) ?? '';
  // The first group is greedy, so a path may have colons of its own: "C:/x/hooks.json:stop:0:0"
  // gives "C:/x/hooks.json" and "stop:0:0".
  const [, path, reference] = /^(.*):([a-z_]+:\d+:\d+)$/.exec(key) ?? [];
  return path && normalizeSlashes(path) === normalizeSlashes(hooksPath) ? reference : undefined;
}

/**
 * A second key, or a hash of another form, makes the table inexact, and the caller then refuses
 * the whole file.
 */
function isExactTrustTable(lines: string[], table: TomlTable): boolean {
  const keys = readTomlTableKeys(lines, table);
  return keys?.size === 1 && /^sha256:[0-9a-fA-F]{64}$/.test(readTomlBasicString(keys.get('trusted_hash')) ?? '');
}

function withoutTables(lines: string[], tables: TomlTable[]): string[] {
  // An empty array drops the line and a string keeps it. `end` is exclusive, so the header of the
  // next table is not touched.
  return lines.flatMap((line, index) => {
    if (isBlankOrComment(line) || !tables.some(({ start, end }) => start <= index && index < end)) return line;
    // A comment behind a value outlives it: `startup_timeout_sec = 20 # slow` becomes `# slow`.
    const comment = tomlCommentStart(line);
    return comment < 0 ? [] : line.slice(comment);
  });
}
