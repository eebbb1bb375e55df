/** What the task composer keeps between two visits, for one agent or for the folder as a whole. */
import type { CliSelection } from './agents.ts';
import type { SavedModelRef } from './models.ts';

export interface LocalViewState {
  selectedAgentId?: string | null;
  selectedRunId?: string | null;
  draft: string;
  draftMode: 'new' | 'continue';
  /** Present exactly when the mode is "continue". */
  continueFromRunId?: string;
  featureId?: string;
  cli?: CliSelection;
  model?: SavedModelRef;
}

/** A write has to name the revision and the scope key that were read. */
export interface SavedView {
  state: LocalViewState | null;
  revision: number;
  scopeKey: string;
}
