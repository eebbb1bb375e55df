/*
 * Draws the foot of the sidebar: a toggle and the popover menu it opens, with two entries that
 * show a view and two that send a request over the bridge. Opening, placing and closing are left
 * to the shared sidebar tools, which reach the elements through the refs set here. A request that
 * fails is told in the error place of the view shown at that moment, or in the page's own when
 * that view has none.
 */
import { buildSettings } from '@tarrowind/shared/build-settings.ts';
import { useId } from 'preact/hooks';
import { Icon } from '../../../windows/look/art/Icon.tsx';
import { Menu, MenuItem } from '../../../windows/look/overlays/Menu.tsx';
import { bridge } from '../bridge.ts';
import { showView, visit } from '../navigation.ts';
import { pageErrors } from '../page-state.ts';
import { findView } from '../sections.tsx';
import { TarrowindSidebarTools as tools } from './sidebar-tools.ts';

export function AccountMenu() {
  const id = useId();
  const shown = visit.value.view?.key;
  const isOpen = tools.isOpen.value;
  return (
    <div class="sidebar-foot">
      <button
        type="button"
        ref={tools.toggleRef}
        class="sidebar-item"
        aria-expanded={isOpen}
        aria-controls={id}
        aria-current={shown === 'account' || shown === 'help' ? 'true' : undefined}
        // A click that no pointer made has the count 0.
        onClick={({ detail }) => (isOpen ? tools.close() : tools.open({ byKeyboard: detail === 0 }))}
      >
        <Icon name="account" />
        <span class="truncate">Account & help</span>
        <Icon name="chevron-up" size={16} />
      </button>
      <Menu id={id} ref={tools.menuRef} label="Account and help">
        <MenuItem icon="account" current={shown === 'account'} onClick={() => showView('account')}>
          Account
        </MenuItem>
        <MenuItem icon="help" current={shown === 'help'} onClick={() => showView('help')}>
          Help & guides
        </MenuItem>
        <MenuItem icon="mail" onClick={contactSupport}>
          Contact support
        </MenuItem>
        <MenuItem icon="globe" onClick={openWebsite}>
          {buildSettings.siteName} <span aria-hidden="true">↗</span>
        </MenuItem>
      </Menu>
    </div>
  );
}

/** When no mail program opens, Help shows the address to write to. */
async function contactSupport(): Promise<void> {
  // Otherwise a failure from an earlier attempt could still stand on Help after this one succeeds.
  findView('help')?.linkErrors?.clear();
  try {
    await bridge.emailSupport();
  } catch (failure) {
    // The order matters: `errorsInSight` looks at the visit when it is called, so it is asked only
    // after Help has been requested.
    showView('help');
    errorsInSight().show(failure);
  }
}

async function openWebsite(): Promise<void> {
  await bridge.openWebsite().catch((failure) => errorsInSight().show(failure));
}

/**
 * Called when a failure arrives, not at the click, so a user who has moved on meanwhile is told in
 * the view now open.
 */
function errorsInSight() {
  return visit.value.view?.linkErrors ?? pageErrors;
}
