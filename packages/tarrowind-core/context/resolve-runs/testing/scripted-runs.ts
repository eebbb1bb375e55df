/** A coordinator with real storage and a real client, whose service says what the test tells it to, and when. */
import type { ServerResponse } from 'node:http';
import type { ResolvePayload } from '@tarrowind/shared/app-records/resolve-payload.ts';
import type { PhaseName, ResolveRunRef } from '@tarrowind/shared/control-socket/resolve-replies.ts';
import { userConfigPath } from '@tarrowind/shared/files/user-config.ts';
import { recordingLogger } from '@tarrowind/shared/testing/recording-logger.ts';
import { onTestFinished } from 'vitest';
import { type Answer, recordingService, reply } from '../../../engine/api/testing/recording-service.ts';
import { completeReceipt, documentOf, payloadOf } from '../../bundle/testing/payloads.ts';
import type { ResolveContext } from '../context-provider.ts';
import { ResolveCoordinator } from '../coordinator.ts';
import { normaliseWorkspaceSignals } from '../requests/workspace-signals.ts';

/**
 * Spread into both payloads, so the full phase holds the core document again and adds the memory
 * documents `a` and `b`.
 */
const core = { required_core: [documentOf('core')], required_core_status: completeReceipt('core') };
export const hotPayload = payloadOf(core);
export const fullPayload = payloadOf({ ...core, memory: [documentOf('a'), documentOf('b')] });

/**
 * The deadline lies a minute after the call by `Date.now()`, so a faked clock moves it too.
 * `changes` is spread last and can replace any member, even `deadline_at`.
 */
export function startBody(changes: object = {}) {
  const deadline_at = new Date(Date.now() + 60_000).toISOString();
  return {
    turn_id: 't1',
    task: 'Fix the cart',
    cwd: '/shop',
    host: 'codex',
    session_id: 's1',
    deadline_at,
    ...changes,
  };
}

export function runFileOf({ resolve_id }: Pick<ResolveRunRef, 'resolve_id'>): string {
  return userConfigPath('resolve-runs', `${resolve_id}.json`);
}

export type ScriptedRuns = Awaited<ReturnType<typeof scriptedRuns>>;

/**
 * Must be called while a test runs, since it registers its own cleanup. Members of `context`
 * replace the usual ones in what the coordinator gets as its context.
 */
export async function scriptedRuns(context: Partial<ResolveContext> = {}) {
  let opened = Promise.withResolvers<ServerResponse>();
  // Sends the headers at once but neither body nor end, so the client has an open stream. The
  // response goes to whoever awaits `opened`, which is how `begin` gets hold of it.
  const holdOpen: Answer = (response) => {
    response.writeHead(200, { 'content-type': 'application/x-ndjson' }).flushHeaders();
    opened.resolve(response);
  };
  /** Each can be replaced at any time. */
  const answers = { stream: holdOpen, replay: reply(404), oneShot: reply(500), report: reply(200) };
  const service = await recordingService((response, request) => {
    // This table is built anew for each request, so an answer that a test replaces holds from the
    // next request on. A line that matches neither key goes to `replay` if it is a GET, otherwise
    // to `report`.
    const byLine = { 'POST /resolve/v2': answers.stream, 'POST /resolve': answers.oneShot }[request.line];
    (byLine ?? (request.line.startsWith('GET') ? answers.replay : answers.report))(response, request);
  });
  const log = recordingLogger();
  const usual = { accountId: 'own', projectId: 'shop', api: service.client() };
  // Each call makes a new coordinator on the same service, client and log, so after a restart only
  // what was stored can carry a run over.
  const build = () =>
    new ResolveCoordinator({
      log,
      resolveContext: async ({ cwd, workspace_signals }) => ({
        ...usual,
        workspaceSignals: normaliseWorkspaceSignals(workspace_signals, cwd),
        ...context,
      }),
    });

  // The methods go through `runs.coordinator` at each call, so they reach the new one after a
  // restart. A test that destructures `coordinator` keeps the stopped one.
  const runs = {
    coordinator: build(),
    answers,
    service,
    log,
    reports: () => service.requests.filter(({ line }) => line.endsWith('/delivery')).map(({ body }) => body),

    /** `whileStopped` sees the files as the stop left them. */
    async restart(whileStopped?: () => unknown) {
      // The order matters: the old coordinator has stopped before `whileStopped` touches the
      // files, and the new one is built only once those changes are in place.
      await runs.coordinator.stop();
      await whileStopped?.();
      runs.coordinator = build();
    },

    /** Starts a turn without waiting for the service. */
    async start(changes: object = {}) {
      const body = startBody(changes);
      const { resolve_id } = await runs.coordinator.start(body);
      const ref = { resolve_id, turn_id: body.turn_id, host: body.host, session_id: body.session_id };
      return { ref, waiting: { ...ref, wait_ms: 10_000 } };
    },

    /** Starts a turn, and waits until its stream is open. */
    async begin(changes: object = {}) {
      // Renewed before the start, because `holdOpen` resolves whichever promise is current. With
      // the old one, a second turn would get the first turn's stream. Turns must therefore begin
      // one after another, and `answers.stream` must still be `holdOpen`, or the wait below does
      // not end.
      opened = Promise.withResolvers();
      const { ref, waiting } = await runs.start(changes);
      const stream = await opened.promise;
      const send = (type: PhaseName, members: object = {}) => {
        // Taken from the turn's own reference, so that the line belongs to the run that was
        // started. `members` comes last in the line and can replace any of these.
        const facts = { ...ref, trace_id: 'trace', account_id: 'own', project_id: 'shop' };
        const line = JSON.stringify({ type, ...facts, timing: { total_ms: 7 }, metrics: { db_calls: 2 }, ...members });
        // A hot line leaves the stream open for the phase that follows. Any other type ends it, so
        // nothing can be sent after that.
        if (type === 'hot') stream.write(`${line}\n`);
        else stream.end(`${line}\n`);
        // Awaiting `send` gives what the coordinator made of the line, not merely that it was
        // written.
        return type === 'hot' ? runs.coordinator.take(waiting) : runs.coordinator.join(waiting);
      };
      const hot = (payload: ResolvePayload = hotPayload) => send('hot', { payload });
      const full = (payload: ResolvePayload = fullPayload) => send('full', { payload });
      return { ref, waiting, stream, send, hot, full };
    },

    /** A turn that has both its phases. */
    async finished(changes: object = {}) {
      const turn = await runs.begin(changes);
      await turn.hot();
      const { phase } = await turn.full();
      return { ...turn, reference: phase!.hook_resolve_ref! };
    },

    // Each call has the same `request_id` unless `changes` names another, so a test with two
    // requesters must tell them apart itself.
    reserve: (ref: ResolveRunRef, phase: PhaseName, changes: object = {}) =>
      runs.coordinator.reserveDelivery({ ...ref, phase, owner: 'hook', request_id: 'request-1', ...changes }),

    /** Reserves a phase and commits it as shown. */
    async deliver(ref: ResolveRunRef, phase: PhaseName, changes: object = {}) {
      // The token ties the commit to this reservation. `changes` applies to the commit alone; for
      // the hot phase the default outcome is `inline_hot`.
      const { reservation_token, phase: viewed } = await runs.reserve(ref, phase);
      const shown = { outcome: `inline_${phase}`, visible_document_ids: viewed?.visible_document_ids };
      return runs.coordinator.commitDelivery({ ...ref, phase, reservation_token, ...shown, ...changes });
    },
  };
  // Looks up the coordinator when the test ends, and so stops the one that the last restart built.
  onTestFinished(() => runs.coordinator.stop());
  return runs;
}
