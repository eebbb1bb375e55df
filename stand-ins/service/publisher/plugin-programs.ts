import { join } from 'node:path';

/** The programs of `stand-ins/plugin`, each as one module that needs nothing but Node. */
export interface PluginPrograms {
  promptHook: string;
  activityHook: string;
  toolServer: string;
  commandLine: string;
}

const SOURCES = join(import.meta.dirname, '..', '..', 'plugin');
const bundled = new Map<string, Promise<string>>();

/** The same bytes every time, so that a release keeps its digest from one start of the stand-in to the next. */
export async function pluginPrograms(host: string, version: string): Promise<PluginPrograms> {
  const program = async (file: string) => {
    const code = bundled.get(file) ?? bundle(file);
    bundled.set(file, code);
    return (await code).replaceAll('@host@', host).replaceAll('@version@', version);
  };
  return {
    promptHook: await program('prompt-hook.ts'),
    activityHook: await program('activity-hook.ts'),
    toolServer: await program('tool-server.ts'),
    commandLine: await program('command-line.ts'),
  };
}

async function bundle(file: string): Promise<string> {
  const { build } = await import('rolldown');
  const { output } = await build({ input: `./${file}`, cwd: SOURCES, platform: 'node', write: false });
  return output[0].code;
}
