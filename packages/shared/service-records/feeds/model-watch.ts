/** A change to a model or a tool, and the evidence that it concerns an account. */
import { z } from 'zod';
import { closed, list, oneOf, SafeCount, text, trimmedText, UtcTimestamp, Uuid } from '../../contracts/fields.ts';

/**
 * May be empty, unlike a model name.
 */
const Vendor = text(0, 40);
const ModelName = trimmedText(1, 240);
const Price = z.number().min(0).max(100_000);

/**
 * Input and output prices must be stated, if only as null; the cache prices may also be left out.
 */
export const ModelPrices = closed({
  input: Price.nullable(),
  output: Price.nullable(),
  cache_read: Price.nullish(),
  cache_write: Price.nullish(),
});
export type ModelPrices = z.output<typeof ModelPrices>;

export const ChangeAuthority = z.enum(['authoritative', 'reported', 'community']);
export type ChangeAuthority = z.output<typeof ChangeAuthority>;

/**
 * Shared by deprecation and retirement, so a field added here reaches both.
 */
const endOfModel = {
  vendor: Vendor,
  model: ModelName,
  retire_at: UtcTimestamp.nullable(),
  replacement: ModelName.nullable(),
};

const toolVersion = {
  vendor: Vendor,
  tool: z.string().regex(/^[a-z0-9][a-z0-9:@/._-]{1,80}$/),
  version: text(0, 80),
  breaking: list(text(0, 300), 0, 10),
};

/**
 * The keys are the kinds. Both the change and the match below take their list from here, so a new
 * key extends both.
 */
const changes = {
  price_change: {
    vendor: Vendor,
    model: ModelName,
    before: ModelPrices.nullable(),
    after: ModelPrices,
    effective_at: UtcTimestamp.nullable(),
  },
  new_model: {
    vendor: Vendor,
    model: ModelName,
    family: text(0, 80).nullable(),
    predecessor: ModelName.nullable(),
    prices: ModelPrices.nullable(),
  },
  deprecation: endOfModel,
  retirement: endOfModel,
  tool_release: toolVersion,
  breaking_change: toolVersion,
  news: { vendor: Vendor.nullable() },
};

export const ModelWatchChange = oneOf('kind', changes, { authority: ChangeAuthority });
export type ModelWatchChange = z.output<typeof ModelWatchChange>;

/**
 * Object.keys is typed as plain strings, and the cast restores the kinds that the same object gave
 * the change. The cost difference has no lower limit and may be negative.
 */
export const ModelWatchMatch = closed({
  kind: z.enum(Object.keys(changes) as ModelWatchChange['kind'][]),
  change_entry_id: Uuid,
  evidence: closed({
    models_used: list(closed({ model: ModelName, tokens_30d: SafeCount }), 0, 20),
    monthly_cost_delta_usd: z.number().nullable(),
    files: list(closed({ repo: text(0, 200), path: text(0, 500) }), 0, 50),
    workflows: list(closed({ id: Uuid, title: text(0, 240) }), 0, 20),
    host_versions: list(closed({ tool: text(0, 80), version: text(0, 80) }), 0, 10),
  }),
});
export type ModelWatchMatch = z.output<typeof ModelWatchMatch>;
