/** What a stage's execution gets, and what it leaves. */

import type { RunStatus } from '@tarrowind/shared/agent/views/run-status.ts';
import type { GrantedChildClaim } from '@tarrowind/shared/contracts/workflows/children/grants.ts';
import type { NativeChildDescriptor } from '@tarrowind/shared/contracts/workflows/children/reviewed-children.ts';
import type { WorkflowActivity } from '@tarrowind/shared/contracts/workflows/roles/activity.ts';
import type { PersonaDefinition } from '@tarrowind/shared/contracts/workflows/steps/personas.ts';
import type { WorkflowStep } from '@tarrowind/shared/contracts/workflows/steps/steps.ts';
import type { CheckStatus, ExecutionStatus } from '@tarrowind/shared/contracts/workflows/vocabulary.ts';
import type { UsageAccounting } from './accounting.ts';

/** As much of a stage as its run's request is made from. */
export interface StepAssignment {
  handoffId: string;
  /** The workflow's run. */
  runId: string;
  /** The id of the local agent's run. */
  clientRequestId: string;
  featureId?: string | undefined;
  nativeChild?: NativeChildDescriptor | undefined;
  nativeGrantChild?: GrantedChildClaim | undefined;
  step: WorkflowStep;
  persona: PersonaDefinition;
  /** As the peer sealed it. */
  input: Record<string, unknown>;
}

export interface StepExecutionContext extends StepAssignment {
  leaseId: string;
  claimDigest: string;
  signal: AbortSignal;
  /** An execution that a crash interrupted goes on. */
  recovering: boolean;
  permissionWaitPassed: boolean;
  /** Fails unless the role, the lease and the claim are all still what they were. Asks the service. */
  assertCurrent(): Promise<void>;
  reportPhase(phase: WorkflowActivity['phase']): void;
}

export interface EvidenceItem {
  id: string;
  kind: 'tool' | 'artifact' | 'check';
  value: unknown;
}

export interface StepExecution {
  status: ExecutionStatus;
  value: RunStatus & { workflowFiles?: unknown[] };
  evidence: EvidenceItem[];
  invocationIds: string[];
  accounting: UsageAccounting;
}

export interface CheckResult {
  check: string;
  status: CheckStatus;
  evidence_ids: string[];
}

/** What is sealed for the one who asked. */
export interface StepResultPayload {
  kind: 'native_workflow_result';
  projectId: string;
  handoffId: string;
  stepId: string;
  execution: StepExecution;
  checks: CheckResult[];
  evidence: EvidenceItem[];
}
