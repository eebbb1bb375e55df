import { randomUUID } from 'node:crypto';
import { sealEnvelope } from '@tarrowind/core/devices/sealed/envelope.ts';
import { loadSodium } from '@tarrowind/core/devices/sealed/sodium.ts';
import { identityRequests } from '@tarrowind/core/engine/identity/identity-requests.ts';
import { WorkflowAccountApi } from '@tarrowind/core/workflows/executor/account-api.ts';
import { WorkflowExecutorClient } from '@tarrowind/core/workflows/executor/client.ts';
import { buildHostEvidence } from '@tarrowind/core/workflows/results/host-evidence.ts';
import { buildSettings } from '@tarrowind/shared/build-settings.ts';
import { builtInPersonas } from '@tarrowind/shared/contracts/workflows/built-in-personas/catalogue.ts';
import type { ClaimedHandoff } from '@tarrowind/shared/contracts/workflows/executor/executor-api.ts';
import { refusal } from '@tarrowind/shared/refusal.ts';
import { startPhone } from '../../../phone/paired-phone.ts';
import { demo } from '../../data/demo-ids.ts';
import { startStandIn } from '../../testing/start-stand-in.ts';

const { accountId } = demo;
const projectId = demo.projects[0].id;

/** The service, a phone, and roles that are nothing but a device and the app's two clients. */
export async function bareRoles() {
  const standIn = await startStandIn();
  const [phone, sodium, { access_token }] = await Promise.all([
    startPhone(standIn, 'Phone'),
    loadSodium(),
    standIn.grant(),
  ]);
  const baseUrl = buildSettings.apiBaseUrl;
  const request = identityRequests({ baseUrl, accountId, checkedToken: async () => access_token });
  const account = new WorkflowAccountApi(
    { projectId, request },
    refusal(() => new Error('Refused.')),
  );
  // The spread comes first so that the fixed id, the revision and the empty `checks` win over the
  // built-in values. The empty `checks` agree with `required_checks_count: 0` in `receipt`.
  const persona = { ...builtInPersonas[0]!, id: 'tester', revision: 1, checks: [] };
  await standIn.seed('personas', { definition: persona });

  const addRole = async (capabilities: string[] = []) => {
    const device = await startPhone(standIn, 'Laptop');
    // Trust is set from both sides before the device registers: each is given the other's id and
    // fingerprint.
    await phone.trust(device.identity.deviceId, device.fingerprint);
    await device.trust(phone.identity.deviceId, phone.fingerprint);
    const { deviceId: node_id, epoch: node_epoch, publicKey: public_key } = device.identity;
    const name = { nodeId: node_id, requestId: randomUUID() };
    const credential = await account.issueCredential(name, 'until_revoked');
    const client = new WorkflowExecutorClient({ baseUrl, accountId, getCredential: async () => credential.token });
    // One pair of ids per role. It goes into the registration and into `peer`, and the approval id
    // returns in `role` and in the host evidence, so that all of them speak of the same agent.
    const native_agent = { agent_id: randomUUID(), approval_id: randomUUID() };
    const playing = { persona_id: persona.id, persona_revision: 1 };
    // A function, so that a test can register the same role again with the same ids.
    const register = () => client.register({ project_id: projectId, ...playing, capabilities, node_id, native_agent });
    // The first registration happens here, while `peer` is built, because its `executor_id` is the
    // id that the service answers with. So a role is registered by the time `addRole` returns.
    const peer = { node_id, node_epoch, public_key, ...native_agent, ...playing, executor_id: (await register()).id };

    /** Of a stage that completed with this answer, for the device that sealed its input. */
    const receipt = async (claimed: ClaimedHandoff, text: string, recipient = phone.identity) => {
      const { id: handoffId, run_id: runId, step } = claimed;
      const execution = { status: 'completed', value: { text }, evidence: [], invocationIds: [] };
      // The answer's text lies only in this payload, which is sealed below. What stays readable
      // outside is the fixed sentence in `output`.
      const payload = {
        kind: 'native_workflow_result',
        projectId,
        handoffId,
        stepId: step.id,
        execution,
        checks: [],
        evidence: [],
      };
      // The envelope is valid for 600,000 ms, which is ten minutes from now.
      const sending = { runId, messageId: randomUUID(), issuedAt: Date.now(), expiresAt: Date.now() + 600_000 };
      // The recipient is the phone by default, since `claimNew` has the phone start its stages. A
      // stage that another device started needs that device's identity here.
      const protected_result = sealEnvelope(sodium, await device.client.hostIdentity(), recipient, sending, payload);
      // The host evidence and the output both spread this one object, so the two cannot disagree
      // about the checks.
      const checks = {
        execution_status: 'completed' as const,
        required_checks_count: 0,
        check_results: [],
        passed: true,
      };
      const place = { accountId, projectId, nodeId: node_id, nodeEpoch: node_epoch, workflowRunId: runId, handoffId };
      const host_evidence = buildHostEvidence(
        { id: peer.approval_id, digest: 'a'.repeat(64) },
        { ...place, leaseId: claimed.lease_id, step, personaId: persona.id, personaRevision: 1 },
        { ...checks, protected_result },
      );
      const output = { text: 'Encrypted native result available.', checks: [], ...checks, protected_result };
      // A handoff with a `native_grant_child` goes without host evidence: the condition is then
      // false, and spreading false adds no key.
      return { citations: [], output: { ...output, ...(!claimed.native_grant_child && { host_evidence }) } };
    };
    const role = { approvalId: peer.approval_id, execution: { kind: 'cli', provider: 'codex' } } as const;
    const claimNew = async (options: Parameters<typeof phone.startStage>[2] = {}) => {
      const stage = await phone.startStage(role, { task: 'walrus' }, options);
      // The key is new for each stage and is returned with it, so that a test can repeat the claim
      // under the same key.
      const key = randomUUID();
      return { stage, key, claimed: await client.claim(stage.handoffId, key) };
    };
    return { role, peer, device, name, credential, client, register, receipt, claimNew };
  };
  return { standIn, phone, account, projectId, addRole };
}
