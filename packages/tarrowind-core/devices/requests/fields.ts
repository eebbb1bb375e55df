/** The values that cross between the devices panel and the service. */

import { plainText } from '@tarrowind/shared/agent/fields.ts';
import { int, list, open, Uuid } from '@tarrowind/shared/contracts/fields.ts';
import { isAbsolutePath } from '@tarrowind/shared/files/paths.ts';
import { firstUnits } from '@tarrowind/shared/text/cut-text.ts';
import { z } from 'zod';

const MAX_LABEL = 80;

export const FolderPath = z.string().refine(isAbsolutePath);

export const listOf = <Item extends z.ZodType>(item: Item) => list(item, 0, 1000);

/** 32 bytes in base64url: a public key, or a device's fingerprint. */
export const Key = z.string().regex(/^[\w-]{43}$/);
export const ConfirmationCode = z.string().regex(/^\d{8}$/);
export const DeviceLabel = plainText(MAX_LABEL).trim();

/**
 * A text that was given elsewhere, under other rules. It is made to fit: refusing it would hide all devices or roles
 * beside it, or report a failure for a change that was made.
 */
export const shownText = (maxLength: number) =>
  z.string().transform((given) => firstUnits(given.replace(/\p{Cc}/gu, ' ').trim(), maxLength));

export const ShownName = shownText(MAX_LABEL).pipe(DeviceLabel);

export const Timestamp = z
  .string()
  .regex(/^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d(\.\d{1,6})?(Z|[+-]\d\d:\d\d)$/)
  .transform((time) => new Date(time))
  .pipe(z.date())
  .transform((time) => time.toISOString());

export const DeviceIdentityView = open({ accountId: Uuid, deviceId: Uuid, epoch: int(1), publicKey: Key });
