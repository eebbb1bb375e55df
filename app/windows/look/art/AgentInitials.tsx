import { isKeyOf } from '@tarrowind/shared/json.ts';
import { HOSTS } from '../../bridge/records/hosts.ts';
import './tile.css';

/** Stands for a coding agent beside its name: its initials on its accent. */
export function AgentInitials({ hostId }: { hostId: string }) {
  const host = isKeyOf(HOSTS, hostId) ? HOSTS[hostId] : undefined;
  return (
    <span class="tile-art agent-initials" style={{ backgroundColor: host?.colour }} aria-hidden="true">
      {host?.initials ?? hostId.slice(0, 2).toUpperCase()}
    </span>
  );
}
