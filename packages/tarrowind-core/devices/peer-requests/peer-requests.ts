/*
 * Takes a peer's request from its envelope to a reply that can be sent. `process` checks the
 * request and its sender, then lets `#answer` choose between the catalogue, a workflow status and
 * an action on one project. An action is noted before it runs, and its reply is stored before it
 * is returned, so a repeated delivery gets the stored reply. Failures inside the exclusive section
 * become refusals that the peer can read, except that a sender who has lost approval gets no
 * answer.
 */
import { toDeviceRefusal } from '@tarrowind/shared/agent/device-refusal.ts';
import { nativeErrorMessage } from '@tarrowind/shared/agent/errors.ts';
import {
  AgentControlRequest,
  type AgentControlResult,
  privateModeRemoteText,
} from '@tarrowind/shared/contracts/workflows/roles/agent-control.ts';
import { taskReadTooLargeText } from '@tarrowind/shared/contracts/workflows/roles/task-reads.ts';
import { errorCode, errorMessage } from '@tarrowind/shared/errors.ts';
import type { Logger } from '@tarrowind/shared/logging/logger.ts';
import { traceForLog } from '@tarrowind/shared/logging/trace-for-log.ts';
import type { NativeAgentService } from '../../agent/service/native-agent-service.ts';
import type { DeviceSession, DeviceSessions } from '../device-service/device-session.ts';
import { REMOTE_PROJECTS } from '../device-service/remote-projects.ts';
import { MAX_PAYLOAD_BYTES, SHORT_LIFE_MS } from '../relay/send.ts';
import { type RelayMessage, WIDE_CLOCK_SKEW_MS } from '../sealed/envelope.ts';
import { perform } from './actions/perform.ts';
import { type OverviewSources, projectCatalogue, workflowStatus } from './overview.ts';
import { PeerAccess } from './peer-access.ts';
import { noteRequest } from './receipts.ts';
import { REMOTE_CODE, remoteRefusal } from './remote-refusal.ts';

/** The peer dates its requests by its own clock, which may be ahead as far as that of its envelopes. */
const LONGEST_LIFE_MS = SHORT_LIFE_MS + WIDE_CLOCK_SKEW_MS;
const NO_ACCESS = 'Remote access for this project is unavailable. Check its settings on the Mac.';

/**
 * Includes the overview's sources, so the same object can be handed on to `projectCatalogue` and
 * `workflowStatus`.
 */
export interface PeerRequestsParts extends OverviewSources {
  log: Logger;
  now(): number;
  sessions: DeviceSessions;
  agent: NativeAgentService;
}

/** Answers the requests by which a paired device drives this computer's agents, each one exactly once. */
export class PeerRequests {
  readonly #parts: PeerRequestsParts;

  constructor(parts: PeerRequestsParts) {
    this.#parts = parts;
  }

  /** Fails, so that nothing is answered, for a request that is malformed or expired, or whose sender is not approved. */
  async process(session: DeviceSession, message: RelayMessage): Promise<AgentControlResult> {
    const request = AgentControlRequest.parse(message.payload);
    const life = request.expiresAt - this.#parts.now();
    // Binds the request to the envelope that carried it: all three ids must agree. A life of
    // exactly 0 counts as expired, and one above the longest is refused as well.
    if (request.id !== message.messageId || request.id !== message.runId || life <= 0 || life > LONGEST_LIFE_MS) {
      throw remoteRefusal('Remote request expired.');
    }
    const access = new PeerAccess(this.#parts.sessions, session, message.sender);
    await access.checkSender();

    // No request runs beside another, or while remote access is switched on or off.
    return session.store.exclusive(REMOTE_PROJECTS, async () => {
      // A failure that arrives here came before the request was noted, or from noting it. With
      // `keep` undefined, the refusal cannot overwrite a receipt that an earlier delivery left.
      const { reply, keep } = await this.#answer(access, request).catch((failure) => ({
        reply: this.#refusal(request, failure),
        keep: undefined,
      }));
      // The sender may have been revoked while the action ran. This then throws, so the reply is
      // neither stored nor sent, and the receipt stays without one.
      await access.checkSender();
      // Stored before it is returned: if sending fails, the next delivery finds the reply and does
      // not run the action.
      await keep?.(reply);
      return reply;
    });
  }

  async #answer(
    access: PeerAccess,
    request: AgentControlRequest,
  ): Promise<{ reply: AgentControlResult; keep?: (reply: AgentControlResult) => Promise<void> }> {
    const { agent, roles, now } = this.#parts;
    // Only reads, so it needs no receipt and may be worked out again for each delivery.
    if (request.action === 'catalog' && !request.project)
      return { reply: this.#success(request, await projectCatalogue(this.#parts, access)) };
    // False for other actions and undefined when the sender may see no status. Both fall through
    // to the project's checks, which end in an action or a refusal.
    const status = request.action === 'workflow_status' && (await workflowStatus(this.#parts, access, request.project));
    if (status) return { reply: this.#success(request, status) };

    const named = request.project ? await access.accessibleProjects(request.project) : undefined;
    const project = named?.projects[0];
    if (!project) throw remoteRefusal(named?.anyPrivate ? privateModeRemoteText : NO_ACCESS);
    // Outside the `try` on purpose: a refusal from here must not be returned with a `keep`.
    const noted = await noteRequest(access, request, project, now());
    if ('earlierReply' in noted) return { reply: noted.earlierReply };
    try {
      // Checked on both sides of the action. Before, so that nothing runs on access withdrawn in
      // the meantime; after, so that no result is given away once access has ended.
      await access.recheck(project);
      const result = await perform({ agent, roles, access, project, now }, request);
      await access.recheck(project);
      return { ...noted, reply: this.#success(request, result) };
    } catch (failure) {
      // The request is already noted, so its failure is stored like a success, and a repeat gets
      // this same refusal without a second attempt.
      return { ...noted, reply: this.#refusal(request, failure) };
    }
  }

  #success(request: AgentControlRequest, result: unknown): AgentControlResult {
    const json = JSON.stringify(this.#reply(request, { ok: true, result }));
    // It could not be sent, and the peer would wait in vain.
    if (Buffer.byteLength(json) > MAX_PAYLOAD_BYTES) throw remoteRefusal(taskReadTooLargeText);
    // The reply as it reads after a round trip through JSON, without undefined fields, so the
    // first reply equals the one read back from a receipt.
    return JSON.parse(json);
  }

  #refusal(request: AgentControlRequest, failure: unknown): AgentControlResult {
    const code = errorCode(failure);
    const ownSentence =
      request.action === 'workflow_setup' ? toDeviceRefusal(failure).message : nativeErrorMessage(failure);
    // Refusals with the remote code carry a sentence meant for the peer and pass unchanged. Other
    // failures are put into words by the helper that fits the action.
    const error = code === REMOTE_CODE ? errorMessage(failure) : ownSentence;
    this.#parts.log.info(
      `devices: a paired device’s "${request.action}" was refused (${traceForLog(failure)}): ${error}`,
    );
    return this.#reply(request, { ok: false, error });
  }

  #reply(
    { id }: AgentControlRequest,
    outcome: Pick<AgentControlResult, 'ok' | 'result' | 'error'>,
  ): AgentControlResult {
    return { kind: 'agent_control_result', version: 1, requestId: id, observedAt: this.#parts.now(), ...outcome };
  }
}
