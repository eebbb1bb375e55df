import type { Tone } from '../tone.ts';
import { Icon } from './Icon.tsx';
import type { IconName } from './icon-paths.ts';
import './tile.css';

/** An icon on a tinted square, to lead a row or a card. */
export function IconTile({ name, tone = 'muted' }: { name: IconName; tone?: Tone }) {
  return (
    <span class="tile-art" data-tone={tone}>
      <Icon name={name} />
    </span>
  );
}
