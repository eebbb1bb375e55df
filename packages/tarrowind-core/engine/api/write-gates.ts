/** Which requests a private or read-only session may not send. */
import { progressiveResolveUnavailable, VextalApiError } from './errors.ts';

export type HttpMethod = 'GET' | 'POST' | 'PUT' | 'PATCH' | 'DELETE';

export interface SessionMode {
  /** Nothing may be written. */
  privateSession?: boolean | undefined;
  /** Team memory may not be changed. */
  readOnlySession?: boolean | undefined;
}

const PRIVATE_POSTS = new Set(['/resolve', '/projects/resolve', '/deploy-guard']);
/**
 * The name must end at a slash or at the end of the path: "/memory/x" matches, "/memoryx" does
 * not.
 */
const TEAM_MEMORY = /^\/(?:scribe|memory|documents|decisions|inbox|promote)(?:\/|$)/;
/**
 * These lie under team memory but count as no change to it, so a read-only session may still send
 * them.
 */
const READ_ONLY_POSTS = /^\/(?:documents\/search|decisions\/[^/]+\/asked)$/;

export function withoutQuery(path: string): string {
  // The `s` flag lets the dot match line breaks too, so the whole query goes.
  return path.replace(/\?.*/s, '');
}

export function isPrivateModeAllowed(method: HttpMethod, path: string): boolean {
  return method === 'GET' || (method === 'POST' && PRIVATE_POSTS.has(withoutQuery(path)));
}

export function isReadOnlyBlockedWrite(method: HttpMethod, path: string): boolean {
  const route = withoutQuery(path);
  return method !== 'GET' && TEAM_MEMORY.test(route) && !(method === 'POST' && READ_ONLY_POSTS.test(route));
}

export function throwIfPrivateWrite(mode: SessionMode, method: HttpMethod, path: string): void {
  if (mode.privateSession) {
    // Returning before the read-only check lets nothing through: that check passes GET as well,
    // and no path in `PRIVATE_POSTS` is under `TEAM_MEMORY`.
    if (isPrivateModeAllowed(method, path)) return;
    // Raises the same error as a service without the stream, so the caller can turn to the
    // one-shot "/resolve", which private mode allows.
    if (method === 'POST' && withoutQuery(path) === '/resolve/v2') throw progressiveResolveUnavailable();
    throw new VextalApiError(
      `${method} ${path}: skipped — Vextal private mode is on for this session (turn it off with /vextal-private off)`,
      423,
      'private_mode',
    );
  }
  if (mode.readOnlySession && isReadOnlyBlockedWrite(method, path)) {
    throw new VextalApiError(
      `${method} ${path}: skipped — Vextal read-only mode is on for this session, so nothing may change team memory (turn it off with /vextal-private off)`,
      423,
      'read_only_mode',
    );
  }
}
