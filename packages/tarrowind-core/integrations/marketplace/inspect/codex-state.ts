/**
 * What only the inspection of Codex has to do: finish what was interrupted, and look for legacy wiring. The code that
 * acts on either is loaded when there is some.
 */
import type { IntegrationInspection } from '@tarrowind/shared/app-records/integrations.ts';
import type { Failure } from '@tarrowind/shared/failures/failure.ts';
import { type CodexLegacyCapture, inspectCodexLegacyWiring } from '../../codex/legacy/capture.ts';
import { mayHaveUnfinishedWork } from '../../codex/unfinished-work.ts';
import { because, toldOf } from '../../failures.ts';
import { tellingWhatHoldsUp } from '../../hosts/attention-path.ts';
import type { IntegrationSession } from '../../hosts/integration-session.ts';

const WIRING_FOUND =
  'Tarrowind found exact legacy no-git Vextal wiring. Review the available migration to consolidate it into the native plugin; existing tasks remain unchanged.';
const WIRING_UNCLEAR =
  'Tarrowind could not safely classify possible legacy Codex wiring. Integration changes remain unavailable until this inspection is resolved.';

export interface LegacyWiring {
  /** Wiring that is there and not yet migrated. */
  capture?: CodexLegacyCapture | undefined;
  failure?: Failure;
}

/** Gives what went wrong, if anything did. */
export async function settleCodex({ home, env }: IntegrationSession): Promise<Failure | undefined> {
  if (!(await mayHaveUnfinishedWork(home))) return undefined;
  const { recoverCodexPluginCache } = await import('../../codex/cache/recovery.ts');
  const { recoverCodexLegacyMigration } = await import('../../codex/legacy/recovery.ts');
  return recoverCodexPluginCache(home, env)
    .then(() => recoverCodexLegacyMigration(home))
    .then(() => undefined)
    .catch(tellingWhatHoldsUp('codex', home))
    .catch((error) => because('Vextal update recovery failed', error));
}

/** With `resume`, a migration that the user approved and that was cut short is carried out now. */
export async function inspectLegacyWiring(session: IntegrationSession, resume: boolean): Promise<LegacyWiring> {
  let capture: CodexLegacyCapture | undefined;
  try {
    if (!(await inspectCodexLegacyWiring(session.home, session.env, false))) return {};
    const { captureCodexLegacyMigration, resumeApprovedCodexMigration } = await import(
      '../../codex/legacy/approved-migration.ts'
    );
    capture = await captureCodexLegacyMigration(session, false);
    return capture && resume && (await resumeApprovedCodexMigration(session, capture)) ? {} : { capture };
  } catch (error) {
    const what = capture ? 'An approved Codex migration is waiting for safe automatic recovery' : 'legacy wiring';
    return { capture, failure: because(what, error) };
  }
}

export function codexFields({ capture, failure }: LegacyWiring): Partial<IntegrationInspection> {
  return {
    codexLegacyMigrationAvailable: capture !== undefined,
    codexLegacyInspectionPending: failure !== undefined,
    ...((capture || failure) && { inspectionWarning: capture ? WIRING_FOUND : WIRING_UNCLEAR }),
    ...(failure && { sentence: toldOf(failure) }),
  };
}

/** For a plan, which must not go by a guess: whatever cannot be looked into is a failure. */
export async function captureSettledWiring(session: IntegrationSession): Promise<CodexLegacyCapture | undefined> {
  const { captureCodexLegacyMigration } = await import('../../codex/legacy/approved-migration.ts');
  if (await mayHaveUnfinishedWork(session.home)) {
    const { recoverCodexLegacyMigration } = await import('../../codex/legacy/recovery.ts');
    await recoverCodexLegacyMigration(session.home).catch(tellingWhatHoldsUp('codex', session.home));
  }
  return captureCodexLegacyMigration(session, true);
}
