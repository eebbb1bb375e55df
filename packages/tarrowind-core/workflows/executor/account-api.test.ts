/*
 * Runs the account API over an identity whose `request` gives one fixed reply or fails with a
 * given error. That leaves the handling of replies to be tested; what was sent is not looked at.
 */
import { nativeStatusError } from '@tarrowind/shared/agent/errors.ts';
import { buildSettings } from '@tarrowind/shared/build-settings.ts';
import { builtInPersonas } from '@tarrowind/shared/contracts/workflows/built-in-personas/catalogue.ts';
import { id, letters, times, utcTime } from '@tarrowind/shared/contracts/workflows/testing/records.ts';
import { refusal } from '@tarrowind/shared/refusal.ts';
import { expect, test } from 'vitest';
import { WorkflowAccountApi } from './account-api.ts';

const name = { nodeId: id, requestId: id };

function answering(reply: object): WorkflowAccountApi {
  const request = () => (reply instanceof Error ? Promise.reject(reply) : Promise.resolve(reply));
  return new WorkflowAccountApi(
    { projectId: id, request },
    refusal(() => new Error('Needs review.')),
  );
}

test('a catalogue holds at most 200 personas beside the built-in ones, and no malformed one', async () => {
  const catalogue = (count: number, definition: object = builtInPersonas[0]!) =>
    answering({ personas: times(count, { definition }) }).personaCatalogue();
  // The limit is 200 plus the built-in personas, 17 here. A malformed definition passes the list's
  // own check and fails later in `PersonaDefinition.parse`, hence a `ZodError` instead of the
  // caller's refusal.
  expect(await catalogue(217)).toHaveLength(217);
  await expect(catalogue(218)).rejects.toThrow('Needs review.');
  await expect(catalogue(1, { id: 'half' })).rejects.toHaveProperty('name', 'ZodError');
});

test('only an issued credential of the executor’s form is taken', async () => {
  // Twenty letters are the fewest that may follow the prefix, so cutting off one is enough for a
  // refusal.
  const token = buildSettings.executorCredentialPrefix + letters(20);
  const issued = { issued: true, credential_id: id, expires_at: utcTime, token };
  expect(await answering(issued).issueCredential(name)).toEqual(issued);
  for (const changes of [
    { issued: false },
    { token: token.slice(0, -1) },
    { token: letters(40) },
    { credential_id: '1' },
  ])
    await expect(answering({ ...issued, ...changes }).issueCredential(name)).rejects.toThrow('Needs review.');
});

test('a credential that the service does not know is deleted, one that it could not reach is not', async () => {
  await answering(nativeStatusError(404)).deleteCredential(name);
  await expect(answering(nativeStatusError(503)).deleteCredential(name)).rejects.toHaveProperty('status', 503);
});
