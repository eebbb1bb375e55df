/*
 * Collects the routes that the areas give for one shell and registers them in a single call,
 * together with the window gates made for that same shell.
 */
import { createGates } from '../gate/window-gate.ts';
import type { Shell } from '../shell.ts';
import { answerAccount } from './account.ts';
import { answerAgents } from './agents/agents.ts';
import { answerAgentPreview } from './agents/preview.ts';
import { answerAppUpdates } from './app-updates.ts';
import { answerCapture } from './capture.ts';
import { answerDevices } from './devices.ts';
import { answerIntegrations } from './integrations.ts';
import { answerLinks } from './links.ts';
import { answerMemorySync } from './memory/memory-sync.ts';
import { answerMemoryTakeover } from './memory/memory-takeover.ts';
import { answerPage } from './page.ts';
import { answerPluginAutoUpdates } from './plugin-auto-updates.ts';
import { answerLocalSources } from './projects/local-sources.ts';
import { answerPhoneAccess } from './projects/phone-access.ts';
import { answerProjects } from './projects/projects.ts';
import { answerRemoval } from './removal.ts';
import { answerSettings } from './settings.ts';
import { answerSetup } from './setup.ts';
import { answerSignIn } from './sign-in.ts';

/**
 * An area's requests get their handlers through its place in this list. The functions are called
 * with the same two arguments, and one that declares fewer parameters ignores the rest.
 */
const AREAS = [
  answerPage,
  answerSignIn,
  answerSetup,
  answerAccount,
  answerIntegrations,
  answerPluginAutoUpdates,
  answerAppUpdates,
  answerProjects,
  answerPhoneAccess,
  answerLocalSources,
  answerSettings,
  answerRemoval,
  answerMemoryTakeover,
  answerLinks,
  answerCapture,
  answerMemorySync,
  answerAgentPreview,
  answerAgents,
  answerDevices,
];

/** Gives every request of every window its handler, once. */
export function registerIpcHandlers(shell: Shell, endAfterRemoval: () => void): void {
  // Each area returns a list, which `flatMap` joins into one. `endAfterRemoval` is passed through
  // uncalled; the removal area calls it once its answer is on the way.
  const routes = AREAS.flatMap((answer) => answer(shell, endAfterRemoval));
  shell.requests.register(routes, createGates(shell));
}
