import { readJsonFile } from '@tarrowind/shared/files/read-json-file.ts';
import { replaceFile } from '@tarrowind/shared/files/writing/replace-file.ts';
import type { ModelPorts } from '@tarrowind/shared/network/address-map.ts';
import { serveModels } from '@tarrowind/stand-ins/models/server.ts';
import { type StandInAddress, serveStandIn } from '@tarrowind/stand-ins/service/stand-in.ts';
import { StandInControl } from '@tarrowind/stand-ins/service/testing/stand-in-control.ts';
import { addDemoPersonas } from './demo-personas.ts';
import { trialPath } from './trial-folder.ts';

export const STAND_IN_FILE = trialPath('stand-in.json');

export interface TrialStandIns extends StandInAddress {
  models: ModelPorts | 'real';
}

/**
 * The checkout's stand-in: the one that an earlier start still serves, else a new one that ends with this process.
 *
 * @param choices for a new one; a running trial keeps its own
 */
export async function ensureStandIn(choices: { feryl: boolean; realModels: boolean }): Promise<TrialStandIns> {
  const earlier = await runningStandIn();
  if (earlier) return earlier;
  const { address } = await serveStandIn(trialPath('service'));
  const standIn = new StandInControl(address, STAND_IN_FILE);
  await Promise.all([setEdition(standIn, choices.feryl), addDemoPersonas(standIn)]);
  const standIns: TrialStandIns = { ...address, models: choices.realModels ? 'real' : await serveAllModels() };
  await replaceFile(STAND_IN_FILE, JSON.stringify(standIns));
  return standIns;
}

export async function runningStandIn(): Promise<TrialStandIns | undefined> {
  const noted = (await readJsonFile(STAND_IN_FILE)) as TrialStandIns | undefined;
  return noted && (await isServing(noted)) ? noted : undefined;
}

async function serveAllModels(): Promise<ModelPorts> {
  return {
    providers: (await serveModels()).port,
    ollama: (await serveModels({ kind: 'ollama' })).port,
    lmstudio: (await serveModels({ kind: 'lmstudio' })).port,
  };
}

async function setEdition(standIn: StandInControl, feryl: boolean): Promise<void> {
  const { accountId, projects } = standIn.demo;
  const [account] = await standIn.read('accounts', { id: accountId });
  // The month's count of saves goes on from start to start.
  if (feryl === Boolean(account?.feryl?.active)) return;
  const enrolment = { enrolled: true, active: true, project_id: projects[0].id };
  await standIn.update('accounts', accountId, { feryl: feryl ? enrolment : null });
}

/** One that has ended refuses at once; one on a busy computer may take its time, and lets no second one beside it. */
function isServing({ control }: StandInAddress): Promise<boolean> {
  return fetch(`${control}/switches`, { signal: AbortSignal.timeout(30_000) }).then(
    ({ ok }) => ok,
    () => false,
  );
}
