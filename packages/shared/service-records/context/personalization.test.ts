/*
 * Holds the consent, example and tuning-job schemas to one good value each and to small changes of
 * it. In a row, the first object is the change; a row with nothing more must still pass, and the
 * strings that follow give the path and message of the issues expected, with * for a message left
 * open. The good values grow from one another by spreading, so a change to inAccount reaches three
 * of the four records.
 */
import { describeRecord } from '../../contracts/testing/cases.ts';
import { PersonalizationConsent, PreferenceExample, TuningJobRequest, TuningJobStatus } from './personalization.ts';
import { digest, time, uuid } from './testing/samples.ts';

const inAccount = { version: 1, id: 'p1', account_id: uuid };
const consent = { ...inAccount, user_id: uuid, status: 'granted', purposes: ['evaluation'], granted_at: time };

// The rule on revoked_at runs one way: a revoked consent needs it, but a granted one may carry it
// too. An expired consent passes without expires_at.
describeRecord('PersonalizationConsent', PersonalizationConsent, consent, [
  [{ status: 'revoked' }, 'revoked_at: revoked consent requires revoked_at'],
  [{ status: 'revoked', revoked_at: time }],
  [{ revoked_at: time }],
  [{ status: 'expired' }],
  [{ purposes: [] }, 'purposes: *'],
  [{ purposes: ['advertising'] }, 'purposes.0: *'],
]);

const underConsent = { ...inAccount, owner_user_id: uuid, consent_id: 'c1' };
const example = {
  ...underConsent,
  source: 'explicit_save',
  created_at: time,
  input: 'Sum it up',
  preferred_output: 'In short',
  context_manifest_hash: digest,
  resolver_audit_id: 'audit1',
  redaction_state: 'not_needed',
};

describeRecord('PreferenceExample', PreferenceExample, example, [[{ consent_id: undefined }, 'consent_id: *']]);

const job = {
  ...underConsent,
  purpose: 'evaluation',
  provider_id: 'local',
  base_model_id: 'small',
  example_ids: ['x1'],
  evaluation_suite_id: 's1',
  requested_at: time,
};

// The purpose personalization is good in a consent but not in a job, whose list of purposes is
// shorter.
describeRecord('TuningJobRequest', TuningJobRequest, job, [
  [{ example_ids: [] }, 'example_ids: *'],
  [{ purpose: 'personalization' }, 'purpose: *'],
]);

// The good value is a failed job with neither error nor error_code, so neither is tied to the
// status.
describeRecord('TuningJobStatus', TuningJobStatus, { version: 1, job_id: 'j1', status: 'failed', updated_at: time }, [
  [{ metrics: { loss: 0.2, grade: 'good' } }, 'metrics.grade: *'],
]);
