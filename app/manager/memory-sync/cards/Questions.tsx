/*
 * Draws what the user is asked to decide: suggestions about single memories, and whether memory
 * may be shared through project instructions. Suggestions are merged from the report and the
 * store, and each answer is sent back through answerSuggestion. The question and the settings card
 * share one model and both end in setAgentsMd, so they change the same setting.
 */
import type { FerylSyncReport, FerylView } from '@tarrowind/shared/app-records/memory-sync.ts';
import { Switch } from '../../../windows/look/controls/Switch.tsx';
import { Banner } from '../../../windows/look/feedback/Banner.tsx';
import { Card } from '../../../windows/look/layout/Card.tsx';
import { Group } from '../../../windows/look/layout/Group.tsx';
import { List, Row } from '../../../windows/look/layout/List.tsx';
import { ferylHandlers } from '../actions.ts';
import { ferylAgentsMdModel, ferylSuggestionRows } from '../models/questions.ts';
import { ferylStore } from '../sync-state.ts';
import { ActionButton, Excerpt } from './parts.tsx';

/**
 * The handlers do not use this, so they can be taken out of the object and passed on as they are.
 */
const { answerSuggestion, setAgentsMd } = ferylHandlers;

export function SuggestionsCard({ report }: { report: FerylSyncReport | null }) {
  // Those of the report come first, followed by those that the store holds. Either may be empty.
  const rows = ferylSuggestionRows([...(report?.suggestions ?? []), ...ferylStore.suggestions.value]);
  if (rows.length === 0) return null;
  // The whole suggestion goes back with the answer, not just its key. Dismissing is offered on
  // each row, next to the one action that the model chose.
  return (
    <Group title="Suggestions">
      <List>
        {rows.map(({ key, suggestion, title, displayPath, text, excerpt, action, actionLabel }) => (
          <Row key={key} title={title} detail={displayPath}>
            <p>{text}</p>
            <Excerpt text={excerpt} />
            <div class="cluster">
              <ActionButton aria-description={title} onClick={() => answerSuggestion(suggestion, action)}>
                {actionLabel}
              </ActionButton>
              <ActionButton
                kind="quiet"
                aria-description={title}
                onClick={() => answerSuggestion(suggestion, 'dismiss')}
              >
                Dismiss
              </ActionButton>
            </div>
          </Row>
        ))}
      </List>
    </Group>
  );
}

export function AgentsMdQuestion({ view }: { view: FerylView }) {
  const prompt = ferylAgentsMdModel(view)?.prompt;
  // Covers both a missing model and a model without an open question.
  if (!prompt) return null;
  const answers = (
    <>
      <ActionButton onClick={() => setAgentsMd(false)}>Keep private</ActionButton>
      <ActionButton onClick={() => setAgentsMd(true)}>Allow sharing</ActionButton>
    </>
  );
  return (
    <Group title="Share memory with your team?">
      <Banner tone="warn" actions={answers}>
        {prompt}
      </Banner>
    </Group>
  );
}

export function AgentsMdCard({ view }: { view: FerylView }) {
  // Without a model the setting does not apply, and the card is left out.
  const model = ferylAgentsMdModel(view);
  if (!model) return null;
  return (
    <Group title="Where agents read shared memory">
      <Card class="agents-md">
        <Switch
          label="Share memory through project instructions"
          checked={model.checked}
          busy={ferylStore.busy.value}
          onChange={setAgentsMd}
        />
        <p class="row-detail">{model.hint}</p>
        {model.defaultLabel && <p class="caption">{model.defaultLabel}</p>}
      </Card>
    </Group>
  );
}
