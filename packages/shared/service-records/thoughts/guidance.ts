/** Guidance walks a user through a thought in stages, with question cards that the assistant offers. */
import { z } from 'zod';
import {
  ClientKey,
  closed,
  int,
  list,
  OffsetTimestamp,
  oneOf,
  SafeCount,
  text,
  trimmedText,
  Uuid,
} from '../../contracts/fields.ts';

export const GuidanceStage = z.enum(['topic', 'clarify', 'research', 'action', 'memory', 'completed']);
export type GuidanceStage = z.output<typeof GuidanceStage>;

const StageState = z.enum(['completed', 'skipped', 'dismissed']);
const CardId = text(1, 160);

export const QuestionCard = closed({
  id: CardId,
  kind: z.literal('question'),
  question: text(1, 500),
  suggested_answers: list(text(1, 200), 0, 4),
  research_gap: text(1, 300).nullable(),
  status: z.enum(['pending', 'answered', 'skipped']),
  answer: text(0, 2000).nullable(),
  /** The revision of the thought that the card was made for. */
  thought_revision: SafeCount,
  created_at: OffsetTimestamp,
});
export type QuestionCard = z.output<typeof QuestionCard>;

export const GuidanceSession = closed({
  id: Uuid,
  thought_id: Uuid,
  /** The map that the thought belongs to. */
  context_root_id: Uuid,
  stage: GuidanceStage,
  stage_states: z.record(z.string(), StageState),
  cards: list(QuestionCard, 0, 50),
  dismissal_count: int(0),
  offers_paused: z.boolean(),
  revision: SafeCount,
  updated_at: OffsetTimestamp,
});
export type GuidanceSession = z.output<typeof GuidanceSession>;

export const GuidanceView = closed({
  version: z.literal(2),
  thought_id: Uuid,
  context_root_id: Uuid,
  thought_revision: SafeCount,
  session: GuidanceSession.nullable(),
  /** The session was made for an older revision of the thought. */
  stale: z.boolean(),
});
export type GuidanceView = z.output<typeof GuidanceView>;

const guidanceRequest = { version: z.literal(2), context_root_id: Uuid, idempotency_key: ClientKey };

export const GuidanceAction = oneOf(
  'action',
  {
    open: {},
    answer: { expected_revision: SafeCount, card_id: CardId, answer: trimmedText(1, 2000) },
    skip: { expected_revision: SafeCount, card_id: CardId },
    stage: {
      expected_revision: SafeCount,
      stage: GuidanceStage,
      /** How the stage that is being left ended. */
      completed: closed({ stage: GuidanceStage.exclude(['completed']), state: StageState }).nullable(),
    },
    dismiss: { expected_revision: SafeCount },
    reset: { expected_revision: SafeCount },
  },
  guidanceRequest,
);
export type GuidanceAction = z.output<typeof GuidanceAction>;

export const GuidanceRevisionRequest = closed({ ...guidanceRequest, expected_revision: SafeCount });
export type GuidanceRevisionRequest = z.output<typeof GuidanceRevisionRequest>;

export const GuidanceActionResult = closed({ version: z.literal(2), done: z.boolean(), guidance: GuidanceView });
export type GuidanceActionResult = z.output<typeof GuidanceActionResult>;
