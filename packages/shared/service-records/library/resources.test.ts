/*
 * Tries the limits of source locators, mentions, scan results and research documents, each by
 * small changes to one acceptable record. Where a case gives a message, the wording and the path
 * are fixed by the rule in the schema; a star stands where only the path matters. Many cases sit
 * right at a boundary, such as spans that begin and end at the same point.
 */
import { describeRecord } from '../../contracts/testing/cases.ts';
import { ChunkMentions, ResearchDocument, ResourceMentionsResult, SourceLocator } from './resources.ts';

const id = crypto.randomUUID();
const url = 'https://a.example/paper';
const mention = { kind: 'ticket', text: 'ABC-1' };
/**
 * The mention "ABC-1" has five characters and runs from 0 to 5, so the end offset is the place
 * just after the last character.
 */
const chunk = {
  chunk_id: id,
  content_sha256: 'a'.repeat(64),
  mentions: [{ ...mention, start_offset: 0, end_offset: 5 }],
};

// Moving the start to 5 makes the span 5 to 5, which is empty and refused. The one-letter text
// falls below the minimum of two.
describeRecord('ChunkMentions', ChunkMentions, chunk, [
  [{ 'mentions.0.start_offset': 5 }, 'mentions.0: A mention must cover an exact nonempty source span'],
  [{ 'mentions.0.text': 'A' }, 'mentions.0.text: *'],
]);

// Lines, times and page offsets may start and end at the same value, unlike mentions. A page may
// give an end offset without a start. A region may have a negative x, but its width must be above
// zero. Members of another kind are refused, as with a page number on a whole source.
describeRecord('SourceLocator', SourceLocator, { kind: 'whole' }, [
  [{ page: 1 }, '*'],
  [{ kind: 'chapter' }, 'kind: *'],
  [{ kind: 'line', start_line: 5, end_line: 5 }],
  [{ kind: 'line', start_line: 5, end_line: 4 }, 'end_line: end_line must be greater than or equal to start_line'],
  [{ kind: 'page', page: 1, end_offset: 3 }],
  [{ kind: 'page', page: 1, start_offset: 3, end_offset: 3 }],
  [
    { kind: 'page', page: 1, start_offset: 3, end_offset: 0 },
    'end_offset: end_offset must be greater than or equal to start_offset',
  ],
  [{ kind: 'time', start_ms: 0, end_ms: 0 }],
  [{ kind: 'time', start_ms: 1, end_ms: 0 }, 'end_ms: end_ms must be greater than or equal to start_ms'],
  [{ kind: 'web', url, selector: 'main' }],
  [{ kind: 'web', url, fragment: 'top' }],
  [{ kind: 'web', url, text_quote: 'In short' }],
  [{ kind: 'web', url }, 'web locators require a selector, fragment, or text quote'],
  [{ kind: 'web', url, selector: '' }, 'selector: *'],
  [{ kind: 'region', x: -1, y: 0, width: 0, height: 0.5 }, 'width: *'],
  [{ kind: 'external', provider: 'jira', item_id: 'ABC-1' }],
]);

const scan = {
  version: 1,
  resource_id: id,
  resource_version_id: id,
  status: 'partial',
  truncated: false,
  mentions: [{ ...mention, chunk_id: id, locator: { kind: 'whole' }, excerpt: '' }],
};

// "complete" is a status of a capture receipt but not of a mention scan, so the two lists of
// statuses cannot be swapped.
describeRecord('ResourceMentionsResult', ResourceMentionsResult, scan, [[{ status: 'complete' }, 'status: *']]);

const document = {
  provider: 'clinicaltrials.gov',
  external_id: 'T1',
  title: 'A trial',
  canonical_url: url,
  retrieval_url: url,
  coverage: 'registry_protocol',
  rights_basis: 'public_registry_record',
  license_label: null,
  license_url: null,
  content: 'Methods',
  provenance: {},
  passages: [{ heading: '', text: 'Methods', locator: { section: 2 } }],
};

// A document without a license URL must say so with null; leaving the member out is refused.
describeRecord('ResearchDocument', ResearchDocument, document, [
  [{ passages: [] }, 'passages: *'],
  [{ license_url: undefined }, 'license_url: *'],
]);
