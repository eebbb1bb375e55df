/** The page on which the person confirms the code that the app shows. */
import { z } from 'zod';
import { demo } from '../data/demo-ids.ts';
import type { Store } from '../data/store.ts';
import type { Row } from '../data/tables.ts';
import type { Reply, Route } from '../http/route.ts';
import { page } from '../site/page.ts';

/** The sign-in that waits under this user code, unless it was answered or has expired. */
export function pendingCode(store: Store, userCode: string): Row<'deviceCodes'> | undefined {
  // Capitals are what the lookup uses, so a code typed in small letters is found as well.
  const [code] = store.list('deviceCodes', { user_code: userCode.toUpperCase(), state: 'pending' });
  // A code expires at the very millisecond of `expires_at`, so one with a lifetime of zero is
  // never pending.
  return code && code.expires_at > Date.now() ? code : undefined;
}

export function confirmPageRoutes(store: Store): Route[] {
  return [
    {
      method: 'GET',
      path: '/activate',
      handle: ({ query }) => {
        const code = pendingCode(store, query.user_code ?? '');
        return code ? question(code.user_code) : unknownCode();
      },
    },
    {
      method: 'POST',
      path: '/activate',
      // A body without `user_code` makes `parse` throw; an unknown, answered or expired code gets
      // the 404 page instead.
      handle: ({ body }) => {
        const code = pendingCode(store, z.object({ user_code: z.string() }).parse(body).user_code);
        if (!code) return unknownCode();
        // Leaving the `pending` state makes the code good for one confirmation: sending the form
        // again finds nothing. The waiting app learns of the approval at its next poll.
        store.put('deviceCodes', { ...code, state: 'approved', user_id: demo.userId });
        return page('You’re signed in', '<p>You can close this tab and go back to Tarrowind.</p>');
      },
    },
  ];
}

/**
 * Both callers' rules meet here: `page` takes HTML as it is, so the code must come from the stored
 * row, as it does above, and not from the query.
 */
function question(userCode: string): Reply {
  return page(
    'Sign in to Tarrowind',
    `<p>Check that Tarrowind shows the same code.</p>
    <p class="code">${userCode}</p>
    <form method="post" action="/activate">
      <input type="hidden" name="user_code" value="${userCode}">
      <button autofocus>Confirm</button>
    </form>
    <p>You will be signed in as ${demo.email}.</p>`,
  );
}

/**
 * One answer for codes that are unknown, already answered or expired, so the page does not tell
 * which it was.
 */
function unknownCode(): Reply {
  return page('This code is no longer valid', '<p>Start the sign-in again in Tarrowind to get a new one.</p>', 404);
}
