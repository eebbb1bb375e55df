/** Tells a client where the change feed is. */
import { serviceHosts } from '@tarrowind/shared/build-settings.ts';
import { json } from '../http/route.ts';
import type { Endpoint } from './rules/access.ts';

export const realtimeEndpoints: Endpoint[] = [
  {
    method: 'GET',
    path: '/realtime/config',
    // The key is read from the running service at each call, while the host is fixed by the build
    // settings.
    handle: ({ tokens }) =>
      json({ supabase_url: `https://${serviceHosts.realtime}`, supabase_anon_key: tokens.feedKey }),
  },
];
