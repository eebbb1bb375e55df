import { area, ask, push } from '../define.ts';
import type { ActiveTaskTarget, ManagerView } from '../records/navigation.ts';

export const surface = area('surface', {
  /** Subscribe first: the shell's first pushes follow the answer at once. */
  ready: ask<[], void>(),
  onNavigate: push<[view: ManagerView, task?: ActiveTaskTarget]>(),
});
