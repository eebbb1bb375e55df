import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { NODE_VARIABLES } from '@tarrowind/shared/processes/own-variables.ts';
import { NODE_FLAGS } from '../../app/node-flags.ts';

/** Built from `app-main.ts`. Its argument is the person's own home, if the app gets another. */
export const TRIAL_PROGRAM = join(import.meta.dirname, '..', '..', 'build', 'trial', 'main.js');
/** The exit code by which the app asks to be started again. */
export const RESTART_CODE = 75;

/** The app as a child of this process, through all its restarts. It ends with the signals that this process gets. */
export class TrialApp {
  /** The exit code of its last run. */
  readonly exited: Promise<number>;
  #child: ChildProcess | undefined;
  #toldToEnd = false;

  constructor(env: NodeJS.ProcessEnv) {
    for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) {
      process.on(signal, () => {
        this.#toldToEnd = true;
        // On Windows the console tells the app itself, and to signal a process there is to end it at once.
        if (process.platform !== 'win32') this.#child?.kill(signal);
      });
    }
    this.exited = this.#run(env);
  }

  /** Undefined once it has ended for good. */
  get pid(): number | undefined {
    return this.#child?.pid;
  }

  async #run(env: NodeJS.ProcessEnv): Promise<number> {
    const args = [...NODE_FLAGS, TRIAL_PROGRAM];
    if (env.HOME !== undefined && env.HOME !== homedir()) args.push(homedir());
    for (;;) {
      this.#child = spawn(process.execPath, args, { env: { ...env, ...NODE_VARIABLES }, stdio: 'inherit' });
      const [code] = await once(this.#child, 'exit');
      this.#child = undefined;
      if (code !== RESTART_CODE) return code ?? 1;
      if (this.#toldToEnd) return 0;
      console.log('Tarrowind starts again.');
    }
  }
}
