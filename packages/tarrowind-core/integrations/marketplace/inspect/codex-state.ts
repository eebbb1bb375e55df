/**
 * What only the inspection of Codex has to do: finish what was interrupted, and look for legacy wiring. The code that
 * acts on either is loaded when there is some.
 */
import type { IntegrationInspection } from '@tarrowind/shared/app-records/integrations.ts';
import { errorMessage } from '@tarrowind/shared/errors.ts';
import { type CodexLegacyCapture, inspectCodexLegacyWiring } from '../../codex/legacy/capture.ts';
import { mayHaveUnfinishedWork } from '../../codex/unfinished-work.ts';
import type { IntegrationSession } from '../../hosts/integration-session.ts';

const WIRING_FOUND =
  'Tarrowind found exact legacy no-git Vextal wiring. Review the available migration to consolidate it into the native plugin; existing tasks remain unchanged.';
const WIRING_UNCLEAR =
  'Tarrowind could not safely classify possible legacy Codex wiring. Integration changes remain unavailable until this inspection is resolved.';

export interface LegacyWiring {
  /** Wiring that is there and not yet migrated. */
  capture?: CodexLegacyCapture | undefined;
  error?: string;
}

/** Gives what went wrong, if anything did. */
export async function settleCodex({ home, env }: IntegrationSession): Promise<string | undefined> {
  if (!(await mayHaveUnfinishedWork(home))) return undefined;
  const { recoverCodexPluginCache } = await import('../../codex/cache/recovery.ts');
  const { recoverCodexLegacyMigration } = await import('../../codex/legacy/recovery.ts');
  try {
    await recoverCodexPluginCache(home, env);
    await recoverCodexLegacyMigration(home);
    return undefined;
  } catch (error) {
    return `Vextal update recovery failed: ${errorMessage(error)}`;
  }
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
    const preface = capture ? 'An approved Codex migration is waiting for safe automatic recovery: ' : '';
    return { capture, error: preface + errorMessage(error) };
  }
}

export function codexFields({ capture, error }: LegacyWiring): Partial<IntegrationInspection> {
  return {
    codexLegacyMigrationAvailable: capture !== undefined,
    codexLegacyInspectionPending: error !== undefined,
    ...((capture || error !== undefined) && { inspectionWarning: capture ? WIRING_FOUND : WIRING_UNCLEAR }),
  };
}

/** For a plan, which must not go by a guess: whatever cannot be looked into is a failure. */
export async function captureSettledWiring(session: IntegrationSession): Promise<CodexLegacyCapture | undefined> {
  const { recoverCodexLegacyMigration } = await import('../../codex/legacy/recovery.ts');
  const { captureCodexLegacyMigration } = await import('../../codex/legacy/approved-migration.ts');
  await recoverCodexLegacyMigration(session.home);
  return captureCodexLegacyMigration(session, true);
}
