/** What every coding tool asks of its caller: permission for each run, and a claim for each change. */
import { unlessAborted } from '@tarrowind/shared/async/unless-aborted.ts';
import { type ToolContext, ToolDeclined } from '../../run-loop/tool.ts';
import type { IsolatedWorktree } from '../isolated-worktree.ts';
import type { CodingClaim } from '../ownership/coding-claim.ts';
import type { FileEdit } from '../ownership/edit-lease.ts';

type Wish =
  | { kind: 'read'; input: { path?: string; glob?: string; text?: string; limit?: number } }
  | { kind: 'edit'; input: FileEdit }
  | { kind: 'command'; input: { executable: string; args: string[] } }
  | { kind: 'delegate'; input: { provider: string; task: string } };

export type CodingAuthorization = Wish & {
  root: string;
  runId: string;
  operationId: string;
  requiresProcessPermission: boolean;
};

export interface ClaimRequest extends ToolContext {
  root: string;
  paths: string[];
}

export interface ToolAccess {
  workspace: IsolatedWorktree;
  authorize(request: CodingAuthorization): Promise<boolean>;
  claim(request: ClaimRequest): Promise<CodingClaim | undefined>;
}

export function assertNotAborted(signal: AbortSignal): void {
  if (signal.aborted) throw new Error('The operation was cancelled.');
}

/** The work's result, unless the signal fires first. The work itself is not stopped. */
export async function raceAbort<Value>(work: Promise<Value>, signal: AbortSignal): Promise<Value> {
  return unlessAborted(work, signal).finally(() => assertNotAborted(signal));
}

export function assertOwnCall({ workspace }: ToolAccess, { runId, operationId, signal }: ToolContext): void {
  assertNotAborted(signal);
  if (runId !== workspace.runId || !operationId) throw new Error('The coding operation does not belong to this run.');
}

export async function requirePermission(access: ToolAccess, wish: Wish, call: ToolContext): Promise<void> {
  assertOwnCall(access, call);
  const answer = access.authorize({
    ...structuredClone(wish),
    root: access.workspace.root,
    runId: call.runId,
    operationId: call.operationId,
    requiresProcessPermission: wish.kind === 'command' || wish.kind === 'delegate',
  });
  if ((await raceAbort(answer, call.signal)) !== true) {
    throw new ToolDeclined('Permission was not granted for this coding operation.');
  }
}

/**
 * Makes a change under a claim. The change must end with the claim's `complete`. If it fails, the claim is not given
 * back: nobody else shall touch what may be half done, until the lease runs out by itself.
 */
export async function withCodingClaim<Result>(
  access: ToolAccess,
  paths: string[],
  call: ToolContext,
  change: (claim: CodingClaim) => Promise<Result>,
): Promise<Result> {
  assertOwnCall(access, call);
  const claim = await raceAbort(access.claim({ ...call, root: access.workspace.root, paths }), call.signal);
  if (!claim) throw new Error('The required exclusive coding claim is unavailable.');
  try {
    assertOwnCall(access, call);
    const result = await change(claim);
    await claim.release();
    return result;
  } finally {
    claim.dispose?.();
  }
}
