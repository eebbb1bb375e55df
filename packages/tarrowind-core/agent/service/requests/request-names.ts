/*
 * Holds names alone and imports nothing but a type, so reading it loads none of the code that
 * answers. The first list is keyed by the panels' member names, with the channel and the values
 * that a request passes; `table.ts` must declare an exchange for each key, or it does not compile.
 * The second is what the service itself answers. The two are not one to one: `setupKey` travels as
 * `key-prompt` and ends in `agent.key.set`, and the `agent.image` requests have no panel member.
 */
import type { Passing } from '@tarrowind/shared/agent/exchange.ts';

/** Every request of the agent panels. */
export const agentRequests = {
  available: { values: [] },
  readiness: { values: ['cwd'] },
  projectCatalog: { channel: 'project-catalog', values: [] },
  workspaces: { values: [] },
  selectedWorkspace: { channel: 'workspace.get', values: [] },
  selectWorkspace: { channel: 'workspace.set', values: ['cwd'] },

  localFeatures: { channel: 'local.features', values: ['cwd'] },
  localAgents: { channel: 'local.list', values: ['cwd'] },
  saveLocalAgent: { channel: 'local.save' },
  localModels: { channel: 'local.models', values: ['cwd', 'provider'] },
  localRuntimes: { channel: 'local.runtimes', values: ['cwd', 'recheck?'] },
  signInLocalRuntime: { channel: 'local.sign-in' },

  getLocalView: { channel: 'local.view.get' },
  saveLocalView: { channel: 'local.view.set' },
  localHistory: { channel: 'local.history' },
  startLocalAgent: { channel: 'local.start' },
  resumeLocalAgent: { channel: 'local.resume' },
  activeTasks: { channel: 'local.active', values: [] },
  status: { values: ['runId', 'cwd'] },
  answerApproval: { channel: 'approval.answer' },
  cancel: { values: ['runId'] },
  revealSavedFile: { channel: 'saved-file.reveal' },
  checkSavedFiles: { channel: 'saved-files.check' },

  preferences: { channel: 'preferences.get', values: ['cwd'] },
  savePreference: { channel: 'preferences.set' },
  endpoints: { values: ['cwd'] },
  sync: { channel: 'endpoints.sync', values: ['cwd'] },
  discover: { channel: 'endpoints.discover', values: ['cwd'] },
  publish: { channel: 'endpoint.publish' },
  approve: { channel: 'endpoint.approve' },
  probe: { channel: 'endpoint.probe' },
  keyStatus: { channel: 'key-status' },
  setupKey: { channel: 'key-prompt' },
} as const satisfies Record<string, Passing>;

/**
 * Every request of the service. They are known before its code is loaded, since the control socket opens first. It offers
 * them all, so any program of the user can send them.
 */
export const agentMethods = [
  'agent.image.prepare',
  'agent.image.generate',
  'agent.image.status',
  'agent.image.save',
  'agent.local.features',
  'agent.local.models',
  'agent.local.runtimes',
  'agent.local.list',
  'agent.local.history',
  'agent.local.view.get',
  'agent.local.view.set',
  'agent.local.save',
  'agent.local.start',
  'agent.local.resume',
  'agent.preferences.get',
  'agent.preferences.set',
  'agent.start',
  'agent.approval.answer',
  'agent.status',
  'agent.resume',
  'agent.cancel',
  'agent.endpoints',
  'agent.credits.consent',
  'agent.endpoints.sync',
  'agent.endpoint.publish',
  'agent.endpoints.discover',
  'agent.endpoint.approve',
  'agent.endpoint.probe',
  'agent.key.set',
  'agent.key.status',
] as const;
/**
 * Follows the list above, so a new entry there widens the type by itself. Without `as const` on
 * the list this would be any string.
 */
export type AgentMethod = (typeof agentMethods)[number];
