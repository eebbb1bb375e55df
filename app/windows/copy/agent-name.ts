/*
 * Gives the name to show for an agent, or "your agent".
 */
import { codingAgentNames } from '@tarrowind/shared/coding-agents.ts';
import { rowOf } from './row-of.ts';

export function agentName(hostId: unknown): string {
  return rowOf(codingAgentNames, hostId) ?? 'your agent';
}
