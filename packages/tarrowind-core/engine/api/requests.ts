import { parseJsonWithRests } from '@tarrowind/shared/async/json-with-rests.ts';
import { fieldsOf, isRecord } from '@tarrowind/shared/json.ts';
import type { ServiceResponse } from '@tarrowind/shared/network/service-fetch.ts';
import {
  AUTH_REFUSAL_TEXTS,
  authRefusalReason,
  clearAuthRefusalsForAccount,
  readAuthRefusal,
  recordAuthRefusal,
} from '@tarrowind/shared/workspace/auth-refusals.ts';
import { type AccessTokenSource, bearer, sendWithToken } from './access-token.ts';
import { type AgentIdentity, agentHeaders } from './agent-headers.ts';
import { Attempt, pause } from './attempt.ts';
import { clipText, isTransientFetchError, refusedRequest, summarizeHttpError } from './errors.ts';
import { recordPrivateSession } from './private-sessions.ts';
import { type HttpMethod, type SessionMode, throwIfPrivateWrite, withoutQuery } from './write-gates.ts';

export interface ApiClientConfig extends SessionMode {
  baseUrl: string;
  /** Asked once for each request, and again only when its token is rejected. Its failure ends the request. */
  getAccessToken: AccessTokenSource;
  accountId?: string | undefined;
  /** With it, an account that the service refused is not asked for again from this workspace binding for a while. */
  authRefusal?: { binding: string | null; accountName: string | null } | undefined;
  /** Of a GET; no other request is repeated. */
  maxRetries?: number | undefined;
  /** Of one attempt. */
  requestTimeoutMs?: number | undefined;
  retryBaseDelayMs?: number | undefined;
  /** Once it has fired, nothing more is asked, nor asked again. */
  ended?: AbortSignal | undefined;
}

export interface ApiRequestOptions extends AgentIdentity {
  /** False leaves out the client's own account. */
  includeAccount?: boolean | undefined;
  /** Replaces the client's own account for this call. */
  accountId?: string | undefined;
  maxRetries?: number | undefined;
  requestTimeoutMs?: number | undefined;
  signal?: AbortSignal | undefined;
}

/** The options of an operation that lets its caller choose nothing but the account. */
export type AccountOption = Pick<ApiRequestOptions, 'accountId'>;

/** A request that may leave the computer. */
export interface PreparedRequest {
  url: string;
  init: { method: HttpMethod; headers: Record<string, string>; body: string | null };
  accountId: string | undefined;
}

type WholeReply = Omit<ServiceResponse, 'bytes'> & { bytes: Buffer; askedAt: number };

const DEFAULT_RETRIES = 2;
const DEFAULT_TIMEOUT_MS = 15_000;
const DEFAULT_RETRY_DELAY_MS = 250;
const RETRIED_STATUSES = new Set([408, 429, 500, 502, 503, 504, 520, 521, 522, 523, 524]);
/** No encoding keeps a URL parser from resolving these, so an id of dots would reach another operation. */
const DOT_SEGMENT = /\/\.\.?(?:\/|$)/;

export const MAX_ERROR_TEXT = 300;

/** The road of every request to the service's API: gates, headers, retries, and what a reply leaves behind. */
export class ApiRequests {
  readonly #config: ApiClientConfig;
  readonly #refusalCleared = new Set<string>();

  constructor(config: ApiClientConfig) {
    this.#config = config;
  }

  get defaultAccountId(): string | undefined {
    return this.#config.accountId;
  }

  /**
   * The reply's JSON as the service sent it, or null when there is none. A refusal is a `VextalApiError`; a request
   * without a reply fails with a plain error.
   */
  async request<Reply = unknown>(
    method: HttpMethod,
    path: string,
    body?: unknown,
    options: ApiRequestOptions = {},
  ): Promise<Reply> {
    const prepared = await this.prepare(method, path, body, 'application/json', options);
    const response = await this.sendWithToken(prepared, () => this.#exchange(prepared, options));
    // A listing of documents holds all their texts.
    const reply = (await parseJsonWithRests(response.bytes)) ?? null;
    const fields = fieldsOf(reply);
    const refusal = await this.noteAuthOutcome(response.status, reply, prepared.accountId);
    await notePrivateMode(response, fields, prepared.accountId);
    if (response.ok) return reply as Reply;
    const explanation =
      typeof fields.error === 'string' && fields.error
        ? clipText(fields.error, MAX_ERROR_TEXT)
        : summarizeHttpError(response.status, response.bytes.toString());
    const code = refusal ?? modeRefusalOf(fields);
    throw refusedRequest(method, path, response.status, explanation, code, isRecord(reply));
  }

  /** Passes a request through the gates and gives it its address and headers. */
  async prepare(
    method: HttpMethod,
    path: string,
    body: unknown,
    accept: string,
    options: ApiRequestOptions,
  ): Promise<PreparedRequest> {
    if (DOT_SEGMENT.test(withoutQuery(path))) throw new Error(`${method} ${path}: "." and ".." are not identifiers.`);
    throwIfPrivateWrite(this.#config, method, path);
    const accountId = this.refusalAccountId(options.includeAccount ?? true, options.accountId);
    await this.throwIfAuthRefused(method, path, accountId);
    const headers = await this.authHeaders(options.includeAccount, options);
    if (options.accountId) headers['Vextal-Account-Id'] = options.accountId;
    headers.Accept = accept;
    if (body !== undefined) headers['Content-Type'] = 'application/json';
    const url = this.#config.baseUrl.replace(/\/+$/, '') + path;
    return { url, init: { method, headers, body: body === undefined ? null : JSON.stringify(body) }, accountId };
  }

  /** Sends a prepared request, and once more when its token is rejected and there is another. */
  sendWithToken<Reply extends Pick<ServiceResponse, 'status' | 'body'>>(
    { init }: PreparedRequest,
    send: () => Promise<Reply>,
  ): Promise<Reply> {
    return sendWithToken(init.headers, this.#config.getAccessToken, send);
  }

  async authHeaders(includeAccount = true, agent: AgentIdentity = {}): Promise<Record<string, string>> {
    const { accountId, privateSession, readOnlySession } = this.#config;
    const headers: Record<string, string> = {
      Authorization: bearer(await this.#config.getAccessToken()),
      ...agentHeaders(agent),
    };
    if (includeAccount && accountId) headers['Vextal-Account-Id'] = accountId;
    if (privateSession) headers['Vextal-Private'] = '1';
    else if (readOnlySession) headers['Vextal-Private'] = 'read-only';
    return headers;
  }

  /** The account that a call acts for, if any. */
  refusalAccountId(includeAccount: boolean, explicitAccountId?: string): string | undefined {
    return explicitAccountId || (includeAccount ? this.#config.accountId : undefined);
  }

  timeoutMs(options: ApiRequestOptions): number {
    return options.requestTimeoutMs ?? this.#config.requestTimeoutMs ?? DEFAULT_TIMEOUT_MS;
  }

  /** The wait after an attempt, counted from 1. */
  backoffMs(attempt: number): number {
    return (this.#config.retryBaseDelayMs ?? DEFAULT_RETRY_DELAY_MS) * 2 ** (attempt - 1);
  }

  async throwIfAuthRefused(method: HttpMethod, path: string, accountId: string | undefined): Promise<void> {
    const { authRefusal } = this.#config;
    const refusal = authRefusal && accountId ? await readAuthRefusal(accountId, authRefusal.binding) : undefined;
    if (!refusal) return;
    const text = `${AUTH_REFUSAL_TEXTS[refusal.reason]} (recently refused; not retried — run /vextal-link or /vextal-login)`;
    throw refusedRequest(method, path, 403, text, refusal.reason);
  }

  /** Lifts or records the refusal of an account as a reply tells, and gives the reason of a refusal. */
  async noteAuthOutcome(status: number, reply: unknown, accountId: string | undefined): Promise<string | undefined> {
    if (!accountId) return undefined;
    if (status >= 200 && status < 300) {
      if (this.#refusalCleared.has(accountId)) return undefined;
      this.#refusalCleared.add(accountId);
      await clearAuthRefusalsForAccount(accountId);
      return undefined;
    }
    const reason = authRefusalReason(status, reply);
    const { authRefusal } = this.#config;
    if (reason && authRefusal) {
      this.#refusalCleared.delete(accountId);
      const accountName = accountId === this.#config.accountId ? authRefusal.accountName : null;
      await recordAuthRefusal(accountId, authRefusal.binding, reason, accountName).catch(() => {});
    }
    return reason ?? undefined;
  }

  async #exchange({ url, init }: PreparedRequest, options: ApiRequestOptions): Promise<WholeReply> {
    const retries = init.method === 'GET' ? (options.maxRetries ?? this.#config.maxRetries ?? DEFAULT_RETRIES) : 0;
    for (let number = 1; ; number++) {
      this.#config.ended?.throwIfAborted();
      const mayRetry = number <= retries;
      const attempt = new Attempt(url, this.timeoutMs(options), options.signal);
      const askedAt = Date.now();
      try {
        const response = await attempt.send(init);
        const bytes = await response.bytes();
        if (!mayRetry || !RETRIED_STATUSES.has(response.status)) return { ...response, bytes, askedAt };
      } catch (failure) {
        if (!mayRetry || options.signal?.aborted || !isTransientFetchError(failure)) throw attempt.noReply(failure);
      } finally {
        attempt.end();
      }
      await pause(this.backoffMs(number), options.signal);
    }
  }
}

function modeRefusalOf({ code }: Record<string, unknown>): string | undefined {
  return code === 'private_mode' || code === 'read_only_mode' ? code : undefined;
}

/** A success that names no mode says that none is on. A file that cannot be written does not fail the request. */
async function notePrivateMode(
  { ok, headers, askedAt }: WholeReply,
  fields: Record<string, unknown>,
  accountId: string | undefined,
): Promise<void> {
  const refusal = modeRefusalOf(fields);
  if (!accountId || !(ok || refusal)) return;
  const until = headers.get('Vextal-Private-Until') ?? fields.private_until;
  const level = headers.get('Vextal-Private-Level') ?? (refusal === 'read_only_mode' ? 'read_only' : null);
  const end = typeof until === 'string' ? until : null;
  await recordPrivateSession(accountId, end, Date.now(), level, askedAt).catch(() => {});
}
