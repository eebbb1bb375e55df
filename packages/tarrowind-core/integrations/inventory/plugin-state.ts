/** What any agent's list of plugins says of ours, be it JSON of whatever shape or plain text. */
import { fieldsOf, isRecord } from '@tarrowind/shared/json.ts';
import { extractSemver } from '../versions.ts';
import { parseJsonLenient, searchJson } from './lenient-json.ts';
import {
  enabledFlag,
  installedFlag,
  isForProject,
  type ListedRecord,
  NOT_INSTALLED,
  preferUserScope,
  statusOf,
  versionOf,
} from './record-fields.ts';

/** Null stands for "the agent doesn't say". */
export interface PluginInventoryState {
  /**
   * False only when the output rules the plugin out; text or a record that merely lists it counts
   * as installed.
   */
  installed: boolean | null;
  version: string | null;
  enabled: boolean | null;
}

const ID_FIELDS = [
  'id',
  'name',
  'plugin',
  'pluginId',
  'plugin_id',
  'identifier',
  'slug',
  'package',
  'packageName',
  'fullName',
];

const absent = (): PluginInventoryState => ({ installed: false, version: null, enabled: false });

/**
 * Only output that can't be read as JSON at all is searched as text. JSON that parses but holds no
 * entry of ours means absent, and so does an entry for one project or one whose marketplace is
 * gone.
 */
export function parsePluginInventoryRecord(output: string): PluginInventoryState {
  const list = parseJsonLenient(output);
  if (list === undefined) return parseInventoryText(output);
  const entry = findProductPluginEntry(list);
  if (!entry || isForProject(entry) || lacksMarketplace(entry)) return absent();
  const status = statusOf(entry);
  // An explicit flag outranks the words of the status. With neither, being listed is enough to
  // count as installed.
  if (!(installedFlag(entry) ?? !NOT_INSTALLED.test(status))) return absent();
  const enabled = enabledFlag(entry) ?? enabledByWords(status, /disabled|inactive/i, /enabled|active/i);
  return { installed: true, version: versionOf(entry), enabled };
}

/** Claude Code lists the plugin all the same, but can't load it. So it is with a path of Windows on other systems. */
function lacksMarketplace({ errorDetails }: ListedRecord): boolean {
  return Array.isArray(errorDetails) && errorDetails.some((error) => fieldsOf(error).type === 'marketplace-not-found');
}

function findProductPluginEntry(list: unknown): ListedRecord | undefined {
  const entries = [
    ...searchJson<ListedRecord>(list, (value, key) => {
      if (!isRecord(value)) return undefined;
      // The key comes first in the spread, so an id inside the record wins over the key it was
      // listed under.
      if (isProductPluginId(key)) return { id: key, ...value };
      return ID_FIELDS.some((field) => isProductPluginId(value[field])) ? value : undefined;
    }),
  ];
  // Only entries with the same id as the first compete by scope, so a copy under another id can't
  // displace it. Without entries the result is undefined.
  return preferUserScope(entries.filter(({ id }) => id === entries[0]?.id))[0];
}

function parseInventoryText(output: string): PluginInventoryState {
  const lines = output.split(/\r?\n/);
  const first = lines.findIndex(mentionsProductPlugin);
  // Without a mention `first` is -1 and this slice is meaningless, which is why `first < 0` is
  // tested before the passage is used.
  const nearby = lines.slice(first, first + 6).join('\n');
  // The next bullet like ours begins another plugin's entry.
  const passage = nearby.replace(/^(\s*[-*•]\s)(.*?)\n\1.*/s, '$1$2');
  if (first < 0 || NOT_INSTALLED.test(passage)) return absent();
  const enabled = enabledByWords(passage, /\b(?:disabled|inactive)\b/i, /\b(?:enabled|active)\b/i);
  return { installed: true, version: extractSemver(passage), enabled };
}

/**
 * The test for "off" has to run first: "inactive" contains "active", which the looser pattern for
 * a status would take for enabled. Text with neither word gives null, not false.
 */
function enabledByWords(text: string, off: RegExp, on: RegExp): boolean | null {
  if (off.test(text)) return false;
  return on.test(text) || null;
}

function isProductPluginId(value: unknown): boolean {
  return typeof value === 'string' && /^vextal(?:$|@)|^@vextal\/|vextal-(?:cursor|codex|claude)/i.test(value.trim());
}

function mentionsProductPlugin(line: string): boolean {
  return /(?:^|\s)vextal(?:[@./\s]|$)|vextal-(?:cursor|codex|claude)/i.test(line);
}
