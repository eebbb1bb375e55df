import { noteServiceTime, sinceStart } from '../network/service-clock.ts';

/** As if the service had just answered, at the time that this process's clock shows. */
export function tellServiceTime(): void {
  noteServiceTime(new Date().toUTCString(), sinceStart());
}
