/** How an operation forms its path and takes what it needs from the reply. */
import { isRecord } from '@tarrowind/shared/json.ts';

/**
 * A path whose identifiers are percent-encoded.
 *
 * @example route`/plans/${'a/b'}` // "/plans/a%2Fb"
 */
export function route(fixed: TemplateStringsArray, ...ids: string[]): string {
  return String.raw({ raw: fixed }, ...ids.map(encodeURIComponent));
}

type QueryValue = string | number | boolean | null | undefined;

/**
 * A path with those parameters that have a value, in the order given; a list repeats its name.
 *
 * @example withQuery('/documents', { kind: ['memory', 'plan'], path: '' }) // "/documents?kind=memory&kind=plan"
 */
export function withQuery(path: string, parameters: Record<string, QueryValue | readonly QueryValue[]>): string {
  const query = new URLSearchParams();
  for (const [name, values] of Object.entries(parameters)) {
    for (const value of [values].flat()) {
      if (value) query.append(name, String(value));
    }
  }
  return query.size > 0 ? `${path}?${query}` : path;
}

/** As a filter, a null project asks for what belongs to no project; an absent one does not filter. */
export function projectFilter(projectId: string | null | undefined): string | undefined {
  return projectId === null ? 'null' : projectId;
}

/** The member of a reply that an operation answers with. */
export async function memberOf<Member = unknown>(pending: Promise<unknown>, name: string): Promise<Member> {
  const reply = await pending;
  if (!isRecord(reply) || reply[name] === undefined) throw new Error(`Vextal's reply has no "${name}". Try again.`);
  return reply[name] as Member;
}
