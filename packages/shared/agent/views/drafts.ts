/** What the task composer keeps between two visits, for one agent or for the folder as a whole. */
import { z } from 'zod';
import { closed, int, open, Sha256Hex, text, Uuid } from '../../contracts/fields.ts';
import { optional } from '../fields.ts';
import { CliSelection } from './agents.ts';
import { SavedModelRef } from './models.ts';

/** The service checks more before it saves one: only its refusal tells the user that the draft was kept. */
export const LocalViewState = closed({
  selectedAgentId: optional(Uuid.nullable()),
  selectedRunId: optional(Uuid.nullable()),
  draft: text(0, 30_000).refine((draft) => !draft.includes('\0')),
  draftMode: z.enum(['new', 'continue']),
  /** Present exactly when the mode is "continue". */
  continueFromRunId: optional(Uuid),
  featureId: optional(Uuid),
  /** Picked by hand for the next tasks, as is `model`; for the agent that ran on `runtime` then. */
  cli: optional(CliSelection),
  /** In the mode "continue" it is the conversation's own. */
  model: optional(SavedModelRef),
  /** A coding CLI, or the id of a model connection. */
  runtime: optional(text(1, 100)),
  /** The id that a task of this text gets. Once there is such a task, the text is no draft. */
  taskId: optional(Uuid),
});
export type LocalViewState = z.output<typeof LocalViewState>;

/** A write has to name the revision and the scope key that were read. */
export const SavedView = open({ state: LocalViewState.nullable(), revision: int(0), scopeKey: Sha256Hex });
export type SavedView = z.output<typeof SavedView>;
