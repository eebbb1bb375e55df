/*
 * Declares the quick-capture window's requests; `area` gives each a channel such as
 * "tarrowind:remember:save", and together they are that window's whole contract.
 */
import type { RememberRequest, RememberResult } from '@tarrowind/shared/app-records/remember.ts';
import { area, ask, type Done } from '../define.ts';
import type { RememberCatalog } from '../records/capture.ts';

export const capture = area('remember', {
  getCatalog: ask<[], RememberCatalog>(),
  save: ask<[memory: RememberRequest], RememberResult>(),
  close: ask<[], Done>(),
});
