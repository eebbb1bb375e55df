/**
 * The time of day at the service. It judges what the service has dated, and dates what the service will judge: this
 * computer's own clock may be hours off, or be set meanwhile. What a paired device sends, and what is signed, goes by
 * `Date.now`: a service that lied about the time could otherwise pass off what is old as new.
 */
import { uptime } from 'node:os';

/** When this computer was started, by the service's clock. */
let startedAt: number | undefined;

/** This computer's own time until the service has answered. */
export function serviceNow(): number {
  return serviceTimeAt(sinceStart());
}

/** Of a moment that was noted with `sinceStart`. What has been heard since then counts too. */
export function serviceTimeAt(moment: number): number {
  return (startedAt ?? Date.now() - sinceStart()) + moment;
}

/** What this computer's clock lacks, for times that it gave, such as those of files. Replies, and Macs, count whole seconds. */
export function clockLagMs(now = Date.now()): number {
  const lag = serviceNow() - now;
  return Math.abs(lag) > 2000 ? lag : 0;
}

/** Milliseconds on a clock that nobody sets, and that goes on while the computer sleeps. */
export function sinceStart(): number {
  return Math.round(uptime() * 1000);
}

/** A reply's `Date` names the second in which it was written, at some moment between the request and now. */
export function noteServiceTime(date: string | undefined, askedAt: number): void {
  const second = Date.parse(date ?? '');
  if (Number.isNaN(second)) return;
  startedAt = Math.min(Math.max(serviceTimeAt(0), second - sinceStart()), second + 1000 - askedAt);
}
