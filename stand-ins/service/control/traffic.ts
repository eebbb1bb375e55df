import { setTimeout as sleep } from 'node:timers/promises';
import { isRecord } from '@tarrowind/shared/json.ts';
import { z } from 'zod';
import { API_PATH } from '../api/rules/access.ts';
import { type Call, json, type Reply } from '../http/route.ts';

/** A path may leave out the API's base, and a "*" in it stands for anything. The query is never compared. */
export interface RequestFilter {
  method?: string | undefined;
  path?: string | undefined;
}

export interface LoggedRequest extends Pick<Call, 'method' | 'path' | 'query' | 'headers' | 'body'> {
  /** Null while it is not answered, and when it was dropped. */
  status: number | null;
}

export const faultSchema = z
  .strictObject({
    method: z.string().optional(),
    path: z.string().optional(),
    status: z.int().min(200).max(599).optional(),
    /** With `status`: a text is sent as it is, anything else as JSON. */
    body: z.unknown().optional(),
    headers: z.record(z.string(), z.string()).optional(),
    delayMs: z.number().min(0).optional(),
    drop: z.boolean().optional(),
    /** The request is carried out, and only then the connection dropped. */
    loseReply: z.boolean().optional(),
    /** Each address fails at first, answers when it is asked again, and so on. */
    everyOther: z.boolean().optional(),
    /** Without it the fault stays until it is cleared. */
    times: z.int().positive().optional(),
  })
  .refine(
    (fault) => fault.status || fault.drop || fault.loseReply || fault.delayMs !== undefined,
    'Give "status", "delayMs", "drop" or "loseReply".',
  );
export type Fault = z.output<typeof faultSchema>;

const SECRETS = ['authorization', 'proxy-authorization', 'cookie', 'vextal-native-device-token'];
const SECRET_FIELDS = ['refresh_token', 'device_code', 'proof', 'worker_token', 'lease_token'];
const LOG_LIMIT = 10_000;

/** Stands before every endpoint: notes what arrives, and plays the faults that were ordered. */
export class Traffic {
  #log: LoggedRequest[] = [];
  #faults: { fault: Fault; left: number; hit: Set<string> }[] = [];

  requests(filter: RequestFilter): LoggedRequest[] {
    return this.#log.filter((request) => matches(filter, request));
  }

  /** Faults that fit the same request take their turns in the order in which they were added. */
  addFault(fault: Fault): void {
    this.#faults.push({ fault, left: fault.times ?? Number.POSITIVE_INFINITY, hit: new Set() });
  }

  clearFaults(): void {
    this.#faults = [];
  }

  clearRequests(): void {
    this.#log = [];
  }

  /** The reply to the call, or undefined when its connection is to be dropped. */
  async pass(call: Call, answer: (call: Call) => Reply | Promise<Reply>): Promise<Reply | undefined> {
    const entry = withoutSecrets(call);
    if (this.#log.push(entry) > LOG_LIMIT) this.#log.shift();
    const fault = this.#takeFault(call);
    if (fault?.delayMs) await sleep(fault.delayMs, undefined, { signal: call.signal });
    if (fault?.drop) return undefined;
    const reply = fault?.status ? faultReply(fault, fault.status) : await answer(call);
    if (fault?.loseReply) return undefined;
    entry.status = reply.status;
    return reply;
  }

  #takeFault(call: Call): Fault | undefined {
    const next = this.#faults.find(({ fault, left }) => left > 0 && matches(fault, call));
    const address = `${call.method} ${call.path}`;
    if (!next || (next.fault.everyOther && next.hit.delete(address))) return undefined;
    next.hit.add(address);
    next.left--;
    return next.fault;
  }
}

function matches({ method, path }: RequestFilter, request: { method: string; path: string }): boolean {
  if (method && method.toUpperCase() !== request.method) return false;
  if (!path) return true;
  return new RegExp(`^(${API_PATH})?${path.split('*').map(RegExp.escape).join('.*')}$`).test(request.path);
}

function faultReply({ body = { error: 'a fault ordered at the stand-in' }, headers }: Fault, status: number): Reply {
  const reply = typeof body === 'string' ? { status, headers: {}, body } : json(body, status);
  return { ...reply, headers: { ...reply.headers, ...headers } };
}

function withoutSecrets({ method, path, query, headers, body }: Call): LoggedRequest {
  const masked = (fields: object) =>
    Object.entries(fields).map(([name, value]) => [name, SECRET_FIELDS.includes(name) ? '<secret>' : value]);
  return {
    method,
    path,
    query,
    headers: Object.fromEntries(Object.entries(headers).filter(([name]) => !SECRETS.includes(name))),
    body: isRecord(body) ? Object.fromEntries(masked(body)) : body,
    status: null,
  };
}
