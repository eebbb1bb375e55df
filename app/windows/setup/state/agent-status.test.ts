/*
 * Checks, row by row, the label of an agent together with whether it holds setup up, since the two
 * can differ: an unreadable agent that was put off still reads "Needs a recheck" but blocks
 * nothing. Several rows combine facts that compete, to pin down which one wins.
 */
import { expect, test } from 'vitest';
import { DETECTED, evidenceOf, INSTALLED, inspections } from '../testing/fake-shell.ts';
import { type Agent, isUnresolved, statusLabel } from './agent-status.ts';

/**
 * An installed agent whose runtime evidence is in the given state.
 */
const running = (state: Parameters<typeof evidenceOf>[1]) => ({
  ...INSTALLED,
  runtime: evidenceOf('codex', state).runtime,
});

test.each<[Partial<Agent>, string, boolean]>([
  [{ applicationPath: '/Apps/Codex', inspectionError: 'x' }, 'Desktop app found · command-line setup needed', false],
  [{ ...DETECTED, applicationPath: '/Apps/Codex' }, 'Ready to connect', true],
  [{ ...running('active'), inspectionError: 'x' }, 'Needs a recheck', true],
  [{ ...DETECTED, vextalInstalled: null }, 'Needs a recheck', true],
  [{ ...DETECTED, vextalInstalled: null, deferred: true }, 'Needs a recheck', false],
  [{ ...running('active'), vextalEnabled: false, deferred: true }, 'Active', false],
  [running('connected'), 'Connected · waiting for a task', false],
  [running('hooks_only'), 'Waiting for the next task', false],
  [{ ...running('older'), vextalEnabled: false }, 'Installed · enable in your agent', false],
  [{ ...INSTALLED, vextalEnabled: null }, 'Installed · start a task to connect', false],
  [{ ...DETECTED, deferred: true }, 'Set up later', false],
  [{}, 'App not found', false],
])('%j reads “%s” and holds setup up: %s', (facts, label, unresolved) => {
  // The facts are spread last, so a row names only what differs from an agent that is neither
  // found nor deferred.
  const agent = { ...inspections({})[0]!, deferred: false, ...facts };
  expect([statusLabel(agent), isUnresolved(agent)]).toEqual([label, unresolved]);
});
