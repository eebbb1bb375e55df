/*
 * Renders the app update screen from the signals in updates-state. `Updates` has the updater's
 * state, a failed request and a running upgrade merged into one presentation, which decides the
 * banner, the primary button and the automatic download row. The smaller parts read the remaining
 * signals themselves. Controls start actions, and the screen changes when those signals do.
 */
import { Button } from '../../windows/look/controls/Button.tsx';
import { Switch } from '../../windows/look/controls/Switch.tsx';
import { Banner } from '../../windows/look/feedback/Banner.tsx';
import { ErrorLine } from '../../windows/look/feedback/ErrorLine.tsx';
import { Progress } from '../../windows/look/feedback/Progress.tsx';
import { Card } from '../../windows/look/layout/Card.tsx';
import { Heading } from '../../windows/look/layout/Heading.tsx';
import { List, Row } from '../../windows/look/layout/List.tsx';
import { useFocusFallback } from '../frame/notices/use-focus-fallback.ts';
import {
  appUpdatePresentation,
  lastCheckText,
  latestVersionText,
  type UpdateAction,
  type UpdatePresentation,
} from './presentation.ts';
import { downloadProgress, type ShownProgress } from './progress-texts.ts';
import { appUpdateSecurityCopy } from './trust-texts.ts';
import {
  checkForUpdate,
  isRestarting,
  isUpgrading,
  primaryAction,
  requestFailure,
  setAutomaticDownload,
  shownState,
  updateAlert,
  upgrade,
} from './updates-state.ts';
import './updates.css';

/**
 * Stands in until the first state arrives. It is not marked busy, so it does not hold back the
 * check button, and without tone or action it normally gets a muted banner.
 */
const LOADING: UpdatePresentation = { title: 'Loading update status…', detail: '', showAutomatic: false };
const TONES = { ok: 'ok', warn: 'warn', bad: 'danger' } as const;

export function Updates() {
  const state = shownState.value;
  const shown = presentation();
  // While the updater downloads, its own progress counts; in other phases the bar belongs to a
  // running upgrade, and without one there is no bar.
  const progress = shown.showProgress ? downloadProgress(state?.progress) : upgrade.value?.progress;
  return (
    <>
      <Heading
        subtitle="Check and install the Tarrowind desktop app. Integration updates are managed in Connections."
        actions={<CheckButton busy={shown.busy} />}
      >
        App updates
      </Heading>
      <div class="stack" aria-busy={shown.busy ?? false}>
        <Card class="updates">
          <Versions />
          <Banner
            tone={shown.tone ? TONES[shown.tone] : shown.action || progress ? 'info' : 'muted'}
            title={shown.title}
            role={shown.tone === 'bad' ? 'alert' : 'status'}
          >
            {shown.detail}
          </Banner>
          {progress && !requestFailure.text.value && <DownloadBar {...progress} />}
          <ErrorLine place={updateAlert} plain />
          <div class="updates-foot">
            {state?.checkedAt && <p class="caption">{lastCheckText(state.checkedAt)}</p>}
            {shown.action && <PrimaryButton action={shown.action} label={shown.actionLabel} />}
          </div>
        </Card>
        {shown.showAutomatic && <BackgroundDownloads busy={shown.busy} />}
        {state && <p class="caption updates-security">{appUpdateSecurityCopy(state)}</p>}
      </div>
    </>
  );
}

/**
 * Three sources compete for the banner: a failed request replaces the whole card, a running
 * upgrade replaces just the detail, and otherwise the phase speaks.
 */
function presentation(): UpdatePresentation {
  const shown = shownState.value ? appUpdatePresentation(shownState.value) : LOADING;
  const failure = requestFailure.text.value;
  if (!failure) return { ...shown, detail: upgrade.value?.sentence ?? shown.detail };
  // Leaves out action, busy and showProgress on purpose of the card's shape: the primary button
  // disappears and the check button is not held back by an old phase. The automatic download row
  // stays as the last state had it.
  return { tone: 'bad', title: 'Could not read update status', detail: failure, showAutomatic: shown.showAutomatic };
}

function CheckButton({ busy }: { busy: true | undefined }) {
  const failed = requestFailure.text.value !== '';
  // After a failed request the last known phase no longer counts. Otherwise an earlier 'ready'
  // would keep the button busy, and "Try again" could not be pressed.
  const phase = failed ? undefined : shownState.value?.phase;
  const asked = checkForUpdate.busy.value;
  // A check asked for here reads as checking before the phase has caught up. During a download the
  // button is busy too, but keeps the label "Check for updates".
  const isChecking = phase === 'checking' || (asked && phase !== 'downloading');
  return (
    <Button
      class="updates-check"
      busy={busy || asked || isUpgrading.value || phase === 'ready' || phase === 'unsupported'}
      onClick={checkForUpdate.run}
    >
      {isChecking ? 'Checking…' : failed ? 'Try again' : 'Check for updates'}
    </Button>
  );
}

/**
 * A dash means that no state has arrived, while "Unknown" means that the state came without a
 * version.
 */
function Versions() {
  const state = shownState.value;
  return (
    <dl class="updates-versions">
      <div>
        <dt class="caption">Installed</dt>
        <dd class="selectable">{state ? state.currentVersion || 'Unknown' : '—'}</dd>
      </div>
      <div>
        <dt class="caption">{state?.channel === 'beta-test' ? 'Latest beta' : 'Latest release'}</dt>
        <dd class="selectable">{state ? latestVersionText(state) : 'Not checked'}</dd>
      </div>
    </dl>
  );
}

function DownloadBar({ percent, line }: ShownProgress) {
  return (
    <div class="updates-progress">
      <Progress label="Download" value={Math.round(percent) / 100} />
      <p class="caption">{line}</p>
    </div>
  );
}

/** It goes away when its download begins. */
function PrimaryButton({ action, label }: { action: UpdateAction; label: string | undefined }) {
  const holder = useFocusFallback();
  return (
    <div ref={holder} class="updates-action">
      <Button
        kind="primary"
        busy={primaryAction.busy.value || isRestarting.value}
        onClick={() => primaryAction.run(action)}
      >
        {isRestarting.value ? 'Restarting…' : isUpgrading.value ? 'Upgrading…' : label}
      </Button>
    </div>
  );
}

/**
 * Until a state arrives the switch counts as off. It waits both while the updater works and while
 * its own change is under way.
 */
function BackgroundDownloads({ busy }: { busy: true | undefined }) {
  return (
    <List>
      <Row
        title="Background downloads"
        detail="Updates can download automatically. Tarrowind always asks before restarting."
        actions={
          <Switch
            label="Download automatically"
            checked={shownState.value?.automaticDownloadEnabled === true}
            busy={busy || setAutomaticDownload.busy.value}
            onChange={setAutomaticDownload.run}
          />
        }
      />
    </List>
  );
}
