/** Plans and their steps as plain records. */
import { isDeepStrictEqual } from 'node:util';
import type { IntegrationPlan, IntegrationPlanStep } from '@tarrowind/shared/app-records/integrations.ts';

/** Stands where a program would, in a step that the app performs itself. */
export const managedStepLabel = 'Vextal Tarrowind';

export function managedStep(
  kind: NonNullable<IntegrationPlanStep['kind']>,
  args: readonly string[],
  description: string,
): IntegrationPlanStep {
  return { kind, executable: managedStepLabel, args, description };
}

export function freezeIntegrationPlan(plan: IntegrationPlan): IntegrationPlan {
  const steps = plan.steps.map((step) => Object.freeze({ ...step, args: Object.freeze([...step.args]) }));
  return Object.freeze({ ...plan, steps: Object.freeze(steps) });
}

/** Descriptions do not count. */
export function sameStepCommand(a: IntegrationPlanStep, b: IntegrationPlanStep): boolean {
  return a.kind === b.kind && a.executable === b.executable && isDeepStrictEqual(a.args, b.args);
}

export function hasExactSteps({ steps }: IntegrationPlan, expected: readonly IntegrationPlanStep[]): boolean {
  return (
    steps.length === expected.length &&
    steps.every((step, index) => expected[index] !== undefined && sameStepCommand(step, expected[index]))
  );
}
