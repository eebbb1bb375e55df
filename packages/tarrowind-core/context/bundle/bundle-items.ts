import type { BundleDocument, ResolveBundle, ResolvePayload } from '@tarrowind/shared/app-records/resolve-payload.ts';

/** The lanes that list documents. With the primary skill and the claim guardrails they hold all of a bundle's. */
export const bundleItemSections = [
  'supporting_skills',
  'memory',
  'goals',
  'schemas',
  'decisions',
  'open_threads',
  'session_working',
  'pack_context',
  'required_core',
  'pinned',
] as const;

export function showsRequiredCore({ required_core: items, required_core_status: receipt }: ResolveBundle): boolean {
  return Boolean(items?.length || receipt?.expected_ids.length) || receipt?.complete === false;
}

export function usesSkills({ primary_skill, supporting_skills, required_core, pinned }: ResolveBundle): boolean {
  const isSkill = (item: BundleDocument) => item.kind === 'skill';
  return Boolean(primary_skill || supporting_skills.length || required_core?.some(isSkill) || pinned?.some(isSkill));
}

/** The ids that the receipt expects, then those of further required items, each once. */
export function requiredCoreIds({ bundle }: ResolvePayload): string[] {
  return [...new Set([...(bundle.required_core_status?.expected_ids ?? []), ...idsOf(bundle.required_core)])];
}

/** Every document of a bundle: the primary skill, the lanes, then the claim guardrails. */
export function bundleDocuments(bundle: ResolveBundle): BundleDocument[] {
  const { primary_skill: primary, claim_guardrails: claims } = bundle;
  return (primary ? [primary] : []).concat(
    ...bundleItemSections.map((lane) => bundle[lane] ?? []),
    ...(claims ? [claims.approved, claims.blocked, claims.competitor_facts] : []),
  );
}

export function bundleItemIds({ bundle }: ResolvePayload): Set<string> {
  return new Set(idsOf(bundleDocuments(bundle)));
}

/** The ids of those documents that have one. */
export function idsOf(documents: readonly BundleDocument[] | undefined): string[] {
  return (documents ?? []).map((document) => document.id).filter(Boolean);
}
