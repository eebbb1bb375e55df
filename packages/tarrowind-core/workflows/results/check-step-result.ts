/** What the service is told of a stage: no task and no answer, only verdicts by position and the sealed result. */
import { areDistinct, closed, int, list, text, Uuid } from '@tarrowind/shared/contracts/fields.ts';
import { LocalChildResult } from '@tarrowind/shared/contracts/workflows/children/grants.ts';
import { DeviceEnvelope } from '@tarrowind/shared/contracts/workflows/device-envelope.ts';
import { HostEvidence, ObservedChecks } from '@tarrowind/shared/contracts/workflows/executor/step-results.ts';
import { WorkflowContractError } from '@tarrowind/shared/contracts/workflows/steps/steps.ts';
import { CheckStatus, ExecutionStatus } from '@tarrowind/shared/contracts/workflows/vocabulary.ts';
import { z } from 'zod';

/**
 * Stands where the answer would be. The schema takes this exact text and no other, so an answer in
 * the clear fails to parse.
 */
export const PROTECTED_RESULT_TEXT = 'Encrypted native result available.';

/**
 * Word characters and the hyphen are just the base64url alphabet; padding with '=' is refused.
 */
const BASE64URL = /^[\w-]+$/;
/**
 * The list of checks must be empty, because their names stay on the device. A verdict points to
 * its check by position instead, from 0 to 31 for at most 32 checks.
 */
const Verdicts = closed({
  text: z.literal(PROTECTED_RESULT_TEXT),
  host_evidence: HostEvidence.optional(),
  checks: list(z.string(), 0, 0),
  execution_status: ExecutionStatus,
  passed: z.boolean(),
  required_checks_count: int(0, 32),
  check_results: list(closed({ check_index: int(0, 31), status: CheckStatus, evidence_ids: list(Uuid, 0, 32) }), 0, 32),
});
export type Verdicts = z.output<typeof Verdicts>;

/**
 * In base64url the nonce's 32 characters hold 24 bytes, and the shortest ciphertext of 22
 * characters holds 16.
 */
export const ProtectedStepResult = Verdicts.extend({
  protected_result: DeviceEnvelope.extend({
    runId: text(1, 256),
    messageId: text(1, 256),
    nonce: text(32, 32).regex(BASE64URL),
    ciphertext: text(22, 48_000).regex(BASE64URL),
  }),
});
export type ProtectedStepResult = z.output<typeof ProtectedStepResult>;

/** Of a granted child on its parent's own device, whose result never leaves the store. */
const LocalStepResult = Verdicts.extend({ native_local_result: LocalChildResult });

export type StepOutput = Verdicts &
  Partial<Pick<ProtectedStepResult, 'protected_result'>> & { native_local_result?: LocalChildResult };

/** Fails for an output that claims to have passed without evidence for every required check. */
export function checkStepResult(output: Record<string, unknown>, requiredChecks: readonly string[]): void {
  // The field that is present picks the schema, and a failed parse is not tried against another.
  // It yields undefined, which the functions below turn into a WorkflowContractError, so callers
  // see no error of zod's.
  if (output.protected_result !== undefined)
    checkVerdicts(ProtectedStepResult.safeParse(output).data, requiredChecks.length);
  else if (output.native_local_result !== undefined)
    checkVerdicts(LocalStepResult.safeParse(output).data, requiredChecks.length);
  else if (output.execution_status !== undefined) checkObserved(ObservedChecks.safeParse(output).data, requiredChecks);
}

export function hasPassedWithEvidence({
  status,
  evidence_ids,
}: {
  status: CheckStatus;
  evidence_ids: string[];
}): boolean {
  // A pass that names no evidence counts for nothing, whether checks are told by position or by
  // name.
  return status === 'passed' && evidence_ids.length > 0;
}

function checkVerdicts(output: Verdicts | undefined, required: number): void {
  if (!output) throw broken('Protected execution requires metadata-only observed checks and an encrypted result.');
  const { check_results: results } = output;
  const places = results.map(({ check_index }) => check_index);
  // Together with the distinct, in-range places below, the equal length means that each required
  // check has exactly one verdict. With two required, places 0 and 1 do; 0 and 0 repeat one, and 0
  // and 2 go out of range.
  const isProved =
    output.execution_status === 'completed' && results.length === required && results.every(hasPassedWithEvidence);
  // The count and the places must be right even when the output does not claim to have passed.
  // Such an output may still list fewer verdicts than are required.
  if (
    output.required_checks_count !== required ||
    !areDistinct(places) ||
    places.some((place) => place >= required) ||
    (output.passed && !isProved)
  ) {
    throw broken('A passed protected result requires observed evidence for every required check.');
  }
}

function checkObserved(output: ObservedChecks | undefined, required: readonly string[]): void {
  if (!output) throw broken('Native execution requires structured observed checks.');
  const named = output.check_results.map(({ check }) => check);
  if (!areDistinct(named)) throw broken('Report each check once.');
  // Names are compared here, so checks beyond the required ones may be reported. For a pass they
  // need evidence too, since one unproved extra spoils it.
  const isProved =
    output.execution_status === 'completed' &&
    output.check_results.every(hasPassedWithEvidence) &&
    required.every((check) => named.includes(check));
  if (output.passed && !isProved) throw broken('A passed result requires observed evidence for every required check.');
}

function broken(message: string): WorkflowContractError {
  return new WorkflowContractError('invalid_request', message);
}
