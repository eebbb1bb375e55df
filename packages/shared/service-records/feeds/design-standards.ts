/** A change to a platform's design standard, and the few official sources that it may cite. */
import { z } from 'zod';
import { closed, list, text, trimmedText, Uuid } from '../../contracts/fields.ts';

export const DesignPlatform = z.enum(['web', 'mobile-web', 'ios-iphone', 'ios-ipad', 'android']);
export type DesignPlatform = z.output<typeof DesignPlatform>;

export interface OfficialDesignSource {
  label: string;
  kind: 'page' | 'github_releases' | 'rss';
  platforms: readonly DesignPlatform[];
  url: string;
  /** A second address of the same source. */
  canonicalUrl?: string;
  /** Every address that begins with it cites the source. It ends in a slash, so that no neighbour's address does. */
  citationPrefix?: string;
}

export const OFFICIAL_DESIGN_SOURCES: readonly OfficialDesignSource[] = [
  {
    label: 'Apple Human Interface Guidelines',
    kind: 'page',
    platforms: ['ios-iphone', 'ios-ipad'],
    url: 'https://developer.apple.com/design/human-interface-guidelines',
  },
  {
    label: 'Android accessibility',
    kind: 'page',
    platforms: ['android'],
    url: 'https://developer.android.com/guide/topics/ui/accessibility/apps',
  },
  {
    label: 'Material Components Android releases',
    kind: 'github_releases',
    platforms: ['android'],
    url: 'https://github.com/material-components/material-components-android/releases',
    citationPrefix: 'https://github.com/material-components/material-components-android/releases/tag/',
  },
  {
    label: 'WCAG 2.2',
    kind: 'page',
    platforms: ['web', 'mobile-web'],
    url: 'https://www.w3.org/TR/WCAG22/',
  },
  {
    label: 'Web platform updates',
    kind: 'rss',
    platforms: ['web', 'mobile-web'],
    url: 'https://web.dev/feed.xml',
    canonicalUrl: 'https://web.dev/static/blog/feed.xml',
    citationPrefix: 'https://web.dev/blog/',
  },
];

/** Whether an address cites an official source of the platform, or of any platform when none is given. */
export function isOfficialSourceUrl(address: string, platform?: DesignPlatform): boolean {
  // Gives null instead of throwing when the text is no absolute URL, as with
  // "web.dev/blog/baseline". Parsing also normalises the address before it is compared.
  const url = URL.parse(address);
  // The optional chaining makes a null result fail the protocol comparison, so the lines below
  // have a real URL.
  if (url?.protocol !== 'https:' || url.username || url.password || url.search) return false;
  // A fragment only points within the page. Left in place, "#target-size" would keep the address
  // from equalling the source's own.
  url.hash = '';
  const cites = ({ url: own, canonicalUrl, citationPrefix }: OfficialDesignSource) =>
    url.href === own ||
    url.href === canonicalUrl ||
    (citationPrefix !== undefined && url.href.startsWith(citationPrefix));
  // The platform filter comes first, so a Material release tag passes for Android and fails for
  // web.
  return OFFICIAL_DESIGN_SOURCES.filter(({ platforms }) => !platform || platforms.includes(platform)).some(cites);
}

/**
 * All four keys must be present, with null in those that the type does not use. A boolean travels
 * as the text "true" or "false" in token.
 */
export const DesignValue = closed({
  type: z.enum(['number', 'token', 'boolean']),
  number: z.number().min(0).max(100_000).nullable(),
  unit: z.enum(['px', 'pt', 'dp', 'sp', 'ratio', 'ms', 'percent']).nullable(),
  token: z
    .string()
    .regex(/^[A-Za-z0-9#_.:+-]{1,80}$/)
    .nullable(),
}).refine(({ type, number, unit, token }) => {
  // Compares with null and not for truthiness, so 0 is a valid number.
  if (type === 'number') return number !== null && unit !== null && token === null;
  // Reached by tokens and booleans, which may carry neither a number nor a unit.
  if (number !== null || unit !== null) return false;
  return type === 'boolean' ? token === 'true' || token === 'false' : token !== null;
}, 'Supply only the chosen value type.');
export type DesignValue = z.output<typeof DesignValue>;

/**
 * The component pattern takes 2 to 64 characters, so "a" is refused.
 */
export const DesignStandardChange = closed({
  kind: z.enum(['standard_change', 'component_change', 'pattern_change']),
  platform: DesignPlatform,
  component: z.string().regex(/^[a-z][a-z0-9-]{1,63}$/),
  value: DesignValue,
  spec_version: trimmedText(1, 80),
});
export type DesignStandardChange = z.output<typeof DesignStandardChange>;

/**
 * The source rule needs both the platform and the citations, so it sits on the whole entry. A
 * single citation from elsewhere refuses it.
 */
export const DesignStandardChangeEntry = DesignStandardChange.extend({
  id: Uuid,
  summary: text(0, 280),
  published_at: z.string(),
  citations: list(closed({ url: z.url(), title: text(0, 300) }), 1, 4),
}).refine(
  ({ citations, platform }) => citations.every(({ url }) => isOfficialSourceUrl(url, platform)),
  'Use configured official sources only.',
);
export type DesignStandardChangeEntry = z.output<typeof DesignStandardChangeEntry>;
