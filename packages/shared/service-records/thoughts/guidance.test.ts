/*
 * Checks the guidance view, the actions a user can take on it, and the plain revision request,
 * each from one acceptable record. The view cases step just past the limits of its lists. The
 * action cases show which members each action demands or refuses, above all the expected revision.
 */
import { describeRecord } from '../../contracts/testing/cases.ts';
import { GuidanceAction, GuidanceActionResult, GuidanceRevisionRequest, GuidanceView } from './guidance.ts';
import { id, time, times } from './testing/examples.ts';

/**
 * Four suggested answers are the most a card may hold. The ID of one space is accepted because
 * card IDs are measured without trimming.
 */
const card = {
  id: ' ',
  kind: 'question',
  question: 'Why?',
  suggested_answers: times(4, 'So'),
  research_gap: null,
  status: 'pending',
  answer: null,
  thought_revision: 1,
  created_at: time,
};
const session = {
  id,
  thought_id: id,
  context_root_id: id,
  stage: 'clarify',
  stage_states: { anything: 'skipped' },
  cards: times(50, card),
  dismissal_count: 0,
  offers_paused: false,
  revision: 1,
  updated_at: time,
};
const view = { version: 2, thought_id: id, context_root_id: id, thought_revision: 1, session, stale: false };
const request = { version: 2, context_root_id: id, idempotency_key: 'k', expected_revision: 1 };

// Index 50 would be the fifty-first card and index 4 the fifth answer. A stage state may have any
// name as its key, but "pending" is not among the states.
describeRecord('GuidanceView', GuidanceView, view, [
  [{ session: null }],
  [{ 'session.cards.50': card }, 'session.cards: *'],
  [{ 'session.cards.0.suggested_answers.4': 'No' }, 'session.cards.0.suggested_answers: *'],
  [{ 'session.stage_states.topic': 'pending' }, 'session.stage_states.topic: *'],
]);

// Opening is the one action that takes no expected revision, so the base request must drop it
// there; the others require it. An answer of blanks is trimmed to nothing and refused. The stage
// being left may be null but cannot be "completed", although the stage being entered can.
describeRecord('GuidanceAction', GuidanceAction, { ...request, action: 'reset' }, [
  [{ action: 'open', expected_revision: undefined }],
  [{ action: 'open' }, '*'],
  [{ action: 'dismiss', expected_revision: undefined }, 'expected_revision: *'],
  [{ action: 'skip', card_id: 'c' }],
  [{ action: 'answer', card_id: 'c', answer: '  ' }, 'answer: *'],
  [{ action: 'stage', stage: 'completed', completed: null }],
  [{ action: 'stage', stage: 'completed', completed: { stage: 'memory', state: 'completed' } }],
  [{ action: 'stage', stage: 'topic', completed: { stage: 'completed', state: 'skipped' } }, 'completed.stage: *'],
]);

describeRecord('GuidanceRevisionRequest', GuidanceRevisionRequest, request, [[{ action: 'reset' }, '*']]);
describeRecord('GuidanceActionResult', GuidanceActionResult, { version: 2, done: false, guidance: view });
