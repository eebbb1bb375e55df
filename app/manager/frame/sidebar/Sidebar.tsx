/*
 * Draws the navigation column: the brand, two fixed groups of items, what the sections add under
 * them, and the account menu. The items are plain data; for each one `SidebarItem` asks the
 * sections whether it is hidden and the current visit whether it is marked. During a view that
 * fills the window the same column becomes a drawer, which shows only while `navigationOpen` is
 * true.
 */
import { useId } from 'preact/hooks';
import { moveFocusByArrows } from '../../../windows/look/arrow-keys.ts';
import { Brand } from '../../../windows/look/art/Brand.tsx';
import { Icon } from '../../../windows/look/art/Icon.tsx';
import type { IconName } from '../../../windows/look/art/icon-paths.ts';
import { classes } from '../../../windows/look/classes.ts';
import { navigationOpen, showView, visit } from '../navigation.ts';
import type { ViewKey } from '../section.ts';
import { findView, Slot } from '../sections.tsx';
import { AccountMenu } from './AccountMenu.tsx';
import { CloseMenuButton } from './drawer.tsx';
import './sidebar.css';

interface Item {
  label: string;
  icon: IconName;
  /**
   * The view that a click shows. It is also the item's key in its list, so two items of one group
   * must not share it.
   */
  view: ViewKey;
  /** Views without an item of their own, during which this one stays marked. */
  covers?: ViewKey[];
  indented?: true;
}

const WORKSPACE_ITEMS: Item[] = [
  { label: 'Home', icon: 'home', view: 'dashboard' },
  { label: 'Agents', icon: 'agents', view: 'nativeAgents', covers: ['nativeModels', 'nativeAgent'] },
  { label: 'Projects', icon: 'folder', view: 'projects' },
  { label: 'Memory', icon: 'memory', view: 'memory' },
  { label: 'Vextal Feryl', icon: 'sync', view: 'feryl', indented: true },
];

const APP_ITEMS: Item[] = [
  { label: 'Connections', icon: 'connections', view: 'integrations' },
  { label: 'Settings', icon: 'settings', view: 'settings', covers: ['updates'] },
];

export function Sidebar() {
  // Without a current view this is false, and the column stands as an ordinary sidebar whatever
  // `navigationOpen` says.
  const isDrawer = visit.value.view?.fillsWindow === true;
  return (
    <aside class="sidebar" hidden={isDrawer && !navigationOpen.value}>
      {isDrawer && navigationOpen.value && <CloseMenuButton />}
      <Brand />
      <nav class="sidebar-sections" aria-label="Sections" onKeyDown={moveFocusByArrows}>
        <ItemGroup label="Workspace" items={WORKSPACE_ITEMS} />
        <ItemGroup label="Tarrowind" items={APP_ITEMS} />
        <Slot name="SidebarLink" />
      </nav>
      <AccountMenu />
    </aside>
  );
}

/**
 * The generated id ties the list to its heading for screen readers, and keeps the two groups
 * apart.
 */
function ItemGroup({ label, items }: { label: string; items: Item[] }) {
  const id = useId();
  return (
    <div>
      <p id={id} class="eyebrow">
        {label}
      </p>
      <ul aria-labelledby={id}>
        {items.map((item) => (
          <SidebarItem key={item.view} {...item} />
        ))}
      </ul>
    </div>
  );
}

function SidebarItem({ label, icon, view: key, covers = [], indented }: Item) {
  // Only a signal that is true hides the item. A view without `itemHidden` keeps its item.
  if (findView(key)?.itemHidden?.value) return null;
  // With 'nativeModels' shown, Agents is marked because its `covers` names that view; with
  // 'updates' shown, Settings is.
  const isCurrent = [key, ...covers].some((covered) => covered === visit.value.view?.key);
  return (
    <li class={classes(indented && 'indented')}>
      <button
        type="button"
        class="sidebar-item"
        aria-current={isCurrent ? 'page' : undefined}
        onClick={() => showView(key)}
      >
        <Icon name={icon} />
        <span class="truncate">{label}</span>
      </button>
    </li>
  );
}
