/** A project's brand guidelines as structured data: its colours, typefaces, logos and imagery. */
import { z } from 'zod';
import { int, list, open, text } from '../../contracts/fields.ts';

/**
 * The tuple is constant so that the enum below takes its exact words as the allowed roles.
 */
export const BRAND_COLOR_ROLES = [
  'primary',
  'secondary',
  'accent',
  'neutral',
  'success',
  'warning',
  'danger',
  'custom',
] as const;

/**
 * The pattern takes 3, 6 or 8 digits in either case and changes nothing: #0aF stays #0aF, so
 * colours should be compared without regard to case.
 */
export const BrandColor = open({
  role: z.enum(BRAND_COLOR_ROLES),
  name: text(1, 64),
  hex: z.string().regex(/^#(?:[0-9a-f]{3}|[0-9a-f]{6}|[0-9a-f]{8})$/i, 'expected #RGB, #RRGGBB, or #RRGGBBAA'),
  usage: text(0, 256).optional(),
});
export type BrandColor = z.output<typeof BrandColor>;

/**
 * source_url may be missing, null or a full URL; a relative path is refused. Missing weights
 * become an empty list.
 */
export const BrandFont = open({
  family: text(1, 128),
  weights: list(int(100, 900)).default([]),
  source_url: z.url().nullish(),
});
export type BrandFont = z.output<typeof BrandFont>;

export const BrandLogo = open({ storage_path: text(0, 512), alt: text(0, 256).default('') });
export type BrandLogo = z.output<typeof BrandLogo>;

export const BrandImagery = open({ label: text(1, 128), description: text(0, 1024).default('') });
export type BrandImagery = z.output<typeof BrandImagery>;

/**
 * Only the name is required. In typography and logos each slot may be left out, but a slot that is
 * present must be whole: a body font without a family is refused.
 */
export const BrandKit = open({
  name: text(1, 128),
  tagline: text(0, 256).optional(),
  description: text(0, 2048).optional(),
  colors: list(BrandColor).optional(),
  typography: open({ heading: BrandFont, body: BrandFont, mono: BrandFont }).partial().optional(),
  logos: open({ primary_light: BrandLogo, primary_dark: BrandLogo, favicon: BrandLogo }).partial().optional(),
  imagery: list(BrandImagery).optional(),
});
export type BrandKit = z.output<typeof BrandKit>;
