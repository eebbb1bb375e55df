import { linesOf } from '../../host-files/markdown-text.ts';

/** Whether Codex's config.toml turns memories on; null when it is silent. Lines that are no TOML don't matter. */
export function codexMemoriesSwitch(config: string): boolean | null {
  let table = '';
  const switches = new Map<string, boolean>();
  for (const written of linesOf(config)) {
    const line = written.replace(/\s#.*/, '').trim();
    table = /^\[(.+)\]$/.exec(line)?.[1]?.trim() ?? table;
    const [, key, value] = /^([\w."-]+)\s*=\s*(true|false)$/.exec(line) ?? [];
    if (key) switches.set((table ? `${table}.${key}` : key).replaceAll('"', ''), value === 'true');
  }
  // Codex's own menu writes both, and goes by the former name wherever that stands.
  return switches.get('features.memory_tool') ?? switches.get('features.memories') ?? null;
}
