/** Good values of the records that other workflow records hold. */

export const idOf = (number: number) => `00000000-0000-0000-0000-${String(number).padStart(12, '0')}`;
/**
 * Every place holds the same item, not a copy, so a change to one object shows in all of them.
 */
export const times = <T>(count: number, item: T): T[] => Array(count).fill(item);
export const letters = (count: number) => 'a'.repeat(count);

export const id = idOf(0);
/**
 * The letter 'a' is also a hex digit, so 64 of them have the form of a SHA-256 digest.
 */
export const digest = letters(64);
export const utcTime = '2030-01-01T12:00:00Z';
/**
 * This is 11:00Z, one hour before utcTime, although both show 12:00.
 */
export const offsetTime = '2030-01-01T12:00:00+01:00';

export const envelope = {
  version: 1,
  suite: 'crypto_box_curve25519xsalsa20poly1305',
  accountId: id,
  senderDeviceId: id,
  recipientDeviceId: id,
  senderEpoch: 1,
  recipientEpoch: 1,
  runId: id,
  messageId: id,
  issuedAt: 1,
  expiresAt: 2,
  nonce: 'n',
  ciphertext: 'c',
};

export const peer = {
  node_id: id,
  node_epoch: 1,
  public_key: 'key',
  agent_id: id,
  approval_id: id,
  executor_id: id,
  persona_id: 'developer',
  persona_revision: 1,
};

/**
 * The parent and the recipient are the same peer object, so a test that needs them to differ must
 * replace one.
 */
export const policy = {
  version: 1,
  id,
  transport: 'paired_native',
  parent: peer,
  recipient: peer,
  configuration_digest: digest,
  task_scope: { purpose: 'Review', scope_hash: digest, max_task_bytes: 8000, max_result_bytes: 32_000 },
  funding: 'external_unknown',
  expires_at: utcTime,
};

/**
 * Holds the policy above as it is. The claim expires at 11:00Z, an hour before its policy.
 */
export const grantedClaim = {
  version: 1,
  request_id: id,
  grant_id: id,
  parent_handoff_id: id,
  parent_lease_id: id,
  policy,
  policy_digest: digest,
  task_hash: digest,
  max_result_bytes: 1,
  expires_at: offsetTime,
};

/**
 * Gives just the members without a default that a step requires.
 */
export const step = { id: 'build_1', kind: 'task', title: 'Build it' };
