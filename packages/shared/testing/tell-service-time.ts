import { noteServiceTime, sinceStart } from '../network/service-clock.ts';

/** As if the service had just answered, at the time that this process's clock shows, or so far ahead of it. */
export function tellServiceTime(aheadMs = 0): void {
  const { now } = Date;
  // Such a reply is believed at once.
  Date.now = () => now() + aheadMs;
  noteServiceTime(new Date(Date.now()).toUTCString(), sinceStart());
  Date.now = now;
}
