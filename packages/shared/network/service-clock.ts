/**
 * The time of day at the service. It judges what the service has dated, and dates what the service will judge: this
 * computer's own clock may be hours off, or be set meanwhile. What a paired device sends, and what is signed, goes by
 * `Date.now`: a service that lied about the time could otherwise pass off what is old as new.
 */
import { uptime } from 'node:os';

/** How far a reply may correct what is known, and how long it takes to be believed beyond that. */
const [SURE_MS, DOUBT_MS] = [10_000, 60_000];

/** When this computer was started, by the service's clock. */
let startedAt: number | undefined;
/** Since when each reply has told another time, if it has. */
let doubtedSince: number | undefined;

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

/**
 * A reply's `Date` names the second in which it was written, at some moment between the request and now. One that is
 * far from what is known counts at once only if this computer's clock bears it out: a server whose clock is wrong for
 * seconds would otherwise end what has been granted for hours.
 */
export function noteServiceTime(date: string | undefined, askedAt: number): void {
  const second = Date.parse(date ?? '');
  if (Number.isNaN(second)) return;
  const now = sinceStart();
  const told = Math.min(Math.max(serviceTimeAt(0), second - now), second + 1000 - askedAt);
  const isFarFrom = (known: number) => Math.abs(told - known) > SURE_MS;
  if (startedAt !== undefined && isFarFrom(startedAt) && isFarFrom(Date.now() - now)) {
    doubtedSince ??= now;
    if (now - doubtedSince < DOUBT_MS) return;
  }
  [startedAt, doubtedSince] = [told, undefined];
}
