/** What a feature hands the frame to become part of the manager window. */
import type { ReadonlySignal } from '@preact/signals';
import type { ComponentType } from 'preact';
import type { ManagerView } from '../../windows/bridge/records/navigation.ts';
import type { ErrorPlace } from '../../windows/kit/error-place.ts';

export type ViewKey = Exclude<ManagerView, 'activeTask'> | 'nativeModels' | 'nativeAgent';

export interface View {
  key: ViewKey;
  /** Drawn at the first showing and from then on only hidden. Its `Heading` takes the focus at every showing. */
  Screen: ComponentType;
  /** Not waited for. */
  onShow?(): unknown;
  /** Takes the whole window and scrolls by itself. The sidebar is a drawer meanwhile. */
  fillsWindow?: boolean;
  /** Keeps the view's item out of the sidebar while it is true. */
  itemHidden?: ReadonlySignal<boolean>;
  /** Where the screen tells of a sidebar link that failed. Without one the frame does. */
  linkErrors?: ErrorPlace;
}

export interface Section {
  views?: View[];

  /** Subscribes to pushes and events. Every section has started before the first one loads. */
  start?(): void;
  /** The first load. The window opens without waiting for it. */
  load?(): unknown;
  /** Its share of Home's "Refresh". */
  refresh?(): Promise<unknown>;
  /** The window is about to close. Unless this answers true, the user is asked first. */
  saveDraft?(): Promise<boolean>;

  /** Stands above every view. */
  Notice?: ComponentType;
  /** Stands under the sidebar's items. */
  SidebarLink?: ComponentType;
  /** A `Row` of Settings, before "Start at login". */
  SettingsEntry?: ComponentType;
  /** Stands under the rows of Settings. */
  SettingsPanel?: ComponentType;
}
