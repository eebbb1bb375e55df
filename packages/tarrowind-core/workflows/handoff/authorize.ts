/** Finds who stands behind a claimed handoff, and opens its input. */
import type { ClaimedHandoff } from '@tarrowind/shared/contracts/workflows/executor/executor-api.ts';
import { isRecord } from '@tarrowind/shared/json.ts';
import { canonicalDigest, sameRecord } from '../../agent/records/digests.ts';
import type { DeviceCryptoContext } from '../../devices/sealed/crypto-context.ts';
import { openEnvelopeFrom, WIDE_CLOCK_SKEW_MS } from '../../devices/sealed/envelope.ts';
import { areRegistered } from '../../devices/sealed/identity.ts';
import { ReplayClaimStore } from '../../devices/sealed/replay-claims.ts';
import { checkGrantedInput, type GrantedChildBinding, readGrantedChildInput } from '../children/granted/mailbox.ts';
import { assertNotCancelled, unavailable } from '../refusals.ts';
import type { HandoffRun } from './handoff-run.ts';
import type { HandoffAuthority } from './options.ts';
import type { ConfirmedInput } from './record.ts';

/** The same for every claim of one handoff: the lease's times are left out. */
export function claimDigestOf(claim: ClaimedHandoff): string {
  // The fields are picked by name, so one that is added to the claim has no effect on the digest
  // until it is listed here. A listed field that changes makes checkClaim refuse a recovering run.
  const {
    id,
    run_id,
    project_id,
    lease_id,
    step,
    input,
    persona_id,
    persona_revision,
    feature_id,
    native_child,
    native_grant_child,
  } = claim;
  return canonicalDigest({
    id,
    run_id,
    project_id,
    lease_id,
    step,
    input,
    persona_id,
    persona_revision,
    feature_id,
    native_child,
    native_grant_child,
  });
}

export function checkClaim({ options, record }: HandoffRun, claim: ClaimedHandoff): void {
  const { recovering, confirmedInput } = record.current;
  const { input } = claim;
  // A recovering run must get the claim it confirmed before. Without a confirmed input there is no
  // digest to match, so that is refused too.
  unavailable.need(!recovering || claimDigestOf(claim) === confirmedInput?.claimDigest);
  // Exactly one key is accepted, and it must be one of these two: an input with both is refused,
  // even if each holds a record.
  unavailable.need(
    claim.project_id === options.projectId &&
      Object.keys(input).length === 1 &&
      isRecord(input.native_envelope ?? input.native_local_child),
  );
}

/** The input is noted before anything runs. */
export async function authorizeAndOpen(
  run: HandoffRun,
  claim: ClaimedHandoff,
): Promise<{ authority: HandoffAuthority; confirmed: ConfirmedInput }> {
  const { options, record } = run;
  const { identity, registry } = options.crypto;
  // The callback gets a copy, so nothing it does to the claim can change what is digested and
  // opened below.
  const authority = await options.authorize(structuredClone(claim));
  const { persona, inputSender, resultRecipient, nativeGrant } = authority;
  unavailable.need(persona.id === claim.persona_id && persona.revision === claim.persona_revision);
  // A step without a persona, or with one of another id, passes here. One with the same id must
  // match in its whole definition.
  unavailable.need(claim.step.persona?.id !== persona.id || sameRecord(claim.step.persona, persona));
  unavailable.need(await areRegistered(registry, inputSender, resultRecipient, identity));
  // Revalidating takes time, so a stop that came meanwhile is caught before the write. The grant
  // goes into the record because deliver reads it from there.
  if (nativeGrant) {
    await options.revalidateGranted(nativeGrant);
    assertNotCancelled(run.signal);
    await record.set({ nativeGrant });
  }

  // The device and its epoch are part of the digest. A recovering run is therefore refused when
  // the persona, sender, recipient or grant differs, and also when the device's epoch has moved
  // on.
  const authorityDigest = canonicalDigest({ binding: authority, deviceId: identity.deviceId, epoch: identity.epoch });
  const { recovering, confirmedInput } = record.current;
  // Recovery goes on with the stored input, so nothing is opened a second time.
  if (recovering) {
    unavailable.need(confirmedInput?.authorityDigest === authorityDigest);
    return { authority, confirmed: confirmedInput };
  }
  const confirmed = {
    claimDigest: claimDigestOf(claim),
    authorityDigest,
    input: await openInput(run, claim, authority),
  };
  // Opening can outlast a stop. Without this check a cancelled run would still note its input as
  // confirmed.
  assertNotCancelled(run.signal);
  await record.set({ confirmedInput: confirmed });
  return { authority, confirmed };
}

/** For the mailbox of a granted child. */
export function grantedContext({ options, signal }: HandoffRun, grant: GrantedChildBinding): DeviceCryptoContext {
  return {
    ...options.crypto,
    // Checking the signal after the grant lets a stop that came during the revalidation still
    // refuse.
    authorize: () => options.revalidateGranted(grant).then(() => assertNotCancelled(signal)),
  };
}

async function openInput(
  run: HandoffRun,
  claim: ClaimedHandoff,
  { inputSender, nativeGrant }: HandoffAuthority,
): Promise<Record<string, unknown>> {
  const { sodium, identity, registry, persistence, now } = run.options.crypto;
  const replay = new ReplayClaimStore(persistence, `workflow:${identity.accountId}:${identity.deviceId}`);
  // The grant's transport chooses the path, not the key found in the input. A grant with another
  // transport goes through the envelope, like a claim without a grant.
  const payload =
    nativeGrant?.claim.policy.transport === 'protected_local'
      ? await readGrantedChildInput(grantedContext(run, nativeGrant), nativeGrant, claim.input.native_local_child)
      : await openEnvelopeFrom(sodium, identity, claim.input.native_envelope, inputSender, {
          registry,
          replay,
          now,
          clockSkewMs: WIDE_CLOCK_SKEW_MS,
          expectedRunId: claim.run_id,
        });
  unavailable.need(isRecord(payload) && payload.kind === 'native_workflow_input' && isRecord(payload.input));
  // The opened payload names its own project, handoff and step, so an input that was sealed for
  // another step is refused here.
  unavailable.need(
    payload.projectId === claim.project_id && payload.handoffId === claim.id && payload.stepId === claim.step.id,
  );
  if (nativeGrant) checkGrantedInput(nativeGrant, payload);
  return payload.input;
}
