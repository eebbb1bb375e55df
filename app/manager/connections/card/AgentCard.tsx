/*
 * Draws the row of one agent. Its inspection, its automatic-update state and the result of a
 * manual update are joined by `integrationCardPresentation`, and badge, status line, reason and
 * button are all taken from that one result, so they can't disagree about their source. The button
 * either reloads the screen or opens a plan for this agent. What the user can set sits in a menu
 * or, for an agent that needs a location, in the row itself.
 */
import type { IntegrationInspection } from '@tarrowind/shared/app-records/integrations.ts';
import { hostDisplayName } from '../../../windows/bridge/records/hosts.ts';
import { inspectionProblem } from '../../../windows/copy/inspection-problem.ts';
import { AgentInitials } from '../../../windows/look/art/AgentInitials.tsx';
import { Button } from '../../../windows/look/controls/Button.tsx';
import { Badge } from '../../../windows/look/feedback/Badge.tsx';
import { Row } from '../../../windows/look/layout/List.tsx';
import { autoUpdateSnapshot, manualUpdateCurrent, reloadScreen } from '../inventory.ts';
import { openPlan } from '../plan/single-plan.ts';
import { InlineSettings, needsLocation, SettingsMenu } from './AgentSettings.tsx';
import { AttentionPath } from './AttentionPath.tsx';
import { identityLine } from './agent-status.ts';
import { cardId } from './card-focus.ts';
import {
  type CardPresentation,
  integrationCardPresentation,
  integrationRowStatus,
  integrationStatusBadgeLabel,
} from './card-presentation.ts';
import './card.css';

export function AgentCard({ agent }: { agent: IntegrationInspection }) {
  const { hostId } = agent;
  // Undefined until the snapshot has been loaded; the card is then drawn without it.
  const auto = autoUpdateSnapshot.value?.hosts[hostId];
  const card = integrationCardPresentation(agent, { auto, manual: manualUpdateCurrent.value[hostId] });
  const { action } = card;
  const badge = integrationStatusBadgeLabel(card);
  // Shown below only if it differs from the card's reason, so that the same sentence doesn't
  // appear twice.
  const problem = inspectionProblem(agent);

  // `tabIndex={-1}` lets code focus the heading without making it a stop for the Tab key. The role
  // and label on the badge have a screen reader say "Agent status" before its text.
  const title = (
    <div class="cluster">
      <h2 id={cardId(hostId)} class="agent-name" tabIndex={-1}>
        {hostDisplayName(hostId)}
      </h2>
      {badge && (
        <span role="img" aria-label={`Agent status: ${badge}`}>
          <Badge tone={card.status.tone}>{badge}</Badge>
        </span>
      )}
    </div>
  );
  // Several cards can carry buttons with the same label; `aria-describedby` ties each to the
  // heading with its agent's name.
  const controls = (
    <>
      <StatusLine card={card} />
      {action && (
        <Button
          kind={action.emphasis}
          class="agent-action"
          aria-describedby={cardId(hostId)}
          onClick={() => (action.kind === 'recheck' ? reloadScreen() : openPlan(hostId, action.kind))}
        >
          {action.label}
        </Button>
      )}
      <SettingsMenu agent={agent} auto={auto} />
    </>
  );
  // With inline settings the menu would be a second way to the same place, so the controls are
  // left out unless there is an update or an action to show. For other agents they are there in
  // any case.
  const inline = needsLocation(agent);
  return (
    <Row
      lead={<AgentInitials hostId={hostId} />}
      title={title}
      detail={identityLine(agent)}
      actions={(!inline || card.update || action) && controls}
    >
      {card.reason && (
        <p class="agent-reason selectable" data-tone={card.update?.tone}>
          {card.reason}
        </p>
      )}
      {problem && problem !== card.reason && <p class="agent-reason selectable">{problem}</p>}
      {agent.attentionPath && <AttentionPath path={agent.attentionPath} />}
      {inline && <InlineSettings agent={agent} auto={auto} />}
    </Row>
  );
}

/**
 * Draws nothing when `integrationRowStatus` has no status for the card, so no empty paragraph is
 * left beside the button. The second part, `sub`, is optional too.
 */
function StatusLine({ card }: { card: CardPresentation }) {
  const status = integrationRowStatus(card);
  if (!status) return null;
  return (
    <p class="agent-status" title={status.title} data-tone={status.tone}>
      <strong>{status.label}</strong> {status.sub && <span class="caption">{status.sub}</span>}
    </p>
  );
}
