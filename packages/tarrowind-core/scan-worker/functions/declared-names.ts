import { extensionOf } from '../folders/folder-tree.ts';

const MAX_NAMES = 10;

/** No pattern may look far past a line that does not fit: generated files have a million of them. */
const SCRIPT_RULES = [
  /^export\s+(?:async\s+)?function\s+(\w+)/gm,
  /^export\s+const\s+(\w+)\s*=\s*(?:async\s+)?(?:\([^)]{0,4000}\)\s*=>|function\b)/gm,
  /^export\s+class\s+(\w+)/gm,
];
const RULES: Record<string, RegExp[]> = {
  '.py': [/^def\s+(\w+)/gm, /^class\s+(\w+)/gm],
  '.rs': [/^[ \t]*pub\s+(?:async\s+)?fn\s+(\w+)/gm, /^[ \t]*pub\s+(?:struct|enum|trait)\s+(\w+)/gm],
  '.go': [/^[ \t]*func\s+(\w+)/gm, /^[ \t]*type\s+(\w+)\s+(?:struct|interface)\b/gm],
};

/** The first functions and types that a file shows to others, told by their lines alone. */
export function extractDeclaredNames(text: string, path: string): string[] {
  const names = new Set<string>();
  for (const rule of RULES[extensionOf(path)] ?? SCRIPT_RULES) {
    for (const [, name = ''] of text.matchAll(rule)) {
      if (names.add(name).size === MAX_NAMES) return [...names];
    }
  }
  return [...names];
}
