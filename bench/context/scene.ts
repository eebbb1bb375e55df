/** A signed-in user's home with linked folders, a running engine, and the ways to ask for a turn's context. */
import { fork } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { userConfigPath } from '@tarrowind/shared/files/user-config.ts';
import { serviceFetch } from '@tarrowind/shared/network/service-fetch.ts';
import type { Turn } from '@tarrowind/stand-ins/agents/deliver-context.ts';
import type { SignedIn, StandInControl } from '@tarrowind/stand-ins/service/testing/stand-in-control.ts';
import type { Probe } from './probed-engine.ts';

/**
 * Owns the engine's child process from construction until `close`. Build it through `open`, which
 * prepares the home before the engine starts in it.
 */
export class Scene {
  readonly standIn: StandInControl;
  readonly #signedIn: SignedIn;
  readonly #roots: string[];
  /**
   * Field initialisers run when the constructor is called, so the child starts then and inherits
   * the `HOME` that `open` has set. The empty `execArgv` keeps this process's Node flags from it.
   */
  readonly #engine = fork(join(import.meta.dirname, 'probed-engine.ts'), { execArgv: [] });

  /** Moves this process into the home. */
  static async open(standIn: StandInControl, home: string, workspaces: number): Promise<Scene> {
    // Has to come first: the config paths used below and the child's environment both follow from
    // it.
    process.env.HOME = home;
    const signedIn = await standIn.signIn();
    const roots = Array.from({ length: workspaces }, (_, index) => join(home, 'work', `shop-${index}`));
    // The folders and the registry are written before the engine exists, so it finds them at its
    // start.
    linkAndRegister(standIn, roots);
    const scene = new Scene(standIn, signedIn, roots);
    // The child's first message is its "ready". Taking it here keeps it from being mistaken for
    // the answer to `settle`, which then waits out the start's own work.
    await scene.#answer();
    await scene.probe('settle');
    return scene;
  }

  private constructor(standIn: StandInControl, signedIn: SignedIn, roots: string[]) {
    this.standIn = standIn;
    this.#signedIn = signedIn;
    this.#roots = roots;
  }

  /**
   * Messages carry no id, so an answer is matched to its question only by order. Await one probe
   * before sending the next.
   */
  async probe(probe: Probe): Promise<number> {
    this.#engine.send(probe);
    return (await this.#answer()).answer;
  }

  /** A cold turn comes from a folder that the app remembers nothing of, as after a pause of some minutes. */
  newTurn({ cold = false, host = 'claude-code' } = {}): Turn {
    // All turns come from the first root. Warm ones share `src/cart`, while each cold one gets a
    // folder with a random name that no earlier turn can have used.
    const cwd = join(this.#roots[0]!, 'src', cold ? randomUUID() : 'cart');
    mkdirSync(cwd, { recursive: true });
    return { host, session_id: 'bench', turn_id: randomUUID(), task: 'Why do payment webhooks arrive twice?', cwd };
  }

  /** The same question without the app: the stream's bytes, with nothing done to them. */
  async askServiceAlone({ task, turn_id }: Turn): Promise<Buffer> {
    // Of the turn only the task and its id are sent. The project is the demo's first, the same one
    // that `linkAndRegister` binds the folders to.
    const { config, token } = this.#signedIn;
    const project_id = this.standIn.demo.projects[0].id;
    const reply = await serviceFetch(`${config.api_url}/resolve/v2`, {
      method: 'POST',
      headers: {
        authorization: `Bearer ${token.access_token}`,
        'content-type': 'application/json',
        'vextal-account-id': config.account_id,
      },
      body: JSON.stringify({ resolve_id: randomUUID(), turn_id, task, project_id, max_tokens: 2200 }),
    });
    if (!reply.ok) throw new Error(`The service answered ${reply.status}: ${await reply.text()}`);
    // Reads to the end, so a caller's timing covers the whole stream and not just the headers.
    return Buffer.concat(await Array.fromAsync(reply.body!));
  }

  /** Copies a run that is on disk already. */
  addStoredRuns(count: number): void {
    const folder = userConfigPath('resolve-runs');
    // At least one run must have been stored before, or there is nothing to copy.
    const name = readdirSync(folder).find((file) => file.endsWith('.json'))!;
    const text = readFileSync(join(folder, name), 'utf8');
    for (let copy = 0; copy < count; copy++) {
      const id = randomUUID();
      // The id is replaced inside the text as well as in the file name, so each copy agrees with
      // itself and differs from the others.
      writeFileSync(join(folder, `${id}.json`), text.replaceAll(name.replace('.json', ''), id));
    }
  }

  /**
   * Waits for the exit, so that the engine no longer uses the home when the caller goes on.
   */
  async close(): Promise<void> {
    this.#engine.kill();
    await once(this.#engine, 'exit');
  }

  /**
   * Rejects after 60 seconds without a message, so an engine that hangs ends the benchmark instead
   * of blocking it.
   */
  async #answer(): Promise<{ answer: number }> {
    const [message] = await once(this.#engine, 'message', { signal: AbortSignal.timeout(60_000) });
    return message;
  }
}

/**
 * Writes for each root a binding file, a bare `.git/config` with the project's remote, and a
 * registry entry under its path. The ids in the binding and the entry come from one object, so
 * they agree.
 */
function linkAndRegister({ demo }: StandInControl, roots: string[]): void {
  const [project] = demo.projects;
  const binding = { account_id: demo.accountId, project_id: project.id };
  const now = new Date().toISOString();
  const resolved = { ...binding, project_name: project.name, reason: 'config', hazard: 'none' };
  const seen = { host: 'claude-code', explicitly_bound: true, last_seen_at: now, last_resolved_at: now };
  for (const root of roots) {
    for (const folder of ['.vextal', '.git']) mkdirSync(join(root, folder), { recursive: true });
    writeFileSync(join(root, '.vextal', 'config.json'), JSON.stringify(binding));
    writeFileSync(join(root, '.git', 'config'), `[remote "origin"]\n\turl = https://${project.remote}.git\n`);
  }
  const workspaces = Object.fromEntries(
    roots.map((root) => [root, { root, binding_root: root, ...resolved, ...seen }]),
  );
  writeFileSync(userConfigPath('workspaces.json'), JSON.stringify({ version: 1, workspaces }));
}
