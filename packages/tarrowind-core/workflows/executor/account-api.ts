/** What the workflow roles ask of the service under the user's own sign-in. */

import { failureFacts } from '@tarrowind/shared/agent/errors.ts';
import { buildSettings } from '@tarrowind/shared/build-settings.ts';
import { list, open, Uuid } from '@tarrowind/shared/contracts/fields.ts';
import { builtInPersonas } from '@tarrowind/shared/contracts/workflows/built-in-personas/catalogue.ts';
import { PersonaDefinition } from '@tarrowind/shared/contracts/workflows/steps/personas.ts';
import type { Refusal } from '@tarrowind/shared/refusal.ts';
import { z } from 'zod';
import type { FolderIdentity } from '../../engine/identity/folder-identity.ts';

const CREDENTIAL = '/workflow-executors/credential';
const MAX_PERSONAS = 200 + builtInPersonas.length;

const Unchecked = z.unknown().optional();
const Personas = open({ personas: list(open({ definition: Unchecked, skill_snapshots: Unchecked }), 0, MAX_PERSONAS) });

const SkillDocument = open({
  id: z.string(),
  kind: z.string(),
  status: z.string().nullish(),
  version_id: z.string(),
  version_number: z.int(),
  content: z.string(),
});
export type SkillDocument = z.output<typeof SkillDocument>;

const CredentialTerms = open({ credential_id: Uuid, approval_lifetime: z.string().nullish(), expires_at: z.string() });
export type CredentialTerms = z.output<typeof CredentialTerms>;

const IssuedCredential = CredentialTerms.extend({
  issued: z.literal(true),
  token: z.string().regex(new RegExp(`^${buildSettings.executorCredentialPrefix}[A-Za-z0-9]{20,128}$`)),
});
export type IssuedCredential = z.output<typeof IssuedCredential>;

const WorkflowRun = open({
  id: z.string(),
  binding: open({ project_id: z.string() }),
  state: open({ status: z.string() }),
});
export type WorkflowRun = z.output<typeof WorkflowRun>;

const NativeAssignments = open({
  run_id: z.string(),
  assignments: list(open({ handoff_id: z.string().nullish(), status: z.string() })),
});
export type NativeAssignments = z.output<typeof NativeAssignments>;

export interface ListedPersona {
  definition: PersonaDefinition;
  /** Unchecked, and only where one persona was asked for. */
  skill_snapshots?: unknown;
}

/** Names one credential for its whole life: this device, and the request id of the role's grant. */
export interface CredentialName {
  nodeId: string;
  requestId: string;
}

/**
 * For the project of one folder. A reply of the wrong form gets the caller's refusal; whether a well-formed one echoes
 * what was asked, and has not expired, is the caller's to judge.
 */
export class WorkflowAccountApi {
  readonly #identity: Pick<FolderIdentity, 'projectId' | 'request'>;
  readonly #refused: Refusal;

  constructor(identity: Pick<FolderIdentity, 'projectId' | 'request'>, refused: Refusal) {
    this.#identity = identity;
    this.#refused = refused;
  }

  /** Every revision of every persona. */
  personaCatalogue(): Promise<ListedPersona[]> {
    return this.#personas('revisions=all');
  }

  /** The revisions of one persona. */
  persona(personaId: string): Promise<ListedPersona[]> {
    return this.#personas(`persona_id=${encodeURIComponent(personaId)}`);
  }

  skillDocument(documentId: string): Promise<SkillDocument> {
    return this.#get(`/documents/${encodeURIComponent(documentId)}`, SkillDocument);
  }

  async issueCredential(name: CredentialName, lifetime?: '24_hours' | 'until_revoked'): Promise<IssuedCredential> {
    const body = { ...this.#naming(name), ...(lifetime && { approval_lifetime: lifetime }) };
    return this.#refused.read(IssuedCredential, await this.#identity.request(CREDENTIAL, body));
  }

  async refreshCredential(name: CredentialName, credentialId: string): Promise<CredentialTerms> {
    const body = { ...this.#naming(name), credential_id: credentialId };
    return this.#refused.read(CredentialTerms, await this.#identity.request(`${CREDENTIAL}/refresh`, body));
  }

  /** One that the service does not know counts as deleted: an approval may have failed before it was issued. */
  async deleteCredential(name: CredentialName): Promise<void> {
    try {
      await this.#identity.request(`${CREDENTIAL}?${new URLSearchParams(this.#naming(name))}`, undefined, 'DELETE');
    } catch (failure) {
      if (failureFacts(failure).status !== 404) throw failure;
    }
  }

  workflowRun(runId: string): Promise<WorkflowRun> {
    return this.#get(`/workflow-runs/${encodeURIComponent(runId)}`, WorkflowRun);
  }

  nativeAssignments(runId: string): Promise<NativeAssignments> {
    return this.#get(`/workflow-runs/${encodeURIComponent(runId)}/native-assignments`, NativeAssignments);
  }

  #naming({ nodeId, requestId }: CredentialName) {
    return { project_id: this.#identity.projectId, node_id: nodeId, request_id: requestId };
  }

  async #personas(query: string): Promise<ListedPersona[]> {
    const project = encodeURIComponent(this.#identity.projectId);
    const { personas } = await this.#get(`/workflows/personas?project_id=${project}&${query}`, Personas);
    return personas.map((entry) => ({ ...entry, definition: PersonaDefinition.parse(entry.definition) }));
  }

  async #get<Reply extends z.ZodType>(path: string, record: Reply): Promise<z.output<Reply>> {
    return this.#refused.read(record, await this.#identity.request(path, undefined, 'GET'));
  }
}
