/** What the requests of all clients tell of the service. An outage concerns each, so only one has to wait to learn of it. */
import { isOutageStatus } from './errors.ts';

let answers = 0;
/** The outage lasts as long as no answer is added. */
let answersAtOutage: number | undefined;

export function isKnownOutage(): boolean {
  return answersAtOutage === answers;
}

/** That the service is busy or broken is no answer. */
export function noteReply(status: number): void {
  if (!isOutageStatus(status)) answers += 1;
}

/** Gives what to call at the end of a wait: if no request was answered meanwhile, there is an outage. */
export function beginWait(): () => void {
  const before = answers;
  return () => {
    if (answers === before) answersAtOutage = answers;
  };
}
