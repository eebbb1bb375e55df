/** The front matter of documents, the request that writes one and the version that the service stored. */
import { z } from 'zod';
import { AnyMap, int, list, open, text, Uuid } from '../../contracts/fields.ts';
import { SKILL_DESCRIPTION_MAX_CHARS, SKILL_NAME_MAX_CHARS } from '../../documents/skill-frontmatter.ts';
import {
  AGENT_HOSTS,
  DOCUMENT_KINDS,
  DOCUMENT_SCOPES,
  DOCUMENT_STATUSES,
  MEMORY_KINDS,
} from '../../documents/vocabularies.ts';

/**
 * Only the name and description are required, and the description needs at least 10 characters.
 * The items of both example lists are unknown, so they may have any shape.
 */
export const SkillFrontmatter = open({
  name: text(1, SKILL_NAME_MAX_CHARS),
  description: text(10, SKILL_DESCRIPTION_MAX_CHARS),
  'allowed-tools': list(z.string()).optional(),
  model: z.string().optional(),
  'target-agents': list(z.string()).optional(),
  'component-links': list(z.string()).optional(),
  examples: list(z.unknown()).optional(),
  'anti-examples': list(z.unknown()).optional(),
});
export type SkillFrontmatter = z.output<typeof SkillFrontmatter>;

/**
 * Name and description have a lower limit only. The two type fields are independent: either, both
 * or neither may be given, each from its own list of values.
 */
export const MemoryFrontmatter = open({
  name: text(1, Infinity),
  description: text(1, Infinity),
  memory_type: z.enum(MEMORY_KINDS).optional(),
  type: z.enum(['user', 'feedback', 'project', 'reference']).optional(),
});
export type MemoryFrontmatter = z.output<typeof MemoryFrontmatter>;

/**
 * Missing owners are read as an empty list, so the output type has an array there and readers need
 * no check for undefined.
 */
export const StatusFrontmatter = open({
  title: text(1, Infinity),
  status: z.enum(DOCUMENT_STATUSES),
  owners: list(Uuid).default([]),
});
export type StatusFrontmatter = z.output<typeof StatusFrontmatter>;

/**
 * A nullable field must be sent even when it is null, as with project_id or commit_message. By
 * contrast, expected_version may be left out but not be null, and the nullish fields allow both.
 */
export const DocumentWriteRequest = open({
  /** Null for a new document. */
  document_id: Uuid.nullable(),
  account_id: Uuid,
  project_id: Uuid.nullable(),
  scope: z.enum(DOCUMENT_SCOPES),
  kind: z.enum(DOCUMENT_KINDS),
  title: text(1, 256),
  path: text(0, 512).nullable(),
  content: z.string(),
  /** The version that the writer last saw. */
  expected_version: int(0).optional(),
  metadata: AnyMap.default({}),
  commit_message: text(0, 512).nullable(),
  /** The state of collaborative editing, in base64. */
  yjs_state_b64: z.string().nullish(),
  author_id: Uuid.nullish(),
});
export type DocumentWriteRequest = z.output<typeof DocumentWriteRequest>;

/**
 * Versions count from 1, though a request may expect version 0.
 */
export const DocumentVersion = open({
  document_id: Uuid,
  kind: z.enum(DOCUMENT_KINDS),
  scope: z.enum(DOCUMENT_SCOPES),
  title: z.string(),
  path: z.string().nullable(),
  content: z.string(),
  version_number: int(1),
  /** The host that wrote it. */
  source: z.enum(AGENT_HOSTS),
});
export type DocumentVersion = z.output<typeof DocumentVersion>;
