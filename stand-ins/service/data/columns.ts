/** The columns that many tables have, with their defaults. */
import { randomUUID } from 'node:crypto';
import { z } from 'zod';
import { demo } from './demo-ids.ts';

/**
 * The default is a function, so that each row parsed without an id gets its own UUID; a value
 * computed here once would be shared.
 */
export const id = z.string().default(() => randomUUID());
export const accountId = z.string().default(demo.accountId);
export const textOrNull = z.string().nullable().default(null);
export const texts = z.array(z.string()).default([]);
export const timestamp = z.iso.datetime().default(() => new Date().toISOString());
export const anyRecord = z.record(z.string(), z.unknown());
