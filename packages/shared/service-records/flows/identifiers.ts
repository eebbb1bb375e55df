/** The versions, schema ids and name types that all records of project flows share. */
import { buildSettings } from '../../build-settings.ts';
import { text } from '../../contracts/fields.ts';

export const PROJECT_FLOWS_SCHEMA_VERSION = 'v1';
export const FLOW_EVAL_SCHEMA_VERSION = 'vextal.flow-eval/v1';

/** Ids are compared as whole texts, so this must be the very address that the service and the flow packs use. */
export const PROJECT_FLOWS_SCHEMA_BASE = `${buildSettings.siteUrl}/schemas/project-flows/v1`;

export const projectFlowSchemaIds = {
  artifactRef: `${PROJECT_FLOWS_SCHEMA_BASE}/artifact-ref.schema.json`,
  agentStageSubmission: `${PROJECT_FLOWS_SCHEMA_BASE}/agent-stage-submission.schema.json`,
  stageResultEnvelope: `${PROJECT_FLOWS_SCHEMA_BASE}/stage-result-envelope.schema.json`,
  flowDefinition: `${PROJECT_FLOWS_SCHEMA_BASE}/flow-definition.schema.json`,
  flowPackManifest: `${PROJECT_FLOWS_SCHEMA_BASE}/flow-pack-manifest.schema.json`,
  flowEvalCase: `${PROJECT_FLOWS_SCHEMA_BASE}/flow-eval-case.schema.json`,
} as const;

export const RESULT_CONTRACT_SCHEMA_ID = projectFlowSchemaIds.agentStageSubmission;

export const FlowIdentifier = text(1, 128).regex(
  /^[a-z][a-z0-9]*(?:[._-][a-z0-9]+)*$/,
  'must be a lowercase dot, underscore, or hyphen identifier',
);

export const CapabilityName = text(3, 128).regex(
  /^[a-z][a-z0-9]*(?:[._-][a-z0-9]+)+$/,
  'must be a namespaced lowercase capability such as source.read',
);

/** A path inside a flow pack. Whether it is a safe one is checked with the pack. */
export const PackPath = text(1, 512);

/** Looser than the standard in one point: the identifiers of a pre-release may have leading zeros. */
export const SEMVER_PATTERN =
  /^(?:0|[1-9]\d*)\.(?:0|[1-9]\d*)\.(?:0|[1-9]\d*)(?:-[0-9A-Za-z-]+(?:\.[0-9A-Za-z-]+)*)?(?:\+[0-9A-Za-z-]+(?:\.[0-9A-Za-z-]+)*)?$/;
