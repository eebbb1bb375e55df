/*
 * Checks who a manifest may be for, which contexts it may name together, and how those contexts
 * are listed afterwards. Most cases change a valid sample and give the exact issues in order, so
 * changing the order of checks in the schema can break them even if the same inputs are refused.
 */
import { expect, test } from 'vitest';
import { describeRecord } from '../../contracts/testing/cases.ts';
import { ContextAudience, ContextManifest, ContextPrincipal, manifestContexts } from './manifest.ts';
import { elsewhere, home, manifest, principal, uuid } from './testing/samples.ts';

/**
 * Provider, type and id joined by NUL characters, without a revision; this is the form in which
 * the manifest's messages name a context.
 */
const homeKey = 'vextal\0project\0home';

describeRecord('ContextAudience', ContextAudience, { kind: 'team' }, [
  [{ kind: 'public' }],
  [{ kind: 'public', participant_ids: ['ann'] }, 'participant_ids: public audiences cannot name private participants'],
  [{ kind: 'private', participant_ids: ['ann'] }],
  [{ kind: 'private' }, 'participant_ids: private audiences must name exactly one recipient'],
  [
    { kind: 'private', participant_ids: ['ann', 'bo'] },
    'participant_ids: private audiences must name exactly one recipient',
  ],
  [{ kind: 'room', participant_ids: ['ann'], context_id: 'lobby' }],
  [{ kind: 'room', context_id: 'lobby' }, 'participant_ids: room audiences must name every recipient'],
  [
    { kind: 'external' },
    'participant_ids: external audiences must name every recipient',
    'context_id: external audiences require an exact context boundary',
  ],
]);

// Setting `provider_id` to `vextal` gives the same key as `home`, while `jira` makes a different
// context. Two linked references at `r2` are both reported against home, and the second is not
// called a duplicate, because the first place seen remains the one compared. The private case
// shows that a fault in the audience does not hide faults in the linked contexts.
describeRecord('ContextManifest', ContextManifest, manifest, [
  [{ version: 2 }, 'version: *'],
  [{ focus: undefined }, 'focus: *'],
  [{ focus: { kind: 'card', thought_id: 't', card_id: 'c' } }],
  [{ focus: { kind: 'thought', thought_id: 't', card_id: 'c' } }, 'focus: *'],
  [{ linked_contexts: [elsewhere, { ...home, provider_id: 'jira' }] }],
  [{ linked_contexts: [{ ...home, provider_id: 'vextal' }] }, `linked_contexts.0: duplicate linked context ${homeKey}`],
  [
    { linked_contexts: [elsewhere, elsewhere] },
    'linked_contexts.1: duplicate linked context vextal\0project\0elsewhere',
  ],
  [
    { 'policy_anchor.revision': undefined },
    `policy_anchor: context ${homeKey} has conflicting revisions in home and policy_anchor`,
  ],
  [
    {
      linked_contexts: [
        { ...home, revision: 'r2' },
        { ...home, revision: 'r2' },
      ],
    },
    `linked_contexts.0: context ${homeKey} has conflicting revisions in home and linked_contexts.0`,
    `linked_contexts.1: context ${homeKey} has conflicting revisions in home and linked_contexts.1`,
  ],
  [
    { 'audience.kind': 'private', linked_contexts: [home] },
    'audience.participant_ids: private audiences must name exactly one recipient',
    `linked_contexts.0: duplicate linked context ${homeKey}`,
  ],
  [{ linked_contexts: [null] }, 'linked_contexts.0: *'],
]);

test('a context that a manifest names twice keeps its first place and its last reference', () => {
  // The same context as `home`, written with an explicit provider, so the result can show which of
  // the two references was kept.
  const policy_anchor = { ...home, provider_id: 'vextal' };
  const parsed = ContextManifest.parse({ ...manifest, policy_anchor, linked_contexts: [elsewhere] });
  expect(manifestContexts(parsed)).toEqual([policy_anchor, elsewhere]);
});

// A credential is named by id and scopes; a field holding its secret is refused as an unknown key.
describeRecord('ContextPrincipal', ContextPrincipal, principal, [
  [{ external: { provider: 'slack', tenant_id: 't', subject_id: 's', mapped_user_id: uuid } }],
  [{ 'credential.secret': 's' }, 'credential: *'],
  [{ 'credential.scopes.0': 'Read' }, 'credential.scopes.0: must be a lowercase namespaced identifier'],
  [{ installation: { id: 'i', trust: 'assumed' } }, 'installation.trust: *'],
]);
