/** The list of the files in a flow pack: one flow with its roles, schemas, policies and evaluation cases. */
import { z } from 'zod';
import { closed, list, text } from '../../contracts/fields.ts';
import { FlowIdentifier, PackPath, PROJECT_FLOWS_SCHEMA_VERSION, SEMVER_PATTERN } from './identifiers.ts';
import { validatePackManifest } from './pack-checks.ts';
import { StageCapabilities } from './stages.ts';
import { ONCE_FIELDS_PASS, refuseIssues } from './validation-issues.ts';

const FileEntry = closed({ id: FlowIdentifier, path: PackPath });
const RoleEntry = FileEntry.extend({ description: text(1, 500), capabilities: StageCapabilities });
/** A schema's id is usually its address. */
const SchemaEntry = closed({ id: text(1, 256), path: PackPath });

const ModelRole = closed({
  id: FlowIdentifier,
  description: text(1, 500),
  quality_contract: text(1, 256),
  independence: closed({
    fresh_context: z.boolean(),
    cross_provider: z.boolean(),
    cross_family: z.boolean(),
    /** The model roles whose output this one judges. */
    compare_against_roles: list(FlowIdentifier, 1, 64),
  }).nullable(),
});

export const FlowPackManifest = closed({
  schema_version: z.literal(PROJECT_FLOWS_SCHEMA_VERSION),
  id: FlowIdentifier,
  name: text(1, 160),
  description: text(1, 2000),
  version: z.string().regex(SEMVER_PATTERN, 'version must be valid semantic versioning'),
  publisher: closed({ id: FlowIdentifier, name: text(1, 160) }),
  license: text(1, 128),
  /** The versions of the service that the pack needs. */
  compatibility: closed({ vextal: text(1, 64) }),
  activation: z.literal('opt_in'),
  flow: PackPath,
  roles: list(RoleEntry, 0, 256),
  schemas: list(SchemaEntry, 1, 256),
  policies: list(FileEntry, 0, 64),
  evals: list(FileEntry, 0, 256),
  model_roles: list(ModelRole, 0, 64),
}).superRefine((manifest, context) => refuseIssues(context, validatePackManifest(manifest)), ONCE_FIELDS_PASS);
export type FlowPackManifest = z.output<typeof FlowPackManifest>;
