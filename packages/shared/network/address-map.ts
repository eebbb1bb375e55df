/** Leads the service's and the models' hosts to stand-ins on this computer when `VEXTAL_STAND_IN` names their file. */
import { readFileSync } from 'node:fs';
import { localModelBases, providerBases, serviceHosts } from '../build-settings.ts';
import { errorMessage } from '../errors.ts';
import { fieldsOf, isRecord } from '../json.ts';

/** Where a connection for a mapped host goes. The certificate is still checked against the host's own name. */
export interface StandInRoute {
  host: string;
  port: number;
  servername: string;
  ca: string;
}

/** The file's `models`: the ports of the model stand-ins. With "real" in their place, models are not mapped. */
export type ModelPorts = Partial<Record<'providers' | keyof typeof localModelBases, number>>;

const LOOPBACK = '127.0.0.1';
/** Nothing listens there. */
const CLOSED_PORT = 1;
const MAPPED_HOSTS: ReadonlySet<string> = new Set(Object.values(serviceHosts));

/** The connection options that reach the stand-in in place of this address, or undefined when it is not mapped. */
export function standInRoute(address: URL): StandInRoute | undefined {
  const file = process.env.VEXTAL_STAND_IN;
  const secure = address.protocol === 'https:' || address.protocol === 'wss:';
  if (!file || !secure || !MAPPED_HOSTS.has(address.host)) return undefined;
  const { port, ca } = readStandIn(file);
  return { host: LOOPBACK, servername: address.hostname, port, ca };
}

/**
 * Where plain HTTP reaches the stand-in of a public provider or of a usual local model server; undefined when the
 * address is not mapped. One without a stand-in is refused, so that no test finds a real one.
 */
export function modelStandInRoute({ origin }: URL): { host: string; port: number } | undefined {
  const file = process.env.VEXTAL_STAND_IN;
  if (!file) return undefined;
  const isAt = (base: string) => base.startsWith(`${origin}/`);
  const name = Object.values(providerBases).some(isAt)
    ? 'providers'
    : Object.entries(localModelBases).find(([, base]) => isAt(base))?.[0];
  if (!name) return undefined;
  const { models } = JSON.parse(readFileSync(file, 'utf8'));
  return models === 'real' ? undefined : { host: LOOPBACK, port: models?.[name] ?? CLOSED_PORT };
}

/** The keys with which the stand-in signs what it publishes (SPKI PEM, by key id); none unless it is in use. */
export function standInKeys(): Record<string, string> {
  const file = process.env.VEXTAL_STAND_IN;
  return file ? readStandIn(file).keys : {};
}

/**
 * The address to hand to the user's browser. A browser does not know the stand-in's certificate, so the stand-in
 * shows its pages, and nothing else, over plain HTTP on the same loopback port. Check an address before mapping it.
 *
 * @example browserAddress('https://auth.vextal.example/activate') // 'http://127.0.0.1:41234/activate'
 */
export function browserAddress(address: string): string {
  const url = URL.parse(address);
  const route = url && standInRoute(url);
  return route ? `http://${route.host}:${route.port}${url.pathname}${url.search}${url.hash}` : address;
}

/**
 * For a packaged app, before its first request: no environment may send a user's tokens elsewhere.
 * The programs that the app starts don't inherit the variable either. Answers whether it was set.
 */
export function refuseStandIn(): boolean {
  const wasSet = Boolean(process.env.VEXTAL_STAND_IN);
  delete process.env.VEXTAL_STAND_IN;
  return wasSet;
}

/** Read each time, since a restarted stand-in has a new port. That takes microseconds, and a packaged app never does. */
function readStandIn(file: string): { port: number; ca: string; keys: Record<string, string> } {
  try {
    const line: unknown = JSON.parse(readFileSync(file, 'utf8'));
    if (!isRecord(line) || typeof line.port !== 'number' || typeof line.ca !== 'string') {
      throw new Error('it lacks "port" or "ca"');
    }
    const keys = Object.entries(fieldsOf(line.keys)).map(([id, pem]) => [id, String(pem)]);
    return { port: line.port, ca: readFileSync(line.ca, 'utf8'), keys: Object.fromEntries(keys) };
  } catch (cause) {
    const problem = `VEXTAL_STAND_IN names ${file}, which does not describe a stand-in (${errorMessage(cause)}).`;
    throw new Error(`${problem} Save the line that the stand-in prints there, or unset the variable.`, { cause });
  }
}
