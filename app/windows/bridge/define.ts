/**
 * The words in which a bridge's members are declared. A member is declared once; the page's calls, the shell's
 * handlers and the desktop layer's tree all follow from that declaration.
 *
 * @example
 * const settings = area('settings', {
 *   setAutostart: ask<[enabled: boolean], boolean>(),
 *   onChanged: push<[enabled: boolean]>(),
 * });
 */

import type { Exchange, Passing, Sent, Told } from '@tarrowind/shared/agent/exchange.ts';

/** Turns what the page passed into the request's arguments. It runs in the shell, before any check: it must not fail. */
type Shape = (...passed: unknown[]) => unknown[];

interface Request {
  /** Names the request. Members of several bridges that have the same channel are the same request. */
  channel: string;
  shape: Shape;
}

/** A request of the page. `types` never has a value; it only carries the member's types. */
export interface Ask<Args extends unknown[] = unknown[], Answer = unknown> extends Request {
  kind: 'call';
  types?: { args: Args; answer: Answer };
}

/** Something that the shell tells the page without being asked. */
export interface Push<Payload extends unknown[] = unknown[]> {
  kind: 'listen';
  types?: { payload: Payload };
}

/** A push of a ticket, which comes back as a request together with the result of the page's callback. */
export interface Reply<Result = unknown, Answer = unknown> extends Request {
  kind: 'reply';
  types?: { result: Result; answer: Answer };
}

export type Member = Ask | Push | Reply;

export interface Contract {
  readonly [name: string]: Member | Contract;
}

/** The answer of a request that has nothing to tell but that it was done. */
export interface Done {
  ok: true;
}

/** The object that a page gets for a contract. */
export type Bridge<C> = {
  readonly [M in keyof C]: C[M] extends Ask<infer Args, infer Answer>
    ? (...args: Args) => Promise<Answer>
    : C[M] extends Push<infer Payload>
      ? (callback: (...payload: Payload) => void) => () => void
      : C[M] extends Reply<infer Result>
        ? (callback: () => Result | Promise<Result>) => () => void
        : Bridge<C[M]>;
};

/** What the shell must answer to each request of an area. Type its handlers from this, and none can be forgotten. */
export type Answers<Area> = {
  [M in keyof Area as Area[M] extends Request ? M : never]: Area[M] extends { types?: { answer: infer Answer } }
    ? Answer
    : never;
};

/** The values that the shell sends with each push of an area, under the name that the window knows it by. */
export type Pushes<Area, Prefix extends string = ''> = {
  [M in keyof Area & string as Area[M] extends Push | Reply ? `${Prefix}${M}` : never]: Area[M] extends Push<
    infer Payload
  >
    ? Payload
    : [ticket: string];
};

const unchanged: Shape = (...passed) => passed;

/** @param options.name the channel's last word, where that is not the member's name */
export function ask<Args extends unknown[], Answer>(options: { name?: string; shape?: Shape } = {}): Ask<Args, Answer> {
  return { kind: 'call', channel: options.name ?? '', shape: options.shape ?? unchanged };
}

export function push<Payload extends unknown[]>(): Push<Payload> {
  return { kind: 'listen' };
}

export function reply<Result, Answer>(shape: Shape): Reply<Result, Answer> {
  return { kind: 'reply', channel: '', shape };
}

/** Gives each request among the members its channel, "tarrowind:<area>:<name>". */
export function area<Members extends Record<string, Member>>(name: string, members: Members): Members {
  const named = Object.entries(members).map(([key, member]) => [
    key,
    member.kind === 'listen' ? member : { ...member, channel: `tarrowind:${name}:${member.channel || key}` },
  ]);
  return Object.fromEntries(named);
}

/** The shape of a request whose one argument is a record of the passed values. One with a "?" is left out when empty. */
export function asRecord(...fields: readonly string[]): Shape {
  return (...passed) => [
    Object.fromEntries(
      fields.flatMap((field, index) =>
        field.endsWith('?') && !passed[index] ? [] : [[field.replace('?', ''), passed[index]]],
      ),
    ),
  ];
}

/**
 * The members for the requests of a table, as its names say that the page passes them.
 *
 * @example area('devices', asksOf<DeviceTable, typeof deviceRequests>(deviceRequests))
 */
export function asksOf<Table extends Record<string, Exchange>, Names extends Record<keyof Table, Passing>>(
  names: Names,
): { [Name in keyof Table]: Ask<Passed<Sent<Table[Name]>, Names[Name]>, Told<Table[Name]>> } {
  const members = Object.entries<Passing>(names).map(([name, { channel = '', values }]): [string, Ask] => [
    name,
    { kind: 'call', channel, shape: values?.length ? asRecord(...values) : unchanged },
  ]);
  return Object.fromEntries(members) as never;
}

/** What the page passes for a request. Nothing fits when a member that it must have is not among the values. */
type Passed<Request, How extends Passing> = How extends { values: infer Fields extends readonly unknown[] }
  ? Pick<Request, Fields[number] & keyof Request> extends Request
    ? Values<Request, Fields>
    : never
  : [Request];

type Values<Request, Fields> = Fields extends readonly [infer Field, ...infer Rest]
  ? Field extends `${infer Name extends keyof Request & string}?`
    ? [value?: Request[Name], ...Values<Request, Rest>]
    : [value: Request[Field & keyof Request], ...Values<Request, Rest>]
  : [];

export function isMember(entry: Member | Contract): entry is Member {
  return typeof entry.kind === 'string';
}
