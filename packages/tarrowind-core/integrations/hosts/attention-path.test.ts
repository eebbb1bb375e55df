/*
 * Tests which path, and which sentence if any, a failed inspection or a refused plan puts before
 * the user. The failures carry their path themselves, in a cause or in one of several collected
 * errors, and `attentionFor` and `attentionForPlan` have to dig it out.
 */
import type { IntegrationPlan } from '@tarrowind/shared/app-records/integrations.ts';
import { appFailures, UNEXPLAINED } from '@tarrowind/shared/failures/app.ts';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import { agentFailures } from '@tarrowind/shared/failures/plugins.ts';
import { expect, test } from 'vitest';
import { because } from '../failures.ts';
import { namePath, PathFailure } from '../files/path-failure.ts';
import { attentionFor, attentionForPlan } from './attention-path.ts';

/**
 * Spaces, an apostrophe and parentheses would cut a path short if it were picked out of a message.
 */
const HOME = "/home/Robin O'Hara (work)";
const RULES = `${HOME}/.cursor/my rules.mdc`;
const unsafe = new PathFailure('Cursor legacy file is unsafe', RULES);
const { blocked } = agentFailures.cursor;

test.each([
  ['is about a file', because('Cannot prepare', unsafe), RULES],
  ['comes from the disk', Object.assign(new Error('EACCES'), { code: 'EACCES', path: RULES }), RULES],
  ['sums up several', new AggregateError([new Error('first'), unsafe], 'Two failed'), RULES],
  ['is about a file elsewhere', new PathFailure('Unsafe', '/elsewhere/.cursor/x'), `${HOME}/the/folder`],
  ['comes from a program', Object.assign(new Error('spawn cursor ENOENT'), { path: 'cursor' }), `${HOME}/the/folder`],
])('a failure that %s leads to what has to be looked at', async (_, failure, attentionPath) => {
  // A path outside the home, or a bare program name such as `cursor`, gives way to the folder that
  // was being read.
  expect(await attentionFor('cursor', failure, HOME, 'the/folder')).toEqual({ attentionPath });
});

test('a refusal keeps the path that it is about, and gets one if it has none', () => {
  expect(() => namePath('/other')(unsafe)).toThrow(unsafe);
  expect(() => namePath('/other')(new Error('It changed'))).toThrow('It changed: /other');
});

test.each([
  ['for a reason that nobody has worded', UNEXPLAINED, unsafe, { attentionPath: RULES, sentence: blocked }],
  ['by a full disk', appFailures.diskFull, unsafe, {}],
  ['for a folder of our own', UNEXPLAINED, new PathFailure('Damaged', `${HOME}/.config/vextal/runtimes`), {}],
  ['by a program that names its own files', UNEXPLAINED, new Failure(UNEXPLAINED, `at ${HOME}/.nvm/cli.js:1`), {}],
])('a plan that is refused %s', async (_, sentence, refusal, attention) => {
  // `attentionForPlan` takes nothing but these two fields from the plan, so the cast leaves out
  // the rest.
  const plan = { hostId: 'cursor', sentence } as IntegrationPlan;
  expect(await attentionForPlan(plan, refusal, HOME)).toEqual(attention);
});
