import { homedir } from 'node:os';
import { buildSettings } from '../build-settings.ts';
import { errorMessage } from '../errors.ts';
import { redactSecrets } from '../text/redact-secrets.ts';

const POSIX_HOME = /\/(?:Users|home)\/[^/\s'"]+/g;
const WINDOWS_HOME = /[A-Za-z]:\\Users\\[^\\\s'"]+/g;
/**
 * Up to the last "@" before the path, since a password may hold one too. One with a "/" makes an address invalid, and
 * programs then quote it whole: no port follows its first colon.
 */
const ADDRESS_LOGIN = /:\/\/(?:[^\s/]*|[^\s/:@[]+:(?!\d*\/)[^\s@]{1,200})@/g;
/** The domain is optional so that a long word without one is passed once, not once for each of its letters. */
const WORD_OR_EMAIL = /[\w.%+-]+(@(?:[A-Za-z0-9-]+\.)+[A-Za-z]{2,})?/g;
/** So are the later segments, or each "eyJ" in a long word would search the word anew. */
const JSON_WEB_TOKEN = /\beyJ[\w-]{6,}((?:\.[\w-]+){1,2})?/g;
const API_KEY = new RegExp(`\\b${buildSettings.apiKeyPrefix}[\\w-]+`, 'g');
/**
 * In a sentence, one word after those that stand alone. Of what is assigned to a name that ends so, all until the closing
 * quote, which in JSON within JSON has as many backslashes as the first, or one word and the kind of login before it.
 */
const CREDENTIAL =
  /(\b(?:Bearer|access_token|refresh_token|token|password)\s+(?![:=]))[^\s,;]+|((?:Bearer|token|password|secret|[_-]key|apikey)[\\"']*\s*[:=]\s*)(?:(\\*["'])[\s\S]*?(?:(?<!\\)\3|$)[^\s,;]*|(?:\W?(?:Bearer|Basic|token)\s+)?[^\s,;]+)/gi;

/**
 * One short line for a text or an error, without home folders, e-mail addresses and credentials.
 *
 * @example redactForLog('ann@example.com sent token=abc') // '<email> sent token=<redacted>'
 */
export function redactForLog(value: unknown, maxLength = 300): string {
  const text = withoutOwnHome(errorMessage(value ?? ''))
    .replace(ADDRESS_LOGIN, '://<redacted>@')
    .replace(POSIX_HOME, '~')
    .replace(WINDOWS_HOME, '~')
    .replace(WORD_OR_EMAIL, (word, domain) => (domain ? '<email>' : word))
    .replace(JSON_WEB_TOKEN, (word, laterSegments) => (laterSegments ? '<token>' : word))
    .replace(API_KEY, '<token>');
  // Before "password" takes the first word that follows it: a private key is known by all of its first line.
  const line = redactSecrets(text).redacted.replace(CREDENTIAL, '$1$2<redacted>').replace(/\s+/g, ' ').trim();
  return line.length > maxLength ? `${line.slice(0, maxLength - 1)}…` : line;
}

function withoutOwnHome(text: string): string {
  const home = homedir();
  return home.length > 1 ? text.replaceAll(home, '~') : text;
}
