import { linesOf } from '../../host-files/markdown-text.ts';

/** Whether Codex's config.toml turns memories on; null when it is silent. Lines that are no TOML don't matter. */
export function codexMemoriesSwitch(config: string): boolean | null {
  let table = '';
  let answer: boolean | null = null;
  for (const written of linesOf(config)) {
    const line = written.replace(/\s#.*/, '').trim();
    table = /^\[(.+)\]$/.exec(line)?.[1]?.trim() ?? table;
    const [, key, value] = /^([\w."-]+)\s*=\s*(true|false)$/.exec(line) ?? [];
    const name = key?.replaceAll('"', '');
    if ((table === 'features' && name === 'memories') || (table === '' && name === 'features.memories')) {
      answer = value === 'true';
    }
  }
  return answer;
}
