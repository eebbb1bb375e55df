/*
 * Holds the frontmatter of skills, memories and statuses, and the records for writing and
 * versioning documents, to good values and to changes of them. The write and version records share
 * the fields in document, so a change there reaches both. The table rows cover what is refused,
 * and the last test covers what parsing adds or removes.
 */
import { expect, test } from 'vitest';
import { describeRecord } from '../../contracts/testing/cases.ts';
import {
  DocumentVersion,
  DocumentWriteRequest,
  MemoryFrontmatter,
  SkillFrontmatter,
  StatusFrontmatter,
} from './records.ts';

const id = crypto.randomUUID();
const skill = { name: 'deploy', description: 'Ten chars.' };
const document = { kind: 'brand_guidelines', scope: 'team', title: 'Brand', path: null, content: '' };
/**
 * These keys are null and not left out, because a write must state them even when there is nothing
 * to say.
 */
const write = { ...document, document_id: null, account_id: id, project_id: null, commit_message: null };

// The good description has exactly ten characters and the refused one nine. Each emoji takes two
// UTF-16 code units, so the name of 33 has a JavaScript length of 66.
describeRecord('SkillFrontmatter', SkillFrontmatter, skill, [
  [{ description: 'Nine char' }, 'description: *'],
  [{ name: '😀'.repeat(33) }, 'name: *'],
  [{ 'allowed-tools': 'Bash' }, 'allowed-tools: *'],
  [{ examples: [1, { any: 'thing' }] }],
]);

// The two fields have separate vocabularies: swapping their values makes both fail.
describeRecord('MemoryFrontmatter', MemoryFrontmatter, { name: 'a', description: 'b' }, [
  [{ memory_type: 'episodic', type: 'user' }],
  [{ memory_type: 'user', type: 'episodic' }, 'memory_type: *', 'type: *'],
]);

describeRecord('StatusFrontmatter', StatusFrontmatter, { title: 'a', status: 'in_review' }, [
  [{ owners: ['ada'] }, 'owners.0: *'],
]);

// path and commit_message may be null but not missing. An expected_version of 0 is accepted.
describeRecord('DocumentWriteRequest', DocumentWriteRequest, write, [
  [{ path: undefined }, 'path: *'],
  [{ commit_message: undefined }, 'commit_message: *'],
  [{ expected_version: 0, yjs_state_b64: null, author_id: null }],
  [{ expected_version: -1 }, 'expected_version: *'],
]);

// Version numbers start at 1, unlike the expected_version of a write.
describeRecord('DocumentVersion', DocumentVersion, { ...document, document_id: id, version_number: 1, source: 'mcp' }, [
  [{ source: 'claude' }, 'source: *'],
  [{ version_number: 0 }, 'version_number: *'],
]);

test('drops the keys that a record does not name, and fills in its defaults', () => {
  expect(SkillFrontmatter.parse({ ...skill, more: 1 })).toEqual(skill);
  // The unknown key goes and metadata appears as an empty object, while the nulls stay null.
  expect(DocumentWriteRequest.parse({ ...write, more: 1 })).toEqual({ ...write, metadata: {} });
  expect(StatusFrontmatter.parse({ title: 'a', status: 'draft' }).owners).toEqual([]);
});
