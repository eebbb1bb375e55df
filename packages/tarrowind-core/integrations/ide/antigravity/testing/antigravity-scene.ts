import { homedir } from 'node:os';
import { join } from 'node:path';
import type { IntegrationAction } from '@tarrowind/shared/app-records/integrations.ts';
import { AgentHome } from '@tarrowind/stand-ins/agents/agent-home.ts';
import {
  smallAntigravityPlugin,
  writeCleanAntigravity,
  writeInstalledAntigravityPlugin,
  writeLegacyAntigravity,
} from '@tarrowind/stand-ins/agents/homes/antigravity-plugins.ts';
import type { AgySettings } from '@tarrowind/stand-ins/agents/plugins/agy-plugins.ts';
import { layOutRelease } from '../../../testing/crash-proof.ts';
import { pictureOfHome } from '../../../testing/home-picture.ts';
import { type QuickScene, quickManager } from '../../../testing/quick-manager.ts';
import { inspect, preview } from '../../../testing/test-manager.ts';
import { killedBefore, meddling } from '../../testing/mishaps.ts';
import type { InstallMode } from '../plugin-roots.ts';

export const RELEASE = { version: '1.0.0', files: smallAntigravityPlugin('1.0.0') };

export interface Recipe {
  /** The root that has 0.9.0. */
  installed?: InstallMode;
  legacy?: boolean;
  /** Without it there is only the application. */
  program?: 'agy';
  /** `agy` is one from before 1.0.2, which has a root of its own. */
  isOlder?: boolean;
}

export function layOutHome(home: string, { installed, legacy, isOlder }: Recipe): void {
  writeCleanAntigravity(home);
  if (isOlder) new AgentHome(join(home, '.gemini/antigravity-cli')).change<AgySettings>({ isOlder });
  if (installed) writeInstalledAntigravityPlugin(home, installed);
  if (legacy) writeLegacyAntigravity(home);
}

/** The test's home by a recipe, and a manager for which 1.0.0 is published. */
export function antigravityScene(recipe: Recipe = {}) {
  const home = homedir();
  layOutHome(home, recipe);
  const scene: QuickScene = { hostId: 'antigravity', program: recipe.program, release: layOutRelease(RELEASE) };
  const manager = quickManager(scene);
  async function plan(action: IntegrationAction) {
    await manager.inspectAll();
    return preview(manager, action, 'antigravity');
  }
  const carryOut = async (action: IntegrationAction) => manager.applyPlan(await plan(action));
  return {
    home,
    manager,
    plan,
    at: (...way: string[]) => join(home, ...way),
    picture: () => pictureOfHome(home),
    /** As after a new start. */
    inspect: () => inspect(quickManager(scene), 'antigravity'),
    carryOut,
    /** Applies a plan as far as the first effect that matches, and no further. */
    dieBefore: (pattern: RegExp, action: IntegrationAction) => killedBefore(pattern, () => carryOut(action)),
    /** Lets somebody else act, or the disk fail, just before the first effect that matches. */
    disturb: (action: IntegrationAction, pattern: RegExp, mishap: () => void) =>
      meddling(pattern, mishap, () => carryOut(action)),
  };
}
