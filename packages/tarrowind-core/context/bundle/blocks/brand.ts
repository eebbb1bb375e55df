/*
 * Renders a brand's guidelines in Markdown or tagged form. In pointer mode both forms give a short
 * notice without the content. Otherwise the Markdown form lays out the frontmatter, logos and body
 * itself, while the tagged form wraps title and body as a BundleDocument and leaves the rest to
 * renderTaggedDocument.
 */
import type {
  BrandGuidelines,
  BrandTypography,
  BundleDocument,
  GuidelineColor,
} from '@tarrowind/shared/app-records/resolve-payload.ts';
import { renderTaggedDocument } from './documents.ts';
import { container, emptyElement } from './elements.ts';
import type { RenderState } from './provenance.ts';
import { around, escapeAttribute, lineIfAny } from './text-helpers.ts';

const NOT_LOADED = 'on file — not loaded for this task; mention brand/copy work to load them';

export function renderBrandGuidelines(brand: BrandGuidelines): string[] {
  const { name = '(unnamed brand guidelines)', tagline, description, colors = [], typography } = brand.frontmatter;
  // Returns before the logos and body are read, so a pointer shows just the name and the notice.
  if (brand.mode === 'pointer') return [`## BRAND GUIDELINES: ${name} (${NOT_LOADED})`, ''];

  const logos = Object.entries(brand.logo_urls).map(([logo, address]) => `  - ${logo}: ${address}`);
  const body = brand.body.trim();
  return [
    `## BRAND GUIDELINES: ${name} (${brand.source})`,
    `# source: brand-guidelines://${brand.brand_guidelines_id} · ${brand.updated_at}`,
    '',
    ...lineIfAny(around('Tagline: ', tagline)),
    ...lineIfAny(around('Description: ', description)),
    ...(colors.length > 0 ? ['', 'Colors:', ...colors.map(colorLine)] : []),
    ...(typography ? ['', 'Typography:', ...fontLines(typography)] : []),
    ...(logos.length > 0 ? ['', 'Logos:', ...logos] : []),
    ...(body ? ['', body] : []),
    '',
  ];
}

export function renderTaggedBrandGuidelines(brand: BrandGuidelines, state: RenderState): string[] {
  const title = brand.frontmatter.name || 'Brand Guidelines';
  if (brand.mode === 'pointer') {
    // The name is escaped here because emptyElement writes attribute values as they are.
    return [emptyElement(2, 'brand_guidelines', { name: escapeAttribute(title), mode: 'pointer', note: NOT_LOADED })];
  }
  // An adapter to the document shape. It sets neither source_currency nor task_origin, so no
  // provenance element appears and the render's token budget stays untouched. Similarity and
  // version number are fixed fillers, not measured values.
  const document: BundleDocument = {
    id: brand.brand_guidelines_id,
    kind: '',
    title,
    body: brand.body,
    similarity: 1,
    citation: { path: 'brand-guidelines', version_number: 1, updated_at: brand.updated_at },
  };
  return container(2, 'brand_guidelines', renderTaggedDocument('guidelines', document, {}, state));
}

function colorLine({ role, name, hex, usage }: GuidelineColor): string {
  return `  - ${role}: ${name} ${hex}${around(' — ', usage)}`;
}

function fontLines(typography: BrandTypography): string[] {
  // The fixed list sets the output order whatever the key order of the object, and a use without a
  // font is skipped.
  return (['heading', 'body', 'mono'] as const).flatMap((use) => {
    const font = typography[use];
    return font ? [`  - ${use}: ${font.family}`] : [];
  });
}
