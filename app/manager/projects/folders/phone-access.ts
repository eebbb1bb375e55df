import type { RemoteControlStatus } from '@tarrowind/shared/app-records/remote-control.ts';
import type { Checkout } from '../model/checkout.ts';

export interface PhoneAccess {
  on: boolean;
  /** Why it cannot be turned on. Turning it off is always possible. */
  blocked: string | undefined;
}

/** Undefined for a checkout that is offered none. */
export function phoneAccessOf(checkout: Checkout, status: RemoteControlStatus): PhoneAccess | undefined {
  const { missing, project_id, hazard, canonical_root } = checkout;
  const on = status.workspace_roots.includes(canonical_root);
  // What is on comes back to life once the link is in order, so it must not be hidden until then.
  if (missing || (!on && (!project_id || hazard !== 'none'))) return undefined;
  return { on, blocked: blockingSentence(canonical_root, status) };
}

function blockingSentence(
  folder: string,
  { available, workspace_eligibility }: RemoteControlStatus,
): string | undefined {
  if (!available) {
    return 'This phone connection is unavailable. For paired-device tasks, review this project’s access in Settings → Paired devices.';
  }
  const state = workspace_eligibility.find(({ root }) => root === folder)?.state ?? 'ready';
  if (state === 'account-scope-unavailable') {
    return 'Phone access is not yet supported for this project’s owning account. Your local project link can stay unchanged.';
  }
  if (state === 'sign-in-required') return 'Sign in to Vextal to enable phone access.';
  return state === 'ready' ? undefined : 'Review this folder’s project link before enabling phone access.';
}
