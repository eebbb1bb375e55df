/** The stand-in's back door for tests and curious people. README.md lists what it offers. */
import { codingAgentIds } from '@tarrowind/shared/coding-agents.ts';
import { z } from 'zod';
import type { ChangeFeed } from '../change-feed.ts';
import { addDemoAccount } from '../data/demo-account.ts';
import { demo } from '../data/demo-ids.ts';
import { tables } from '../data/tables.ts';
import type { LoopbackPort } from '../http/loopback-port.ts';
import { type Call, dispatch, found, json, noSuchEndpoint, type Reply, type Route } from '../http/route.ts';
import type { Service } from '../service.ts';
import { pendingCode } from '../tenant/confirm-page.ts';
import { workflowControlRoutes } from '../workflows/control-routes.ts';
import { dataRoutes } from './data-routes.ts';
import { switchesSchema } from './switches.ts';
import { faultSchema, type Traffic } from './traffic.ts';

export interface Controlled extends Service {
  traffic: Traffic;
  feed: ChangeFeed;
  port: LoopbackPort;
}

/**
 * Whoever names no user acts as the demo user.
 */
const signer = z.object({ userId: z.string().default(demo.userId) });
const tokenOrder = signer.extend({ lifetimeSeconds: z.number().optional() });
const channelDrop = z.strictObject({
  table: z.string().optional(),
  accountId: z.string().optional(),
  error: z.string().optional(),
});
/**
 * The id is not taken from the body, because the agent's id becomes the row's id. An order without
 * `host` is meant for every agent.
 */
const pluginOrder = tables.pluginReleases.omit({ id: true }).extend({ host: z.enum(codingAgentIds).optional() });
const releaseOrder = tables.appReleases
  .omit({ id: true })
  .extend({ channel: z.enum(['stable', 'beta-test']).default('stable') });

/**
 * The type before parsing, in which fields with a default, such as `channel`, may be left out.
 */
export type AppReleaseOrder = z.input<typeof releaseOrder>;
export type PluginOrder = z.input<typeof pluginOrder>;

/**
 * The port is required: "localhost:4000" fits, while "localhost" alone or any other name with a
 * port does not.
 */
const LOOPBACK_HOST = /^(127\.0\.0\.1|localhost):\d+$/;

/**
 * The route lists are built once and share the objects in `parts`. Whatever changes these must do
 * so in place, since a replacement would not reach the routes.
 */
export function controlInterface(parts: Controlled): (call: Call) => Promise<Reply> {
  const routes = [
    ...signInRoutes(parts),
    ...behaviourRoutes(parts),
    ...publisherRoutes(parts),
    ...dataRoutes(parts.store),
    ...workflowControlRoutes(parts.store),
  ];
  return async (call) => {
    // Any web page can send a request to a loopback port.
    if (call.headers.origin || !LOOPBACK_HOST.test(call.headers.host ?? '')) {
      return json({ error: 'The control interface does not answer web pages.' }, 403);
    }
    // `dispatch` gives nothing when no route fits, and only then does the general answer follow.
    return dispatch(routes, call) ?? noSuchEndpoint(call);
  };
}

function signInRoutes({ store, tokens, switches }: Controlled): Route[] {
  const user = (id: string) => found(store.get('users', id), 'user');
  // Only a code that is still pending can be answered. For an approval the user is looked up
  // before that, so an unknown user leaves the code untouched. It returns nothing, which `route`
  // turns into `{ ok: true }`.
  const answerCode = (userCode: string, state: 'approved' | 'denied', userId: string | null) => {
    store.put('deviceCodes', { ...found(pendingCode(store, userCode), 'pending code'), state, user_id: userId });
  };
  return [
    route('POST', '/codes/:id/approve', ({ body }, code) =>
      answerCode(code, 'approved', user(signer.parse(body ?? {}).userId).id),
    ),
    route('POST', '/codes/:id/deny', (_, code) => answerCode(code, 'denied', null)),
    route('POST', '/tokens', ({ body }) => {
      // The default is read from the switches at each call, so a changed switch counts from the
      // next token on.
      const { userId, lifetimeSeconds = switches.tokenLifetimeSeconds } = tokenOrder.parse(body ?? {});
      return tokens.grant(user(userId), lifetimeSeconds);
    }),
  ];
}

/**
 * Posted switches are laid over the current ones and checked together before anything is assigned.
 * `{ "pollIntervalSeconds": 5 }` therefore leaves the others alone, and an invalid value changes
 * nothing.
 */
function behaviourRoutes(parts: Controlled): Route[] {
  const { traffic, switches, feed, port } = parts;
  return [
    route('GET', '/requests', ({ query }) => traffic.requests(query)),
    route('DELETE', '/requests', () => traffic.clearRequests()),
    route('POST', '/faults', ({ body }) => traffic.addFault(faultSchema.parse(body))),
    route('DELETE', '/faults', () => traffic.clearFaults()),
    route('GET', '/switches', () => switches),
    route('POST', '/switches', ({ body }) =>
      Object.assign(switches, switchesSchema.parse({ ...switches, ...z.looseObject({}).parse(body) })),
    ),
    route('GET', '/channels', () => feed.channels()),
    route('POST', '/channels/drop', ({ body }) => ({ dropped: feed.drop(channelDrop.parse(body ?? {})) })),
    route('POST', '/stop', () => port.close()),
    route('POST', '/start', () => port.open()),
    route('POST', '/reset', () => reset(parts)),
  ];
}

function publisherRoutes({ store, releaseKey }: Controlled): Route[] {
  return [
    route('POST', '/plugins', ({ body }) => {
      const { host, ...release } = pluginOrder.parse(body);
      // Writes one row for each agent, with the agent's id as key, and answers with a list even
      // when a single host was named.
      return (host ? [host] : codingAgentIds).map((id) => store.put('pluginReleases', { id, ...release }));
    }),
    route('POST', '/releases', ({ body }) => {
      const { channel, ...release } = releaseOrder.parse(body);
      // The channel serves as the row's id, so an order without one is stored under "stable".
      return store.put('appReleases', { id: channel, ...release });
    }),
    route('POST', '/signatures', ({ body }) => ({
      signature: releaseKey.sign(z.object({ text: z.string() }).parse(body).text),
    })),
  ];
}

/** As after the first start, but with the same keys: an access token of the demo user stays good. */
async function reset({ store, switches, traffic, feed, port }: Controlled): Promise<void> {
  // The demo account can be added only after the clearing, which would otherwise take it away
  // again.
  store.clear();
  addDemoAccount(store);
  // Parsing an empty object yields the default of every switch. They are copied into the existing
  // object because the routes hold on to that one.
  Object.assign(switches, switchesSchema.parse({}));
  traffic.clearFaults();
  traffic.clearRequests();
  // No criteria means all channels, and without an `error` they are closed with no message before
  // it.
  feed.drop({});
  // Undoes an earlier `/stop`.
  await port.open();
}

function route(method: string, path: string, work: (call: Call, id: string) => unknown): Route {
  // Only null and undefined become `{ ok: true }`; an empty list or a zero is sent as it is.
  // Awaiting the work lets it be synchronous or not.
  return { method, path, handle: async (call, id) => json((await work(call, id)) ?? { ok: true }) };
}
