/** Across computers, one at a time writes an agent's documents. */
import { addError, type Run } from '../run-record.ts';

const LEASE_SECONDS = 300;

/** All of them or no write at all. In the same order everywhere, so that of two computers one gets them all. */
export async function acquireLeases(run: Run): Promise<void> {
  const { report, options } = run;
  const hosts = [...new Set(run.writes.flatMap(({ provenance }) => provenance.hosts))].sort();
  for (const host of hosts.length > 0 ? hosts : ['claude']) {
    const asked = { ...holderOf(run), project_id: report.project_id, host, ttl_seconds: LEASE_SECONDS };
    const lease = await options.api.ferylAcquireLease(asked).catch((error) => void addError(run, 'lease', error));
    if (lease?.acquired !== true || typeof lease.fencing_token !== 'number') {
      report.blocked = 'lease_held';
      return;
    }
    run.leases.push({ host, fencing_token: lease.fencing_token });
  }
}

/** One that cannot be given back runs out by itself. */
export async function releaseLeases(run: Run): Promise<void> {
  await Promise.allSettled(
    run.leases.map((lease) => run.options.api.ferylReleaseLease({ ...holderOf(run), ...lease })),
  );
}

function holderOf({ report }: Run) {
  return { device_id: report.device_id, holder: `tarrowind-${process.pid}` };
}
