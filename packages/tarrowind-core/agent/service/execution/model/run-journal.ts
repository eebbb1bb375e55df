/** The loop's journal, with what the task needs of it: its entries listed, and none completed without authority. */
import { UNEXPLAINED } from '@tarrowind/shared/failures/app.ts';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import type { CreditAdapter } from '../../../credit/adapter.ts';
import { invocationUuid, sameRecord } from '../../../records/digests.ts';
import { verifyDelegatedCheckpoint } from '../../../run-loop/delegated-checkpoint.ts';
import type { AgentLoopOptions } from '../../../run-loop/options.ts';
import { type JournalOperation, journalKey, OperationJournal } from '../../../store/operation-journal.ts';
import type { ModelRun } from './model-run.ts';

export function runJournal(model: ModelRun, credit: CreditAdapter | undefined): AgentLoopOptions['journal'] {
  const { run, route } = model;
  const { records } = model.services;
  const journal = new OperationJournal(run.store, route.modelRunId);
  return {
    async prepare(operation) {
      // The key is listed before the entry is prepared, so that the journal holds no entry for
      // this operation that the run does not list.
      await records.listArtifacts(run, journalKey(route.modelRunId, operation.id));
      const known = await journal.prepare(operation);
      // Pending means that the operation was prepared before and has no recorded result, so it may
      // or may not have had its effect.
      if (known.state !== 'pending') return known;
      // This only explains the stop. The call itself stays pending and is not sent again.
      if (credit && operation.kind === 'invocation') {
        const text = await credit.interrupted(operation.id);
        model.explainCreditStop({ kind: 'interrupted', invocationId: invocationUuid(operation.id), text });
      }
      // Reporting the operation as new lets the loop execute it again, which is allowed for a
      // parked look alone.
      return (await takeUpObservation(model, operation)) ? { state: 'new' } : known;
    },
    async complete(operation, result) {
      // Authority comes first: if it is gone, this throws and the result is not recorded.
      await model.current();
      await journal.complete(operation, result);
      // Completing another operation leaves the wait in place.
      if (!sameRecord(run.workflowWait?.operation, operation)) return;
      delete run.workflowWait;
      await records.save(run);
    },
  };
}

/** The one pending operation that may run again, and once only: a workflow's parked look at a delegated request. */
async function takeUpObservation(model: ModelRun, operation: JournalOperation): Promise<boolean> {
  const { attempt, workflowWait, store } = model.run;
  if (!workflowWait || !sameRecord(workflowWait.operation, operation)) return false;
  // Two records must name this operation: the saved wait and the restore granted to the current
  // attempt.
  if (!sameRecord(attempt.workflowRestoreOperation, operation)) return false;
  await model.current();
  // A checkpoint that no longer verifies fails the task instead of leaving the operation pending.
  if (!(await verifyDelegatedCheckpoint(store, model.run, workflowWait))) {
    throw new Failure(UNEXPLAINED, 'Original observation checkpoint changed');
  }
  // Spends the permission: if the same operation is prepared again, it stays pending.
  attempt.workflowRestoreOperation = undefined;
  return true;
}
