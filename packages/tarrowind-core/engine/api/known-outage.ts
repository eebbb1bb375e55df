/** What the requests of all clients tell of the service. An outage concerns each, so only one has to wait to learn of it. */
import { isOutageStatus } from './errors.ts';

let requests = 0;
let answers = 0;
/** The outage lasts as long as no answer is added. */
let answersAtOutage: number | undefined;

export function isKnownOutage(): boolean {
  return answersAtOutage === answers;
}

export function noteRequest(): void {
  requests += 1;
}

/** That the service is busy or broken is no answer. */
export function noteReply(status: number): void {
  if (!isOutageStatus(status)) answers += 1;
}

/** Gives what to call at the end of a wait: if requests were sent meanwhile and none was answered, there is an outage. */
export function beginWait(): () => void {
  const before = { requests, answers };
  return () => {
    if (requests > before.requests && answers === before.answers) answersAtOutage = answers;
  };
}
