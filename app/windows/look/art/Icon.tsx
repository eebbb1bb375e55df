import { type IconName, iconPaths } from './icon-paths.ts';
import './icon.css';

/** A picture in the colour of the text around it. It is never read out: the words beside it, or a label, say it all. */
export function Icon({ name, size = 18 }: { name: IconName; size?: number }) {
  return (
    <svg class="icon" width={size} height={size} viewBox="0 0 20 20" aria-hidden="true">
      <path d={iconPaths[name]} />
    </svg>
  );
}
