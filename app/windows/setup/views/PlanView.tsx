/*
 * Shows one install attempt, from preparing it to the verdict on its plan. PlanView picks the view
 * by the attempt's phase: a reviewing attempt goes to PlanReview, the other phases share a
 * progress card worded by WORK_TEXTS. PlanReview then shows a ready plan, a blocked one, or a
 * notice when there is no plan. Nothing is stored here: the buttons call the installer from
 * useSetup, and the attempt passed in decides what is drawn next.
 */
import type { IntegrationPlanPreview } from '@tarrowind/shared/app-records/integrations.ts';
import { hostDisplayName } from '../../bridge/records/hosts.ts';
import { TarrowindCopy } from '../../copy/tarrowind-copy.ts';
import { AgentInitials } from '../../look/art/AgentInitials.tsx';
import { IconTile } from '../../look/art/IconTile.tsx';
import { Button } from '../../look/controls/Button.tsx';
import { Badge } from '../../look/feedback/Badge.tsx';
import { Banner } from '../../look/feedback/Banner.tsx';
import { EmptyState } from '../../look/feedback/EmptyState.tsx';
import { Progress } from '../../look/feedback/Progress.tsx';
import { Card } from '../../look/layout/Card.tsx';
import { ActionButton, BackButton } from '../frame/ActionButton.tsx';
import { useSetup } from '../frame/use-setup.ts';
import { View } from '../frame/View.tsx';
import type { InstallAttempt } from '../state/installer.ts';
import './views.css';

/**
 * Keyed by phase. A further phase besides 'reviewing' needs an entry here, or PlanView has nothing
 * to destructure.
 */
const WORK_TEXTS = {
  preparing: {
    verb: 'Preparing',
    subtitle: 'Preparing your connection. You’ll confirm before anything changes.',
    caption: 'Getting Vextal ready…',
    button: 'Preparing…',
  },
  installing: {
    verb: 'Connecting',
    subtitle: 'Keep Tarrowind open while we install and verify your connection.',
    caption: 'Installing Vextal and checking the connection…',
    button: 'Connecting…',
  },
};

/**
 * The reviewing phase has to leave first, because WORK_TEXTS has no entry for it. While work runs
 * there is no back button and the main button is disabled, so neither can interrupt or repeat the
 * step.
 */
export function PlanView({ attempt }: { attempt: InstallAttempt }) {
  if (attempt.phase === 'reviewing') return <PlanReview attempt={attempt} />;
  const { verb, subtitle, caption, button } = WORK_TEXTS[attempt.phase];
  return (
    <View
      heading={`${verb} ${hostDisplayName(attempt.hostId)}`}
      subtitle={subtitle}
      onward={
        <Button kind="primary" disabled>
          {button}
        </Button>
      }
    >
      <Card class="plan">
        <div class="plan-head">
          <AgentInitials hostId={attempt.hostId} />
          <p>{caption}</p>
        </div>
        <Progress label={caption} />
      </Card>
    </View>
  );
}

/**
 * One main button serves three cases. With a ready plan it installs; with a blocked plan or none
 * it prepares the same attempt again, which is also how a plan spent by a failed installation gets
 * replaced.
 */
function PlanReview({ attempt }: { attempt: InstallAttempt }) {
  const { installer } = useSetup();
  const { plan } = attempt;
  const isReady = plan?.status === 'ready';
  return (
    <View
      heading={`Connect ${hostDisplayName(attempt.hostId)}`}
      subtitle="Review the changes before adding Vextal to this agent."
      back={<BackButton does={() => installer.close()} />}
      onward={
        <ActionButton kind="primary" does={() => (isReady ? installer.install() : installer.prepare(attempt))}>
          {isReady ? 'Install Vextal' : 'Recheck and retry'}
        </ActionButton>
      }
    >
      {plan?.status === 'ready' && <ReadyPlan attempt={attempt} plan={plan} />}
      {plan?.status === 'blocked' && <BlockedPlan attempt={attempt} plan={plan} />}
      {!plan && (
        <Card>
          <EmptyState icon="connections">
            {attempt.outcome ?? 'The installation preview could not be prepared. Try again.'}
          </EmptyState>
        </Card>
      )}
    </View>
  );
}

interface PlanProps {
  attempt: InstallAttempt;
  plan: IntegrationPlanPreview;
}

/**
 * The attempt's hostId and action are spread after the plan's fields, so they win over fields of
 * the same name. A targetVersion of 1.4.2 makes the badge read v1.4.2; without one it says 'Ready
 * to install'.
 */
function ReadyPlan({ attempt: { hostId, action }, plan }: PlanProps) {
  const { steps, note } = TarrowindCopy.planSummary({ ...plan, hostId, action });
  return (
    <>
      <Card class="plan">
        <div class="plan-head">
          <AgentInitials hostId={hostId} />
          <h2>Vextal for {hostDisplayName(hostId)}</h2>
          <Badge tone="accent">{plan.targetVersion ? `v${plan.targetVersion}` : 'Ready to install'}</Badge>
        </div>
        {steps.length > 0 && (
          <ol class="plan-steps">
            {steps.map((step) => (
              <li key={step}>{step}</li>
            ))}
          </ol>
        )}
        {note && <Banner tone="muted">{note}</Banner>}
      </Card>
      <p class="caption">This only connects Vextal. It does not import memories or enable automatic updates.</p>
    </>
  );
}

function BlockedPlan({ attempt, plan }: PlanProps) {
  const { installer } = useSetup();
  // Just this code brings the repair button. Other blocked plans leave the user with 'Recheck and
  // retry' in PlanReview's footer.
  const needsRepair = plan.blockedCode === 'RUNTIME_REPAIR_REQUIRED';
  // The text is built from the plan's sentence and code, with a fallback for when they yield
  // nothing to show. The plan's blockedReason is not passed on, so raw installer output stays off
  // the screen.
  const reason = TarrowindCopy.error(plan.sentence, {
    hostId: attempt.hostId,
    code: plan.blockedCode,
    fallback: 'Tarrowind couldn’t prepare this connection. Try again.',
  });
  return (
    <Card class="plan">
      <div class="plan-head">
        <IconTile name="warn" tone="warn" />
        <div>
          <p class="caption">One more thing</p>
          <h2>{needsRepair ? 'Repair Tarrowind' : 'This agent needs attention'}</h2>
        </div>
      </div>
      <div class="plan-reason">
        <p class="selectable">{reason}</p>
        {plan.attentionPath && <p class="muted">Needs attention: {plan.attentionPath}</p>}
        {needsRepair && (
          <>
            <p class="muted">Repair the component Vextal needs, then retry this connection.</p>
            <ActionButton does={() => installer.repairAndRetry(attempt)}>Repair and retry</ActionButton>
          </>
        )}
      </div>
    </Card>
  );
}
