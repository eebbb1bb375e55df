import { appendFileSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Row } from '@tarrowind/stand-ins/service/data/tables.ts';
import type { StandIn } from '@tarrowind/stand-ins/service/testing/start-stand-in.ts';
import { agentHost } from '../../../engine/api/agent-host.ts';
import type { ApiClient } from '../../../engine/api/client.ts';
import { planFileName } from '../plan-file.ts';
import { type PullOptions, pullPlans } from '../pull-plans.ts';

type Plan = Row<'documents'>;

/** A plan at the stand-in, by default of the demo account and no project. */
export function seedPlan(standIn: StandIn, fields: Partial<Plan> = {}): Promise<Plan> {
  return standIn.seed('documents', { kind: 'plan', status: 'draft', title: 'A plan', body: 'First step', ...fields });
}

/** By default of no project. Also gives the paths of what was kept beside the plans' files. */
export async function pullHere(api: ApiClient, options: Partial<PullOptions> = {}) {
  const kept: string[] = [];
  const result = await pullPlans(api, {
    host: agentHost('claude-code'),
    projectId: null,
    severalAccounts: false,
    onKept: ({ path }) => kept.push(path),
    ...options,
  });
  return { ...result, kept };
}

export function planPath({ id, title }: Plan): string {
  return join(agentHost('claude-code').plansDir(), planFileName(id, title)!);
}

export function planText(plan: Plan): string {
  return readFileSync(planPath(plan), 'utf8');
}

export function editPlan(plan: Plan, line = 'My own step'): void {
  appendFileSync(planPath(plan), `${line}\n`);
}

/** Every edit that has gone out, accepted or not. */
export async function sentEdits(standIn: StandIn): Promise<{ account: unknown; plan: string | undefined }[]> {
  const requests = await standIn.requests({ method: 'PATCH', path: '/plans/*' });
  return requests.map(({ headers, path }) => ({ account: headers['vextal-account-id'], plan: path.split('/').at(-1) }));
}
