/*
 * Checks what a connector may send to the index and what the index may answer. The event and
 * receipt samples share the same `delivery` fields, and the cases concentrate on rules that depend
 * on another field: the operation for events and the status for receipts.
 */
import { expect, test } from 'vitest';
import { describeRecord } from '../../contracts/testing/cases.ts';
import { IngestionEvent, IngestionReceipt } from './ingestion.ts';
import { digest, security, time } from './testing/samples.ts';

const delivery = { version: 1, event_id: 'e1', idempotency_key: 'k1' };
const event = {
  ...delivery,
  operation: 'upsert',
  source: { provider_id: 'jira', tenant_id: 't', collection_id: 'c', external_id: 'ABC-1', observed_at: time },
  content: { title: 'A ticket', media_type: 'text/plain', body: '', content_hash: digest },
  security,
};

// The sample's body is an empty string, so this also shows that an upsert needs a body to be
// present, not to have text. The private case shows that the evidence label's own rules apply
// here, with paths under `security`.
describeRecord('IngestionEvent', IngestionEvent, event, [
  [{ 'content.body': undefined }, 'content.body: upsert events require content.body'],
  [{ 'content.content_hash': undefined }, 'content.content_hash: upsert events require content.content_hash'],
  [{ operation: 'delete', 'content.body': undefined, 'content.content_hash': undefined }],
  [{ attempt: 0 }, 'attempt: *'],
  [
    { 'security.audience': 'private', 'security.authorized_principal_ids': ['ann', 'bo'] },
    'security.authorized_principal_ids: private evidence must bind exactly one authorized recipient',
  ],
]);

test('an event that counts no attempts is the first', () => {
  expect(IngestionEvent.parse(event)).toMatchObject({ attempt: 1, provenance: {}, context_refs: [], metadata: {} });
});

// An error text does not replace the code: `Too large` alone still fails.
describeRecord('IngestionReceipt', IngestionReceipt, { ...delivery, status: 'duplicate', recorded_at: time }, [
  [{ status: 'retry' }, 'error_code: retry receipts require error_code'],
  [{ status: 'rejected', error: 'Too large' }, 'error_code: rejected receipts require error_code'],
  [{ status: 'rejected', error_code: 'too_large' }],
]);
