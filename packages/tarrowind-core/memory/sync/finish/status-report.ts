/*
 * Reports the finished pass to the service: the agents' lines come from run.report, with the token
 * of the first lease unless that lease was lost. A failed report is handed to addError instead of
 * being thrown.
 */
import { memorySyncErrorCode } from '../../store/service-refusals.ts';
import { addError, type Run } from '../run-record.ts';

const VERSION = /^[A-Za-z0-9][\w.+-]{0,31}$/;

/** Tells the service how this computer's agents stand, for its own page. */
export async function sendStatusReport(run: Run): Promise<void> {
  const { api, clientVersion } = run.options;
  const { project_id, device_id, ok, hosts, blocked } = run.report;
  const body = {
    project_id,
    status: ok ? 'synced' : 'needs_attention',
    source: { client: 'tarrowind', ...(VERSION.test(clientVersion) && { version: clientVersion }), device_id },
    agents: hosts.map(({ host, status, items }) => ({ host, status, device_id, items })),
  };
  const fencing_token = blocked === 'lease_lost' ? undefined : run.leases[0]?.fencing_token;
  try {
    await api.ferylReportSync({ ...body, fencing_token });
  } catch (error) {
    // A refused token leads to one more try without it; a failure of that second call is dropped.
    const tokenRefused = fencing_token !== undefined && memorySyncErrorCode(error) === 'feryl_lease_lost';
    if (tokenRefused) await api.ferylReportSync(body).catch(() => {});
    else addError(run, 'report', error);
  }
}
