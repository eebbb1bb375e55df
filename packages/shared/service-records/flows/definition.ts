/** A flow as its author declares it, and what a project may change in it. */
import { z } from 'zod';
import { closed, list, mapOf, text, Uuid } from '../../contracts/fields.ts';
import { validateFlowGraph } from './graph-checks.ts';
import {
  CapabilityName,
  FlowIdentifier,
  PROJECT_FLOWS_SCHEMA_VERSION,
  RESULT_CONTRACT_SCHEMA_ID,
} from './identifiers.ts';
import { AssuranceProfile, FlowStage } from './stages.ts';
import { ONCE_FIELDS_PASS, refuseIssues } from './validation-issues.ts';

export const FlowDefinition = closed({
  schema_version: z.literal(PROJECT_FLOWS_SCHEMA_VERSION),
  id: FlowIdentifier,
  name: text(1, 160),
  description: text(1, 2000),
  result_contract: z.literal(RESULT_CONTRACT_SCHEMA_ID),
  entry_stage: FlowIdentifier,
  recommended_profile: AssuranceProfile,
  /** The user may decline to run the flow. */
  allow_no_flow: z.boolean(),
  stages: list(FlowStage, 1, 256),
}).superRefine((flow, context) => refuseIssues(context, validateFlowGraph(flow)), ONCE_FIELDS_PASS);
export type FlowDefinition = z.output<typeof FlowDefinition>;

/** A saved version of a document that serves as a role or a skill. */
export const RoleDocumentRef = closed({ document_id: Uuid, version_id: Uuid, skill_slug: FlowIdentifier.optional() });
export type RoleDocumentRef = z.output<typeof RoleDocumentRef>;

/** Which adapter provides each capability. */
export const AdapterBindings = mapOf(CapabilityName, FlowIdentifier);

const StageOverride = closed({
  disabled: z.boolean(),
  mode: z.literal('human'),
  role: FlowIdentifier.nullable(),
  skill: FlowIdentifier.nullable(),
  // The service spells this one key in camel case.
  adapterBindings: AdapterBindings,
}).partial();

const CustomSkill = RoleDocumentRef.extend({ capabilities: list(CapabilityName, 0, 128).optional() });

export const FlowCustomization = closed({
  stage_overrides: mapOf(FlowIdentifier, StageOverride),
  custom_skills: mapOf(FlowIdentifier, CustomSkill),
  allowed_capabilities: list(CapabilityName, 0, 512),
  recommended_role_documents: mapOf(FlowIdentifier, RoleDocumentRef),
  role_documents: mapOf(FlowIdentifier, RoleDocumentRef),
  use_recommended_skills_by_default: z.boolean(),
}).partial();
export type FlowCustomization = z.output<typeof FlowCustomization>;
