/** Prepares free text, such as a conversation with an agent, before it leaves the computer. */

const KEY_MARKER = /-----(BEGIN|END) [^-]*PRIVATE KEY(?=-----)/g;
const MARKER_END = '-----';
const PROVIDER_KEY = /\b(?:sk-[\w-]{12,}|gh[pousr]_\w{16,}|github_pat_\w{16,}|AKIA[A-Z0-9]{16})\b/g;
// A run that is no token is matched too, and kept, or each "eyJ" in it would search the run anew.
const WEB_TOKEN = /\beyJ[\w-]+(\.[\w-]+\.[\w-]+\b)?/g;
const BEARER_TOKEN = /(\bBearer\s+)[\w.~+/-]+=*/gi;
const ASSIGNED_SECRET = /((?:password|secret|api[_-]?key|access[_-]?token)["']?\s*[=:]\s*)[^\s,;]+/gi;

/** @example scrubCredentials('api-key: abc123') // "api-key: [removed]" */
export function scrubCredentials(text: string): string {
  return withoutKeyBlocks(text)
    .replace(PROVIDER_KEY, '[credential removed]')
    .replace(WEB_TOKEN, (run, laterSegments) => (laterSegments ? '[token removed]' : run))
    .replace(BEARER_TOKEN, '$1[removed]')
    .replace(ASSIGNED_SECRET, '$1[removed]');
}

/** One pass over the markers: a pattern for the whole block would search to the end from every unclosed one. */
function withoutKeyBlocks(text: string): string {
  let result = '';
  let copiedTo = 0;
  let blockStart: number | undefined;
  for (const { 0: marker, 1: edge, index } of text.matchAll(KEY_MARKER)) {
    if (edge === 'BEGIN') {
      blockStart ??= index;
    } else if (blockStart !== undefined) {
      result += `${text.slice(copiedTo, blockStart)}[private key removed]`;
      copiedTo = index + marker.length + MARKER_END.length;
      blockStart = undefined;
    }
  }
  return result + text.slice(copiedTo);
}

const SENSITIVE_FILE = /(?:^|[\s/\\"'`])(?:\.env(?:\.[\w-]+)?|id_rsa|id_ed25519|credentials\.json)(?:$|[\s/\\"'`:])/m;

/** Whether a text names a file of credentials, or contains one of the user's exclusion lines. */
export function mentionsSensitiveFile(text: string, exclusions: readonly string[] = []): boolean {
  return SENSITIVE_FILE.test(text) || exclusions.some((line) => line !== '' && text.includes(line));
}
