/** What the app adds to the agents' own commands when it inspects and installs, and what a prompt feels of an install. */
import { homedir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { IntegrationManager } from '@tarrowind/core/integrations/integration-manager.ts';
import { catalogAddresses, managedCatalogBase } from '@tarrowind/core/integrations/releases/catalog-download.ts';
import type { MarketplaceHostId } from '@tarrowind/core/integrations/releases/release-folders.ts';
import { confinedRunner } from '@tarrowind/core/integrations/testing/test-manager.ts';
import { serviceFetch } from '@tarrowind/shared/network/service-fetch.ts';
import { deliverContext } from '@tarrowind/stand-ins/agents/deliver-context.ts';
import { withStandInAgents } from '@tarrowind/stand-ins/agents/search-path.ts';
import type { StandInControl } from '@tarrowind/stand-ins/service/testing/stand-in-control.ts';
import { ManagedRuntimeInstaller } from '../../app/shell/runtime/installer.ts';
import { packRuntime } from '../../scripts/pack-runtime.ts';
import { Scene } from '../context/scene.ts';
import type { Figure } from '../figure.ts';
import { median, repeat, timed } from '../measuring/samples.ts';
import { statusTimesDuring } from '../measuring/status-latency.ts';
import { withStandIn } from '../with-stand-in.ts';

const ROUNDS = 5;
const IDLE_MS = 1000;
const PAUSE_MS = 10;

/** A manager that keeps count of how long each agent's own commands ran. */
class TimedManager {
  readonly manager: IntegrationManager;
  /**
   * Keyed by the first argument of the command. Commands with the same first argument add up,
   * while different ones count as running side by side.
   */
  readonly #commandMs = new Map<string | undefined, number>();

  constructor(runtime: ManagedRuntimeInstaller) {
    this.manager = new IntegrationManager({
      managedRuntime: () => runtime.ensure(),
      runner: async (executable, args, options) => {
        const began = performance.now();
        const result = await confinedRunner(executable, args, options);
        // A command that ended with an error code adds nothing, so the reference holds only the
        // time of commands that worked.
        if (!result.errorCode)
          this.#commandMs.set(args[0], (this.#commandMs.get(args[0]) ?? 0) + performance.now() - began);
        return result;
      },
    });
  }

  /** The agents are asked side by side, so their commands take what those of the slowest do. */
  async time(work: () => Promise<unknown>): Promise<{ ours: number; commands: number }> {
    // Emptied for each measurement, since the manager lives on through all rounds. At least one
    // command must succeed during the work, as Math.max of no values is -Infinity.
    this.#commandMs.clear();
    // The work is timed first, and that fills the map which the maximum then reads. Sums of 500 ms
    // and 400 ms under two first arguments give 500, not 900.
    return { ours: await timed(work), commands: Math.max(...this.#commandMs.values()) };
  }
}

export async function measure(): Promise<Figure[]> {
  const runtime = new ManagedRuntimeInstaller(await packRuntime());
  Object.assign(process.env, withStandInAgents(process.env));
  delete process.env.CODEX_HOME;
  delete process.env.CLAUDE_CONFIG_DIR;
  // Ensured once ahead of the rounds, so that the first timed command does not also pay for
  // setting up the runtime.
  await runtime.ensure();
  return withStandIn(async (standIn) => {
    const counted = new TimedManager(runtime);
    // The entries are awaited one after another, so no measurement disturbs the next, and the
    // inspection finds both plugins already installed.
    return [
      await install(counted, standIn, 'claude-code'),
      await install(counted, standIn, 'codex'),
      await inspection(counted),
      ...(await duringAnInstall(standIn)),
    ];
  });
}

async function inspection(counted: TimedManager): Promise<Figure> {
  const runs = await repeat(ROUNDS, () => counted.time(() => counted.manager.inspectAll()));
  return {
    name: 'inspection of all agents',
    unit: 'ms',
    value: median(runs.map(({ ours }) => ours)),
    reference: { name: "the agents' commands", value: median(runs.map(({ commands }) => commands)) },
    aim: { times: 1.3 },
  };
}

async function install(counted: TimedManager, standIn: StandInControl, host: MarketplaceHostId): Promise<Figure> {
  const { manager } = counted;
  // Counts on across the rounds, so each publishes a version higher than the last, from 1.1.0 to
  // 1.5.0, and there is something new to install each time.
  let minor = 0;
  const runs = await repeat(ROUNDS, async () => {
    await standIn.publishPlugin({ host, version: `1.${++minor}.0` });
    const { ours, commands } = await counted.time(async () => {
      // A failed install comes back as a value and does not throw. Without this check its short
      // time would pass for a fast install.
      const { error } = await manager.applyPlan(await manager.prepareInstallPlan(host));
      if (error) throw new Error(error);
    });
    // The reference is put together from two parts: 800 ms of commands and a separate download of
    // 200 ms give 1000 ms, against which the install may take 1500 ms. This download runs outside
    // the time of the install.
    return { ours, bare: commands + (await timed(() => download(host))) };
  });
  return {
    name: `preview and install of a new release: ${host}`,
    unit: 'ms',
    value: median(runs.map(({ ours }) => ours)),
    reference: { name: 'its commands and its download', value: median(runs.map(({ bare }) => bare)) },
    aim: { times: 1.5 },
  };
}

async function download(host: MarketplaceHostId): Promise<void> {
  const bytesOf = async (url: string) => Buffer.concat(await Array.fromAsync((await serviceFetch(url)).body!));
  // The catalog is fetched first because it holds the address of the host's file. Both bodies are
  // read to their end, so their whole transfer is timed.
  const { artifacts } = JSON.parse(String(await bytesOf(catalogAddresses(managedCatalogBase()).native)));
  await bytesOf(artifacts.find((artifact: { host: string }) => artifact.host === host).url);
}

async function duringAnInstall(standIn: StandInControl): Promise<Figure[]> {
  const scene = await Scene.open(standIn, join(homedir(), 'busy-home'), 1);
  const turnTimesDuring = async (work: () => Promise<unknown>) => {
    const times: number[] = [];
    let working = true;
    // The flag falls whether the work succeeds or fails, so the loop below ends either way. The
    // turn then in progress is still finished and counted.
    const done = work().finally(() => (working = false));
    while (working) {
      const began = performance.now();
      const problem = await deliverContext(scene.newTurn(), () => {});
      if (problem) throw new Error(problem);
      times.push(performance.now() - began);
      await sleep(PAUSE_MS);
    }
    // Waiting for the work itself passes on its failure, which the loop alone would not notice.
    return done.then(() => times);
  };
  const figure = async (name: string, timesDuring: typeof statusTimesDuring): Promise<Figure> => {
    // Idle and busy times are taken in alternation, and all samples of the three rounds are pooled
    // before the medians, so a round with more samples weighs more.
    const runs = await repeat(3, async () => ({
      idle: await timesDuring(() => sleep(IDLE_MS)),
      busy: await timesDuring(() => scene.probe('installPlugin')),
    }));
    return {
      name: `${name} during an install`,
      unit: 'ms',
      value: median(runs.flatMap(({ busy }) => busy)),
      reference: { name: 'idle', value: median(runs.flatMap(({ idle }) => idle)) },
      aim: { times: 2 },
    };
  };
  try {
    // One install goes ahead unmeasured, so that what only the first one costs stays out of the
    // busy times.
    await scene.probe('installPlugin');
    return [await figure('status.get', statusTimesDuring), await figure("a hook's turn", turnTimesDuring)];
  } finally {
    await scene.close();
  }
}
