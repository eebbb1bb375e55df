/**
 * The methods that plugins and hooks call, one function each. All answer undefined when the app is not there.
 * Where the reply's record belongs to a service of the app, the caller names its type.
 */
import { type RequestOptions, tarrowindRequest } from './client.ts';
import { MAX_TARROWIND_PROTOCOL, MIN_TARROWIND_PROTOCOL } from './protocol.ts';
import type { DaemonStatus } from './status.ts';

const MIN_TOKEN_LIFE_MS = 60_000;

export interface TokenReply {
  access_token: string;
  expires_at: number;
}

/** The app's status, when it speaks a protocol that this client knows. */
export async function tarrowindStatus(options?: RequestOptions): Promise<DaemonStatus | undefined> {
  const status = await tarrowindRequest<DaemonStatus>('status.get', {}, options);
  const understood = status && status.protocol >= MIN_TARROWIND_PROTOCOL && status.protocol <= MAX_TARROWIND_PROTOCOL;
  return understood ? status : undefined;
}

/** The app's access token, when it is good for more than a minute. */
export async function tarrowindGetToken(): Promise<TokenReply | undefined> {
  const token = await tarrowindRequest<TokenReply>('token.get');
  return token && token.expires_at - Date.now() > MIN_TOKEN_LIFE_MS ? token : undefined;
}

export function tarrowindResolveWorkspace<Reply>(cwd: string): Promise<Reply | undefined> {
  return tarrowindRequest('workspace.resolve', { cwd });
}

export function tarrowindRemoteReporting(cwd: string): Promise<{ allowed: boolean } | undefined> {
  return tarrowindRequest('workspace.remote-reporting', { cwd });
}

export function tarrowindSyncNow<Reply>(body: { cwd?: string; reason: string }): Promise<Reply | undefined> {
  return tarrowindRequest('sync.now', body);
}

export function tarrowindSearchLocal<Reply>(body: object): Promise<Reply | undefined> {
  return tarrowindRequest('memory.search', body);
}

export function tarrowindReadLocal<Reply>(body: object): Promise<Reply | undefined> {
  return tarrowindRequest('memory.read', body);
}

/** Whether the session's folder was new to the app. */
export async function tarrowindReportSession(body: { cwd: string; host: string }): Promise<boolean> {
  return (await tarrowindRequest<{ registered: boolean }>('session.report', body))?.registered ?? false;
}

/** A request that the app may hold for `wait_ms` before it answers. */
type WaitingBody = { wait_ms: number; [member: string]: unknown };

export function tarrowindResolveStart<Reply>(body: object, options?: RequestOptions): Promise<Reply | undefined> {
  return tarrowindRequest('resolve.start', body, options);
}

export function tarrowindResolveTake<Reply>(body: WaitingBody): Promise<Reply | undefined> {
  return tarrowindRequest('resolve.take', body, { timeoutMs: Math.max(250, body.wait_ms + 250) });
}

export function tarrowindResolveJoin<Reply>(body: WaitingBody): Promise<Reply | undefined> {
  return tarrowindRequest('resolve.join', body, { timeoutMs: Math.max(250, body.wait_ms + 250) });
}

export function tarrowindResolveReuse<Reply>(body: WaitingBody): Promise<Reply | undefined> {
  return tarrowindRequest('resolve.reuse', body, { timeoutMs: Math.max(250, Math.min(4500, body.wait_ms + 500)) });
}

export function tarrowindReserveResolveDelivery<Reply>(
  body: object,
  options?: RequestOptions,
): Promise<Reply | undefined> {
  return tarrowindRequest('resolve.reserve', body, options);
}

export function tarrowindReserveLateResolveDelivery<Reply>(
  body: object,
  options?: RequestOptions,
): Promise<Reply | undefined> {
  return tarrowindRequest('resolve.reserve-late', body, options);
}

export async function tarrowindCommitResolveDelivery(
  body: object,
  options?: RequestOptions,
): Promise<boolean | undefined> {
  return (await tarrowindRequest<{ accepted: boolean }>('resolve.commit', body, options))?.accepted;
}

export async function tarrowindReleaseResolveDelivery(
  body: object,
  options?: RequestOptions,
): Promise<boolean | undefined> {
  return (await tarrowindRequest<{ released: boolean }>('resolve.release', body, options))?.released;
}

export async function tarrowindReportResolveDelivery(
  body: object,
  options?: RequestOptions,
): Promise<boolean | undefined> {
  return (await tarrowindRequest<{ accepted: boolean }>('resolve.report', body, options))?.accepted;
}
