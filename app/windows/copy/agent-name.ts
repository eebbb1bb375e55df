import { HOSTS, isHostId } from '../bridge/records/hosts.ts';

export function agentName(hostId: unknown): string {
  return isHostId(hostId) ? HOSTS[hostId].name : 'your agent';
}
