/** What both searches of SQL share. They go by patterns: the texts are of any dialect, and often only fragments. */

const ALIASES = new Set(['target', 'source', 'src', 'dst', 'x', 'y', 't']);

/** A pattern for keywords around a name, which stands in it as NAME and is its only group. A blank is any white space. */
export function sqlPattern(words: string): RegExp {
  return new RegExp(`\\b${words.replaceAll(' ', '\\s+').replace('NAME', '([\\w.#[\\]"`]+)')}`, 'gi');
}

/** The object's own name, or nothing for a temporary table and for what looks like an alias. */
export function normalizeSqlName(matched: string): string | undefined {
  const qualified = matched.replace(/[[\]"`]/g, '');
  const name = qualified.slice(qualified.lastIndexOf('.') + 1);
  if (qualified.startsWith('#') || !/^[A-Za-z_]\w*$/.test(name)) return undefined;
  // A quoted name with a blank or a hyphen in it was cut there.
  if (/["`[]\w+$/.test(matched)) return undefined;
  const isAlias = (name.length <= 2 && !/[A-Z]/.test(name)) || ALIASES.has(name.toLowerCase());
  return isAlias ? undefined : name;
}

export function withoutComments(sql: string): string {
  const text = sql.replace(/--[^\n]*/g, ' ');
  // Not by a pattern, which would search to the end again for each of many unclosed comments.
  const kept: string[] = [];
  for (let from = 0; ; ) {
    const start = text.indexOf('/*', from);
    const end = start < 0 ? -1 : text.indexOf('*/', start + 2);
    if (end < 0) return [...kept, text.slice(from)].join(' ');
    kept.push(text.slice(from, start));
    from = end + 2;
  }
}
