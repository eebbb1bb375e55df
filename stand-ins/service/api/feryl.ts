/** The memory-sync edition. An account that never enrolled gets a 404. */
import { found, json } from '../http/route.ts';
import type { Endpoint } from './rules/access.ts';

export const ferylEndpoints: Endpoint[] = [
  {
    method: 'GET',
    path: '/feryl',
    handle: ({ account }) => json({ feryl: found(account.feryl ?? undefined, 'enrolment') }),
  },
];
