/*
 * Defines the persona record, whose optional research policy and pinned skill documents are
 * checked by their own schemas as part of the same parse.
 */
import type { z } from 'zod';
import { closed, int, list, text } from '../../fields.ts';
import { Identifier, PinnedDocument } from '../vocabulary.ts';
import { ResearchPolicy } from './research-policy.ts';

/** A skill document pinned at one version. */
export const SkillBinding = PinnedDocument;
/**
 * Holds a document id, a version id and a revision of at least 1.
 */
export type SkillBinding = z.output<typeof SkillBinding>;

/** Versioned guidance for one role of a workflow. */
export const PersonaDefinition = closed({
  id: Identifier,
  revision: int(1),
  name: text(1, 160),
  instructions: text(0, 8000),
  skills: list(text(0, 240), 0, 32),
  skill_bindings: list(SkillBinding, 0, 8).default([]),
  checks: list(text(0, 1000), 0, 32),
  evidence: text(0, 8000),
  research: ResearchPolicy.optional(),
  capabilities: list(Identifier, 0, 32),
  cadence: closed({ debounce_seconds: int(0, 86_400), followup_seconds: int(0, 604_800), max_attempts: int(1, 5) }),
});
/**
 * In a parsed persona skill_bindings is always a list, while research may be missing.
 */
export type PersonaDefinition = z.output<typeof PersonaDefinition>;
