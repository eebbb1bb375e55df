/*
 * Builds the table that maps each control socket method name to its handler. The handlers hold
 * little logic: they take the fields they need from an unchecked body, call a service, and shape
 * its result into a reply. Methods of the agent and paired-device services are merged in when
 * those services exist, and methodFamilies collects the families of the same two. Bodies that are
 * passed on whole are left for the called service to check.
 */
import { beforeLongWork } from '@tarrowind/shared/async/rest.ts';
import { isRecord } from '@tarrowind/shared/json.ts';
import { syncedDocuments } from '../context/local-documents/synced-documents.ts';
import { remoteReportingAllowed } from '../devices/phone-access/settings.ts';
import type { TokenKeeper } from '../engine/account/token-keeper.ts';
import type { MethodFamily, SocketHandler, SocketHandlers } from '../engine/control-socket/server.ts';
import type { StatusFacade } from './facades/status.ts';
import type { EngineServices } from './lifecycle.ts';
import type { PluginRuntimeRegistry } from './plugin-runtime.ts';

/** All of the engine that callers of the socket reach. */
export interface SocketReach {
  status: StatusFacade;
  tokens: TokenKeeper;
  pluginRuntime: PluginRuntimeRegistry;
  services: EngineServices;
  /**
   * When undefined, "shell.open" does nothing and replies with ok set to false.
   */
  onOpenRequest: (() => void) | undefined;
  /** Must return before the socket closes, so that the reply can leave. */
  shutDownSoon(reason: string): void;
}

/** The control socket's methods, by the names that plugins and hooks know. Those of an absent service are absent. */
export function socketMethods(reach: SocketReach): SocketHandlers {
  const { status, tokens, pluginRuntime, services, onOpenRequest } = reach;
  const { workspaces, agent, devices } = services;
  // Later keys win in this literal, so a method written out below, such as "status.get", replaces
  // one of the same name from a service spread in above it.
  return {
    ...agent?.methods,
    ...devices.paired?.methods,
    ...workspaceMethods(workspaces),
    'status.get': () => status.buildStatus(),
    'runtime.report': (body) => ({ accepted: pluginRuntime.report(body) }),
    'token.get': () => tokens.getToken(),
    'workspace.remote-reporting': async (body) => ({ allowed: await remoteReportingAllowed(required(body, 'cwd')) }),
    'login.start': () => tokens.loginStart(),
    'shell.open': () => {
      onOpenRequest?.();
      return { ok: onOpenRequest !== undefined };
    },
    shutdown: (body) => {
      // A missing or empty reason does not stop the shutdown; it is passed on as "unspecified".
      reach.shutDownSoon(optional(body, 'reason') ?? 'unspecified');
      return { ok: true };
    },
  };
}

export function methodFamilies({ agent, devices }: EngineServices): MethodFamily[] {
  return [agent?.family, devices.paired?.family].filter((family) => family !== undefined);
}

function workspaceMethods({ registry, sync, resolver }: EngineServices['workspaces']): SocketHandlers {
  return {
    'workspace.resolve': async (body) => {
      const folder = required(body, 'cwd');
      // Neither answer needs the other, so they are fetched together; if one fails, the whole call
      // fails.
      const [resolution, allowed] = await Promise.all([
        registry.resolveWorkspace(folder),
        remoteReportingAllowed(folder),
      ]);
      return { ...resolution, remote_reporting_allowed: allowed };
    },
    'sync.now': async (body) => {
      // Registered first, so that a folder seen for the first time takes part in this pass.
      const folder = optional(body, 'cwd');
      // The folder is optional: without one, nothing is registered and the pass still runs. This
      // method takes no host from the body, unlike "session.report".
      if (folder) await registry.reportSession(folder, 'claude-code');
      // The prefix tells passes asked for over the socket from others: a reason "edit" becomes
      // "ipc:edit", and none becomes "ipc:unspecified".
      return sync.syncNow(`ipc:${optional(body, 'reason') ?? 'unspecified'}`);
    },
    'session.report': async (body) => ({
      registered: await registry.reportSession(required(body, 'cwd'), required(body, 'host')),
    }),
    'memory.search': (body) => syncedDocuments.search(body),
    'memory.read': (body) => syncedDocuments.read(body),
    'resolve.start': forPrompt((body) => resolver.start(body)),
    'resolve.take': forPrompt((body) => resolver.take(body)),
    'resolve.join': forPrompt((body) => resolver.join(body)),
    'resolve.reuse': forPrompt((body) => resolver.reuse(body)),
    'resolve.reserve': forPrompt((body) => resolver.reserveDelivery(body)),
    'resolve.reserve-late': forPrompt((body) => resolver.reserveLateDelivery(body)),
    'resolve.commit': forPrompt(async (body) => ({ accepted: await resolver.commitDelivery(body) })),
    'resolve.release': async (body) => ({ released: await resolver.releaseDelivery(body) }),
    'resolve.report': async (body) => ({ accepted: await resolver.reportDelivery(body) }),
  };
}

/** A hook calls these one after another while its agent waits. */
function forPrompt(answer: (body: unknown) => Promise<unknown>): SocketHandler {
  // The work is handed over as a function and not begun here, so beforeLongWork has its say before
  // the resolver is called.
  return (body) => beforeLongWork(() => answer(body));
}

/**
 * A body that is no record, a missing field, a value of another type and an empty string all come
 * out as undefined, so callers have a single case to handle.
 */
function optional(body: unknown, field: string): string | undefined {
  const value = isRecord(body) ? body[field] : undefined;
  return typeof value === 'string' && value !== '' ? value : undefined;
}

/**
 * The error names the field. Handlers call this before they reach their service, so a bad body
 * changes nothing.
 */
function required(body: unknown, field: string): string {
  const text = optional(body, field);
  if (text === undefined) throw new Error(`${field} is required`);
  return text;
}
