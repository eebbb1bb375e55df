import type { ItemPick } from '@tarrowind/shared/app-records/memory-sync.ts';

/** A button that decides about an item. A pick of null gives the decision back to the sync. */
export interface PickAction {
  label: string;
  pick: ItemPick;
}

export const INCLUDE: PickAction = { label: 'Include', pick: 'include' };
export const LEAVE_OUT: PickAction = { label: 'Leave out', pick: 'exclude' };
export const CLEAR_PICK: PickAction = { label: 'Clear pick', pick: null };
