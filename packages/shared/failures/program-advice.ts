/** What to tell of another program's failure, where only its words say what happened. */
import { appFailures } from './app.ts';
import { desktopFailures } from './desktop.ts';
import { hostCodeMessages as codes } from './host-code-messages.ts';
import { failuresOfAgent, marketplaceGone, pluginFailures, settingsInTheWay } from './plugins.ts';
import { projectFailures } from './projects.ts';
import { type Sentence, sentences } from './sentence.ts';
import { signInFailures } from './sign-in.ts';

export const programFailures = sentences({
  componentOutdated: 'Tarrowind needs an updated component. Update Tarrowind from App updates, then retry.',
  fileMissing: 'Tarrowind couldn’t find a file it needs. Try again.',
});

/**
 * What gives a kind of failure away, in lower case. "a … b" is "a" and later "b" on the same line: as a pattern, that
 * would take seconds on one long line of a program's output.
 */
type Sign = string | RegExp;

interface Family {
  signs: Sign[];
  advice: Sentence | ((hostId: string | undefined, message: string) => Sentence);
}

/** The first that fits wins: a sign-in that timed out is a matter of signing in, not of the network. */
const families: Family[] = [
  {
    signs: ['protected storage is unavailable'],
    advice: codes.TARROWIND_PROTECTED_STORAGE_UNAVAILABLE,
  },
  {
    signs: ['install zenity'],
    advice: desktopFailures.noPicker,
  },
  {
    // Claude Code, of a file with comments in it.
    signs: ['invalid json syntax in settings file'],
    advice: settingsInTheWay.of({ agent: 'Claude Code', file: 'settings.json' }),
  },
  {
    // Codex, of each marketplace that it can't load. Ours is named last, for an install mends that.
    signs: [/^- `[\w-]+` at /],
    advice: (_hostId, message) =>
      marketplaceGone.of({ name: /^- `(?!vextal`)([\w-]+)` at /m.exec(message)?.[1] ?? 'vextal' }),
  },
  {
    signs: ['privacy settings could not be verified'],
    advice: codes.NATIVE_CAPTURE_POLICY_UNAVAILABLE,
  },
  {
    signs: [
      'requires node.js',
      'requires git',
      'managed runtime',
      'included runtime',
      'runtime … missing',
      'runtime … repair',
      'runtime … unavailable',
    ],
    advice: programFailures.componentOutdated,
  },
  {
    signs: ['preview … expired', 'plan … expired', 'plan … consumed', 'plan … not found'],
    advice: appFailures.previewExpired,
  },
  {
    signs: ['account changed'],
    advice: projectFailures.accountChanged,
  },
  {
    signs: ['project name', 'name … 2 … characters', 'name … 64 … characters'],
    advice: projectFailures.nameLength,
  },
  {
    signs: ['no account is available'],
    advice: projectFailures.noAccount,
  },
  {
    signs: [
      'mcp.json … unsupported',
      'mcp.json … missing',
      'artifact … invalid',
      'artifact … unsupported',
      'bundle … contract',
    ],
    advice: (hostId) => failuresOfAgent(hostId).unprepared,
  },
  {
    signs: [/sign.in timed out/, 'device … expired', 'device … denied', 'authorization_pending'],
    advice: signInFailures.unconfirmed,
  },
  {
    signs: [
      'unauthorized',
      'unauthenticated',
      /sign.?in required/,
      'not signed in',
      'token … expired',
      'http 401',
      'account … not … ready',
    ],
    advice: appFailures.signInEnded,
  },
  {
    signs: ['http 403', 'forbidden', 'permission denied', 'read-only file system', 'eacces', 'eperm'],
    advice: appFailures.notPermitted,
  },
  {
    signs: ['enospc', 'no space left', 'disk full', 'not enough space', 'not enough disk space'],
    advice: appFailures.diskFull,
  },
  {
    signs: [
      'timed out',
      'etimedout',
      'enotfound',
      'econnreset',
      'eai_again',
      'network',
      'fetch failed',
      'http 429',
      /http 5\d\d/,
      'could not resolve host',
      'unable to access',
      // An outage as the app's own clients word it.
      /could(?:n't| not) reach vextal/,
      'took longer than … seconds',
      'check your internet connection',
      /(?:→|device code request) (?:429|5\d\d):/,
    ],
    advice: appFailures.outage,
  },
  {
    signs: ['signature', 'checksum', 'sha256', 'catalog', 'verification', 'manifest'],
    advice: pluginFailures.downloadDamaged,
  },
  {
    signs: ['interrupted before completion', 'download interrupted'],
    advice: pluginFailures.interrupted,
  },
  {
    signs: ['could not prepare a verified  … artifact'],
    advice: (hostId) => failuresOfAgent(hostId).unfetched,
  },
  {
    signs: [/\block\b/, /(?<!b)locked/, 'busy', 'ebusy', 'eagain'],
    advice: (hostId) => failuresOfAgent(hostId).busy,
  },
  {
    signs: ['enoent', 'executable was not found', 'command not found', 'not on path', 'not on the path'],
    advice: (hostId) => (hostId ? failuresOfAgent(hostId).partMissing : programFailures.fileMissing),
  },
];

/** What to tell the user about a message that is not the app's own, when its kind can be made out. */
export function adviceFor(message: string, hostId: string | undefined): Sentence | undefined {
  const lines = message.toLowerCase().split(/[\n\r\u2028\u2029]/);
  const advice = families.find(({ signs }) => signs.some((sign) => shows(lines, sign)))?.advice;
  return typeof advice === 'function' ? advice(hostId, message) : advice;
}

function shows(lines: string[], sign: Sign): boolean {
  if (sign instanceof RegExp) return lines.some((line) => sign.test(line));
  const parts = sign.split(' … ');
  return lines.some((line) => containsInOrder(line, parts));
}

function containsInOrder(line: string, parts: string[]): boolean {
  let position = 0;
  for (const part of parts) {
    const found = line.indexOf(part, position);
    if (found < 0) return false;
    position = found + part.length;
  }
  return true;
}
