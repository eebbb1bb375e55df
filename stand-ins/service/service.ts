import type { Switches } from './control/switches.ts';
import type { Store } from './data/store.ts';
import type { ReleaseKey } from './publisher/release-key.ts';
import type { Tokens } from './tenant/tokens.ts';

/** What every family of endpoints is given. */
export interface Service {
  store: Store;
  tokens: Tokens;
  releaseKey: ReleaseKey;
  /** Changed in place by the control interface: read a switch when it is needed. */
  switches: Switches;
}
