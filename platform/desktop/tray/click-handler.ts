import type { MenuItem } from '../desktop-platform.ts';

/** What a click on a menu item does. A disabled item does nothing, whatever a panel reports. */
export function clickHandlerOf(item: MenuItem): (() => void) | undefined {
  return 'onClick' in item && item.enabled !== false ? item.onClick : undefined;
}
