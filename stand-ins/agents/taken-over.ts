/**
 * The shell answers for an untouched agent until it is told something that it has no answer to (`answer-or-run.sh`).
 * With this line the agent's program goes on from there.
 */
export const lineToGoOnFrom = process.env.STAND_IN_LINE;
delete process.env.STAND_IN_LINE;
