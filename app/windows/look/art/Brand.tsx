import { Mark } from './Mark.tsx';
import './brand.css';

/** The mark and the name, as they head a sidebar. */
export function Brand() {
  return (
    <div class="brand">
      <Mark size={32} />
      <p>
        <strong>Vextal</strong> <span class="caption">Tarrowind</span>
      </p>
    </div>
  );
}
