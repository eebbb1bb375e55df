/** What every endpoint of the memory-sync edition checks and counts. */
import type { Document } from '../../data/documents.ts';
import { found, Refusal } from '../../http/route.ts';
import type { AccountCall } from '../rules/access.ts';

export const WRITE_LIMIT = 1000;

export const KINDS = {
  memory: { bytes: 16_384, full: 'feryl_file_limit', path: /^memory\/[A-Za-z0-9][\w.-]*\.md$/ },
  plan: { bytes: 65_536, full: 'feryl_plan_limit', path: /^plans\/[A-Za-z0-9][\w.-]*\.md$/ },
  skill: { bytes: 65_536, full: 'feryl_skill_limit', path: /^skills\/[A-Za-z0-9][\w.-]*\/SKILL\.md$/ },
};

/** The app knows a refusal only by its text, so the text is the code. */
export function refusal(status: number, code: string): Refusal {
  return new Refusal(status, code, code);
}

/** An account that never enrolled gets a 404; a request that names another project than the enrolled one, a 403. */
export function enrolment({ account }: AccountCall, projectId?: string) {
  const feryl = found(account.feryl ?? undefined, 'enrolment');
  if (projectId !== undefined && projectId !== feryl.project_id) throw refusal(403, 'project not bound');
  return feryl;
}

/** Those that the edition's limits count: not what the project held before, which has no metadata. */
export function liveDocuments(call: AccountCall, kind: keyof typeof KINDS): Document[] {
  const place = { account_id: call.account.id, project_id: enrolment(call).project_id, kind };
  return call.store.list('documents', place).filter(({ status, custom }) => status !== 'archived' && custom);
}
