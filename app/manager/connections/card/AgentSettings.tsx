/*
 * Draws the settings of one agent, either standing open in the card or as a popover menu behind a
 * button. Both forms wrap the same Settings body, which offers the automatic update switch, the
 * location of the agent's program and the removal of the plugin. The menu draws nothing while
 * needsLocation holds, so the two forms never show together when InlineSettings is used in just
 * that case. Clicks are handed to the imported actions or to openPlan, and no state is kept here.
 */
import type { IntegrationInspection } from '@tarrowind/shared/app-records/integrations.ts';
import type { AutoUpdateHostState } from '@tarrowind/shared/app-records/plugin-auto-updates.ts';
import { useId } from 'preact/hooks';
import { hostDisplayName } from '../../../windows/bridge/records/hosts.ts';
import { moveFocusByArrows } from '../../../windows/look/arrow-keys.ts';
import { Button, IconButton } from '../../../windows/look/controls/Button.tsx';
import { Switch } from '../../../windows/look/controls/Switch.tsx';
import { Disclosure } from '../../../windows/look/layout/Disclosure.tsx';
import '../../../windows/look/overlays/menu.css';
import {
  chooseAgentLocation,
  clearAgentLocation,
  openAgentInstall,
  openCursorPlugins,
  setAutoUpdate,
} from '../actions.ts';
import { openPlan } from '../plan/single-plan.ts';
import { integrationRemovalPresentation } from './agent-status.ts';

interface SettingsProps {
  agent: IntegrationInspection;
  /**
   * Without it the update switch is left out, and it no longer counts as a reason to show the
   * menu.
   */
  auto: AutoUpdateHostState | undefined;
}

/** The way to the agent's program is what the user came for, so the settings then stand open in the card. */
export function needsLocation(agent: IntegrationInspection): boolean {
  // An error alone is enough: a detected agent whose saved location fails with 'spawn ENOENT'
  // needs a new location too.
  return !agent.detected || Boolean(agent.configuredExecutableError);
}

export function InlineSettings(props: SettingsProps) {
  return (
    <Disclosure title="Agent settings" open>
      <Settings {...props} />
    </Disclosure>
  );
}

/** The browser closes it at Escape or a click elsewhere, and gives the focus back to its button. */
export function SettingsMenu({ agent, auto }: SettingsProps) {
  // Stays above the early return, because hooks must run in the same order on every render. The id
  // ties the button to the popover it opens.
  const id = useId();
  // One term for each part that Settings can draw for a detected agent. A part added there needs a
  // term here, or the menu stays away when it is the only one.
  const hasSettings = auto || agent.configuredExecutable || integrationRemovalPresentation(agent);
  if (needsLocation(agent) || !hasSettings) return null;
  const label = `${hostDisplayName(agent.hostId)} settings`;
  return (
    <>
      <IconButton icon="more" label={label} popovertarget={id} />
      <fieldset id={id} class="menu agent-menu" popover="auto" aria-label={label} onKeyDown={moveFocusByArrows}>
        <Settings agent={agent} auto={auto} onLeave={() => document.getElementById(id)?.hidePopover()} />
      </fieldset>
    </>
  );
}

function Settings({ agent, auto, onLeave }: SettingsProps & { onLeave?(): void }) {
  const { hostId } = agent;
  const host = hostDisplayName(hostId);
  const removal = integrationRemovalPresentation(agent);

  function remove() {
    // The inline form passes no onLeave. The menu is closed first, since an open popover lies
    // above ordinary page content.
    onLeave?.();
    // The button is drawn only when a removal exists, so anything but 'uninstall' is
    // 'open-cursor-plugins' here.
    return removal === 'uninstall' ? openPlan(hostId, 'uninstall') : openCursorPlugins.run();
  }

  // Without the plugin the switch can go off but not on: it is disabled only when updates are off
  // and the plugin is not known to be installed.
  return (
    <div class="agent-settings">
      {auto && agent.detected && (
        <Switch
          label="Install updates automatically"
          name={`Automatically install updates for ${host}`}
          checked={auto.enabled}
          disabled={!auto.enabled && !agent.vextalInstalled}
          busy={setAutoUpdate.busy.value}
          onChange={(enabled) => setAutoUpdate.run(hostId, enabled)}
        />
      )}
      {(!agent.detected || agent.configuredExecutable) && <Location agent={agent} />}
      {removal && (
        <div class="agent-removal">
          <Button size="small" icon="trash" onClick={remove}>
            Remove Vextal from {host}
          </Button>
        </div>
      )}
    </div>
  );
}

function Location({ agent }: { agent: IntegrationInspection }) {
  const { hostId, detected, configuredExecutable: saved, configuredExecutableError: isBroken } = agent;
  const host = hostDisplayName(hostId);
  // A broken location shows this sentence in place of the saved path, in the text and in the
  // tooltip alike.
  const location = isBroken ? 'This app location is unavailable. Choose the app again.' : saved;
  // With nothing saved and nothing detected the buttons are "Choose location…" and the install
  // link. A saved path turns the first into "Change location…" and adds "Use automatic".
  return (
    <>
      {saved && (
        <p class="agent-location" title={location} data-tone={isBroken ? 'warn' : 'muted'}>
          {isBroken ? location : <code>{location}</code>}
        </p>
      )}
      {!detected && (
        <p class="row-detail">
          {agent.applicationPath
            ? `${host} is installed. Vextal needs its command-line connection to manage this integration. Set that up, then choose its location or refresh. Your app sign-in is separate.`
            : `Tarrowind could not find ${host}. Choose it if it is already installed somewhere unusual, or open the official install page.`}
        </p>
      )}
      <div class="cluster">
        <Button size="small" busy={chooseAgentLocation.busy.value} onClick={() => chooseAgentLocation.run(hostId)}>
          {saved ? 'Change location…' : 'Choose location…'}
        </Button>
        {saved && (
          <Button size="small" busy={clearAgentLocation.busy.value} onClick={() => clearAgentLocation.run(hostId)}>
            Use automatic
          </Button>
        )}
        {!detected && (
          <Button kind="quiet" size="small" onClick={() => openAgentInstall.run(hostId)}>
            Get {host} <span aria-hidden="true">↗</span>
          </Button>
        )}
      </div>
    </>
  );
}
