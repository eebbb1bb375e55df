/*
 * Answers the small window in which a note is written: where the note can go, the saving, and the
 * closing. The catalog of accounts is read from the engine and cut down to what the window shows.
 * Accounts marked feryl are left out of the choice and explained by a notice.
 */
import { gatedFeatureMessage } from '@tarrowind/core/engine/account/edition.ts';
import type { AccountProjectCatalog } from '@tarrowind/shared/app-records/projects.ts';
import { capture } from '../../windows/bridge/areas/capture.ts';
import type { RememberCatalog } from '../../windows/bridge/records/capture.ts';
import { optional, requireAccountId, requireMemory } from '../gate/argument-checks.ts';
import { DONE, type Route, routes } from '../gate/handler.ts';
import { requireEngine, type Shell } from '../shell.ts';

export function answerCapture(shell: Shell): Route[] {
  return routes(capture, {
    getCatalog: { from: 'capture', run: async () => rememberCatalogOf(await readCatalog(shell)) },
    save: {
      from: 'capture',
      changes: true,
      takes: 1,
      // The memory is checked before it reaches the engine. Its account may be absent, as it must
      // be when the catalog could not be read.
      run: ([memory]) =>
        requireEngine(shell).memories.rememberMemory(requireMemory(memory, optional(requireAccountId))),
    },
    close: {
      from: 'capture',
      run() {
        shell.slots.capture?.close();
        return DONE;
      },
    },
  });
}

/** Never fails: a note can be written without a choice of where it goes. */
async function readCatalog(shell: Shell): Promise<AccountProjectCatalog> {
  try {
    return await requireEngine(shell).projects.listAccountProjectCatalog();
  } catch {
    // Covers a missing engine as well as a failed request, since both throw inside the try.
    return { defaultAccountId: null, accounts: [] };
  }
}

/**
 * With a feryl account A as the default and an ordinary B, the window gets B alone in accounts, A
 * as defaultAccountId, defaultAccountFeryl true and the notice. The default can thus be an id that
 * is not in the list. Without feryl accounts the notice is null.
 */
function rememberCatalogOf({ defaultAccountId, accounts }: AccountProjectCatalog): RememberCatalog {
  const gated = accounts.filter(({ feryl }) => feryl);
  return {
    defaultAccountId,
    defaultAccountFeryl: gated.some(({ id }) => id === defaultAccountId),
    ferylNotice: gated.length > 0 ? gatedFeatureMessage('remember') : null,
    accounts: accounts
      .filter(({ feryl }) => !feryl)
      .map(({ id, name, projects }) => ({ id, name, projects: projects.map(({ id, name }) => ({ id, name })) })),
  };
}
