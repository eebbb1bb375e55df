/** An event of the resolution "r/1" in the turn "t": a phase, or a failure with the given code. */
export function resolveEvent(typeOrCode: string, changes: object = {}) {
  const isPhase = typeOrCode === 'hot' || typeOrCode === 'full';
  return {
    ...(isPhase ? { type: typeOrCode, payload: { bundle: {} } } : { type: 'failed', error: { code: typeOrCode } }),
    resolve_id: 'r/1',
    turn_id: 't',
    trace_id: 'trace',
    account_id: 'own',
    project_id: null,
    timing: { total_ms: 1 },
    metrics: { db_calls: 0 },
    ...changes,
  };
}
