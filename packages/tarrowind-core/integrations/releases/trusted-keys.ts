import { trustedCatalogKeys } from '@tarrowind/shared/build-settings.ts';
import { standInKeys } from '@tarrowind/shared/network/address-map.ts';
import type { TrustedKeys } from '../../engine/release/manifest.ts';

/** Whose signature counts now: the built-in keys, and the stand-in's for as long as the service's addresses lead to it. */
export function trustedKeys(): TrustedKeys {
  return { ...standInKeys(), ...trustedCatalogKeys };
}
