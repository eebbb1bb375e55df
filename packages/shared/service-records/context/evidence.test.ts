/*
 * Checks what a security label must contain and, above all, whom it lets see a piece of evidence.
 * The first two tables change one valid sample at a time and name the refusal. The last asks
 * `evidencePermitted` about one changed label for an audience of each kind and compares the whole
 * list of kinds let in, so a row fails for one kind too many as well as for one too few.
 */
import { describe, expect, test } from 'vitest';
import { deeplyNested, describeRecord } from '../../contracts/testing/cases.ts';
import { ContextEvidence, EvidenceSecurity, evidencePermitted } from './evidence.ts';
import { AudienceKind, ContextManifest } from './manifest.ts';
import { evidence, manifest, security } from './testing/samples.ts';

// Only a public label may do without an ACL revision. The narrower the audience, the more has to
// be named: the one recipient for 'private', the recipients for 'room', and the context as well
// for 'external'.
describeRecord('EvidenceSecurity', EvidenceSecurity, security, [
  [{ audience: 'public', acl_revision: undefined }],
  [{ acl_revision: undefined }, 'acl_revision: non-public evidence must bind an exact ACL revision'],
  [{ audience: 'private', authorized_principal_ids: ['ann'] }],
  [{ audience: 'private' }, 'authorized_principal_ids: private evidence must bind exactly one authorized recipient'],
  [
    { audience: 'room', audience_context_id: 'lobby' },
    'authorized_principal_ids: room evidence must bind its authorized recipients',
  ],
  [
    { audience: 'external', authorized_principal_ids: ['ann'] },
    'audience_context_id: external evidence must bind its exact context',
  ],
]);

// Each emoji takes two units in a JavaScript string. As 512 of them pass and 513 fail, the limit
// counts whole characters and not `length`, which would be 1,024 for the first. The long address
// has 4,097 characters.
describeRecord('ContextEvidence', ContextEvidence, evidence, [
  [{ title: '😀'.repeat(512) }],
  [{ title: '😀'.repeat(513) }, 'title: *'],
  [{ score: { final: Infinity } }, 'score.final: *'],
  [{ 'provenance.canonical_uri': 'nowhere' }, 'provenance.canonical_uri: *'],
  [{ 'provenance.canonical_uri': 'https://a.example/'.padEnd(4097, 'a') }, 'provenance.canonical_uri: *'],
  [{ metadata: { deep: deeplyNested(10_000) } }],
  [{ metadata: [] }, 'metadata: *'],
]);

describe('evidencePermitted', () => {
  // The label that each row below changes: team evidence for ann and bo. A row that sets a field
  // to undefined takes it away from this label.
  const label: EvidenceSecurity = {
    audience: 'team',
    classification: 'internal',
    policy_tags: [],
    authorized_principal_ids: ['ann', 'bo'],
    audience_context_id: 'lobby',
    acl_revision: 'acl1',
  };
  // The order matters: filtering keeps it, and the expected kinds are compared in order. It must
  // also be the order of `AudienceKind.options`, which the first row expects as a whole.
  const audiences = [
    { kind: 'private', participant_ids: ['ann'] },
    { kind: 'team', participant_ids: ['ann', 'bo'] },
    { kind: 'room', participant_ids: ['ann', 'bo'], context_id: 'lobby' },
    { kind: 'external', participant_ids: ['ann', 'bo'], context_id: 'lobby' },
    { kind: 'public' },
  ];
  // Parsed and not used as written, so that defaults are filled in, such as the participants that
  // the public audience leaves out.
  const manifests = audiences.map((audience) => ContextManifest.parse({ ...manifest, audience }));
  const room = { type: 'room', id: 'lobby' };
  // Has the id of the room but another type. The rows that differ only in this show that the same
  // id is not enough.
  const collection = { type: 'external_collection', id: 'lobby' };

  // Each row holds a change, the place of the evidence and the kinds let in. Everyone who asks
  // must be authorized: with ann alone, team evidence is still for the private and the team
  // audience, but not for the room, where bo sits too. An old ACL revision shuts out all kinds,
  // unless both audience and classification are public. 'restricted' takes team evidence from the
  // team as a whole, yet leaves it to named recipients.
  test.each<[Partial<EvidenceSecurity>, typeof room, AudienceKind[]]>([
    [{ audience: 'public', classification: 'public', acl_revision: 'old' }, room, AudienceKind.options],
    [{ audience: 'public' }, room, []],

    [{}, room, ['private', 'team', 'room']],
    [{ classification: 'public' }, room, ['private', 'team', 'room']],
    [{ acl_revision: 'old' }, room, []],
    [{ acl_revision: undefined }, room, []],
    [{ authorized_principal_ids: [] }, room, ['private', 'team']],
    [{ authorized_principal_ids: ['ann'] }, room, ['private', 'team']],
    [{ audience_context_id: undefined }, room, ['private', 'team', 'room']],
    [{ classification: 'restricted' }, room, ['private', 'room']],
    [{ classification: 'restricted', authorized_principal_ids: ['bo'] }, room, []],

    [{ audience: 'private', authorized_principal_ids: ['ann'], audience_context_id: undefined }, room, ['private']],
    [{ audience: 'private', authorized_principal_ids: ['bo'] }, room, []],

    [{ audience: 'room' }, room, ['private', 'room']],
    [{ audience: 'room' }, collection, ['room']],
    [{ audience: 'room' }, { ...room, id: 'attic' }, ['room']],
    [{ audience: 'room', audience_context_id: 'attic' }, { ...room, id: 'attic' }, ['private']],
    [{ audience: 'room', authorized_principal_ids: ['bo'] }, room, []],

    [{ audience: 'external' }, collection, ['private', 'external']],
    [{ audience: 'external' }, room, ['external']],
    [{ audience: 'external', audience_context_id: 'attic' }, collection, []],
    [{ audience: 'external', authorized_principal_ids: ['ann'] }, collection, ['private']],
    [{ audience: 'external', classification: 'restricted' }, collection, ['private']],
  ])('evidence labelled %j in %j is for %j', (change, ref, kinds) => {
    const permitted = manifests.filter((asking) => evidencePermitted({ ...label, ...change }, asking, ref));
    expect(permitted.map(({ audience }) => audience.kind)).toEqual(kinds);
  });
});
