/*
 * Checks the composer's rule and its context line as plain functions, without opening a page. The
 * rule's cases each lay a few facts over a baseline that allows a start, so the outcome can be
 * traced to those facts. The context line is built from one set of facts three times, with only
 * the task changed. The last cases name a model by whatever connection its endpoint id is found
 * under.
 */
import type { ListedAgent } from '@tarrowind/shared/agent/views/agents.ts';
import { expect, test } from 'vitest';
import { credits, localServer, provider } from '../../testing/records.ts';
import { builder, idOf, reader, statusOf } from '../testing/records.ts';
import { modelLabel } from '../workspace/runtime-labels.ts';
import { type ContextFacts, contextLabel } from './captured-context.ts';
import { type ComposerFacts, composerRule } from './why-not.ts';

/**
 * Nothing here hinders a start, which the first case proves with no changes. A new fact needs a
 * harmless value here, or it would tip the other cases.
 */
const free: ComposerFacts = {
  notReady: null,
  agent: reader,
  model: 'usable',
  hydrating: false,
  submitting: false,
  liveHere: 0,
  capacity: { active: 0, limit: 2 },
  selected: undefined,
  continueFromRunId: null,
};
/**
 * Its id is the 'a' that the continuing cases ask for; the case with 'b' fails to match it and may
 * type but not start.
 */
const ended = { id: 'a', state: 'completed', startRefused: false, canContinue: true } as const;
const working: ListedAgent = { ...reader, activeTasks: [{ runId: idOf(9), state: 'running' }] };

// 'start' stands for typing and starting, 'type' for typing alone. Cases with two hindrances fix
// their order: a working agent on a full computer (2 of 2) is told of its own limit, because that
// is checked first. With maxConcurrentRuns 2, one listed task and one held here count as max(1, 1)
// = 1, not 2, so a start is allowed.
test.each<[Partial<ComposerFacts>, string, 'start' | 'type' | 'nothing']>([
  [{}, 'Starts a new task', 'start'],
  [{ notReady: 'Sign in.', agent: undefined }, 'Sign in.', 'nothing'],
  [{ agent: undefined }, 'Choose an agent', 'nothing'],
  [{ agent: { ...working, paused: true } }, 'Paused for new tasks', 'nothing'],
  [{ agent: { ...builder, availability: 'needs_setup' } }, 'Set up this coding agent CLI', 'nothing'],
  [{ agent: { ...builder, availability: 'needs_setup', readinessMessage: 'Not found.' } }, 'Not found.', 'nothing'],
  [{ agent: { ...reader, availability: 'needs_setup' } }, 'Starts a new task', 'start'],
  [{ agent: builder, model: 'none-saved' }, 'Starts a new task', 'start'],
  [{ agent: builder, model: 'none-chosen' }, 'Starts a new task', 'start'],
  [{ model: 'none-saved' }, 'Choose a model to start.', 'nothing'],
  [{ model: 'none-chosen' }, 'Choose a model for this task.', 'type'],
  [{ model: 'without-tools' }, 'This model does not support tool calls', 'type'],
  [{ submitting: true, liveHere: 1 }, 'Starting your task…', 'type'],
  [{ selected: { ...ended, state: 'uncertain' } }, 'Start unconfirmed.', 'type'],
  [{ selected: { ...ended, state: 'uncertain', startRefused: true } }, 'Not started:', 'type'],
  [{ agent: working, capacity: { active: 2, limit: 2 } }, 'This agent is working.', 'type'],
  [{ liveHere: 1 }, 'This agent is working.', 'type'],
  [{ agent: { ...working, maxConcurrentRuns: 2 }, liveHere: 1 }, 'Starts a new task', 'start'],
  [{ capacity: { active: 0, limit: 0 } }, 'This computer is at its task limit.', 'type'],
  [{ hydrating: true }, 'Starts a new task', 'nothing'],
  [{ continueFromRunId: 'a', selected: ended }, 'Continues the selected completed conversation.', 'start'],
  [
    { continueFromRunId: 'a', selected: { ...ended, state: 'aborted' } },
    'Continues the selected conversation.',
    'start',
  ],
  [{ continueFromRunId: 'a', selected: { ...ended, state: 'limited' } }, 'Continues the partial answer', 'start'],
  [{ continueFromRunId: 'b', selected: ended }, 'Continues the selected', 'type'],
  [{ continueFromRunId: 'a', selected: { ...ended, canContinue: false } }, 'Continues the selected', 'type'],
])('the composer’s rule, case %#', (facts, begins, allowed) => {
  const { status, canType, canStart } = composerRule({ ...free, ...facts });
  // Only the beginning is compared, so the rest of a status may be reworded without touching the
  // table.
  expect(status.slice(0, begins.length)).toBe(begins);
  expect({ canType, canStart }).toEqual({ canType: allowed !== 'nothing', canStart: allowed === 'start' });
});

test('the context line tells of the folder for a new task, and of the record for a started one', () => {
  const facts: ContextFacts = {
    device: 'This Mac',
    root: '/work/shop',
    folder: {
      ...{ currentAccountName: 'Robin', projectAccountName: 'Harbor', projectName: 'Shop' },
      ...{ capturePolicy: 'read_only', captureAccountNames: ['Robin', 'Harbor'] },
    },
    connections: [provider],
    agentName: 'Reader',
    runtime: { model: reader.defaultModel },
    task: null,
  };
  const tail = 'Read-only mode: Robin, Harbor';
  const model = 'Reader · Direct API · Team API · large';
  expect(contextLabel(facts)).toBe(`This Mac · Harbor · Shop · Default login: Robin · ${model} · ${tail}`);
  // A selected task whose record is unread takes nothing from the folder but the capture mode:
  // account and project name drop out, the root stands in, and the other login goes unmentioned.
  expect(contextLabel({ ...facts, task: { record: undefined } })).toBe(`This Mac · /work/shop · ${model} · ${tail}`);
  const task = { record: statusOf(idOf(9)).localTask };
  expect(contextLabel({ ...facts, task })).toBe(`Desk · Storefront · Builder · Codex CLI · ${tail}`);
});

// The ids decide the wording: 404 is in neither connection given, so the label falls back to
// 'Saved connection'. The credits label leaves out the effort although 'high' is passed for it
// too.
test.each([
  [localServer.id, 'Local model · Desk server · m · requested effort: high'],
  [credits.id, 'Vextal credits · m'],
  [idOf(404), 'Model · Saved connection · m · requested effort: high'],
])('a model is named by its connection: %s', (endpointId, label) => {
  expect(modelLabel({ endpointId, model: 'm', reasoningEffort: 'high' }, [localServer, credits])).toBe(label);
});
