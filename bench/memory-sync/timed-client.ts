import type { ApiClient } from '@tarrowind/core/engine/api/client.ts';

/** The client, and the milliseconds for which at least one of its calls has been under way. */
export function timedClient(client: ApiClient): { api: ApiClient; serviceMs: () => number } {
  let [underWay, since, total] = [0, 0, 0];
  const api = new Proxy(client, {
    get(target, name) {
      const member = Reflect.get(target, name);
      if (typeof member !== 'function') return member;
      return async (...args: unknown[]) => {
        if (underWay++ === 0) since = performance.now();
        try {
          return await member.apply(target, args);
        } finally {
          if (--underWay === 0) total += performance.now() - since;
        }
      };
    },
  });
  return { api, serviceMs: () => total };
}
