/**
 * What the agents last answered. The app follows them all day, and to start their programs each time would be felt
 * beside the user's work, while for days nothing changes that an answer depends on.
 */
import { join } from 'node:path';
import { ageOf } from '@tarrowind/shared/age.ts';
import { fileStamp } from '../files/file-stamp.ts';
import { type CommandResult, succeeded } from '../runtime/command-runner.ts';

/** By then we also notice what no file tells, such as a version manager that runs another program under the same name. */
const LIFE_MS = 60 * 60_000;

/** Where the agents that list their plugins keep what they say of ours, in their own folder. */
const REGISTRIES = {
  'claude-code': {
    folder: '.claude',
    variable: 'CLAUDE_CONFIG_DIR',
    entries: [
      'settings.json',
      'settings.local.json',
      'plugins/installed_plugins.json',
      'plugins/known_marketplaces.json',
      'plugins/cache/vextal-ai/vextal',
    ],
  },
  codex: { folder: '.codex', variable: 'CODEX_HOME', entries: ['config.toml', 'plugins/cache/vextal/vextal'] },
  antigravity: { folder: '.gemini', variable: undefined, entries: ['antigravity-cli/plugins', 'config/plugins'] },
};

export type ListingHostId = keyof typeof REGISTRIES;

export function pluginRegistryOf(
  hostId: ListingHostId,
  { home, env }: { home: string; env: NodeJS.ProcessEnv },
): string[] {
  const { folder, variable, entries } = REGISTRIES[hostId];
  const root = (variable && env[variable]) || join(home, folder);
  return entries.map((entry) => join(root, entry));
}

export class KnownAnswers {
  readonly #answers = new Map<string, { stamp: string; at: number; result: CommandResult }>();
  #willDo = false;

  /** Until `work` ends, an answer that must still hold will do in place of a new one. */
  async willDoFor<T>(work: () => Promise<T>): Promise<T> {
    this.#willDo = true;
    try {
      return await work();
    } finally {
      this.#willDo = false;
    }
  }

  /** `restsOn` are the files and folders that the answer depends on. A failure is never kept. */
  async get(
    question: readonly string[],
    restsOn: readonly string[],
    ask: () => Promise<CommandResult>,
  ): Promise<CommandResult> {
    const key = question.join('\0');
    // Taken before the question, so that a change while the agent answers is not missed.
    const stamp = (await Promise.all(restsOn.map(fileStamp))).join(';');
    const known = this.#answers.get(key);
    if (this.#willDo && known?.stamp === stamp && ageOf(known.at) < LIFE_MS) return known.result;
    const result = await ask();
    if (succeeded(result)) this.#answers.set(key, { stamp, at: Date.now(), result });
    else this.#answers.delete(key);
    return result;
  }
}
