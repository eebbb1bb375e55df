/** Specifiers, tables and topics are copied from the code's own strings. They may leave only where they are mere names. */
import type { CodeFacts, ComponentFacts } from './records.ts';

const TABLE = /^[\p{L}\p{N}_][\p{L}\p{N}_$. -]{0,127}$/u;
/** A topic may have parts, or name a setting as "%Bus:Queue%" does. */
const TOPIC = /^(?![a-z]:|.*\/\/)[\p{L}\p{N}_%][\p{L}\p{N}_%$.:/-]{0,259}$/iu;
const PLACE_OR_CONTENT = /^(?:[\\/]|[a-z]:[\\/]|file:|data:)/i;
/** What a comment or a syntax error brings into an import. */
const LOOSE_TEXT = /["\n]|\/\*/;

export function withNamesOnly(component: ComponentFacts): ComponentFacts {
  if (!component.facts) return component;
  const { calls, imports, tableRefs, busRefs } = component.facts;
  const facts: CodeFacts = {
    calls,
    imports: imports.flatMap((entry) => {
      const specifier = moduleName(entry.specifier);
      return specifier ? { ...entry, specifier } : [];
    }),
    tableRefs: tableRefs.filter(({ table }) => TABLE.test(table)),
    busRefs: busRefs.filter(({ topic }) => TOPIC.test(topic)),
  };
  return { ...component, facts };
}

function moduleName(specifier: string): string | undefined {
  if (PLACE_OR_CONTENT.test(specifier) || LOOSE_TEXT.test(specifier)) return undefined;
  if (!specifier.includes('://')) return specifier;
  // Without a password or a token in its query.
  const url = URL.parse(specifier);
  return url?.host ? `${url.protocol}//${url.host}${url.pathname}` : undefined;
}
