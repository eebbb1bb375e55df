/** What keeps the person's text and the place of their folder on this computer. */
import { withNamesOnly } from './names-only.ts';
import type { ScanManifest, ScanPayload } from './records.ts';

/** The manifest with names and shapes only. */
export function stripSource({ components, functions, signals }: ScanManifest): ScanManifest {
  return {
    components: components.map((component) => ({ ...component, purpose: component.name })),
    functions: functions.map((entry) => ({ ...entry, excerpt: '' })),
    proposals: [],
    markdownDocs: [],
    signals: { ...signals, readme_excerpt: '' },
  };
}

/**
 * The payload's text, a component at a time: all of it at once may take more memory than the scan itself. Fails when it
 * spells out one of the paths under which the scanned folder is known.
 */
export function* safePayloadText(payload: ScanPayload, roots: readonly string[]): Generator<string, void> {
  const spelled = absolutePathPattern(roots);
  const check = (part: unknown) => {
    if (spelled.test(JSON.stringify(part))) throw new Error('safe scan payload contained an absolute source path');
  };
  const rest = { ...payload, componentFacts: [] };
  check(withoutWebAddresses(rest));
  const [before, after] = JSON.stringify(rest).split('"componentFacts":[]');
  yield `${before}"componentFacts":[`;
  for (const [index, component] of payload.componentFacts.entries()) {
    check(component);
    yield (index > 0 ? ',' : '') + JSON.stringify(withNamesOnly(component));
  }
  yield `]${after}`;
}

/** A root counts only as a path of its own: a folder at `/app` must be able to hold `web/app/page.tsx`. */
function absolutePathPattern(roots: readonly string[]): RegExp {
  const spellings = roots.flatMap((root) => [root, root.replaceAll('\\', '/'), JSON.stringify(root).slice(1, -1)]);
  const anyRoot = [...new Set(spellings)].map((spelling) => RegExp.escape(spelling)).join('|');
  // The compiler writes paths in lower case where the file system makes no difference.
  const flags = process.platform === 'linux' ? '' : 'i';
  return new RegExp(`(?<=["'\\s=:,;!?|(]|//)(?:${anyRoot})(?![\\w.-])`, flags);
}

/** A page named "/app/settings" is no path on this computer, even when the folder lies at `/app`. */
function withoutWebAddresses(payload: ScanPayload): ScanPayload {
  const functions = payload.manifest.functions.map((entry) =>
    entry.kind === 'page' || entry.kind === 'api_route' ? { ...entry, name: '', route_path: null } : entry,
  );
  return { ...payload, manifest: { ...payload.manifest, functions } };
}
