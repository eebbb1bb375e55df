/** What a newcomer finds: one person with a web shop and a small API, and what their team has learned about both. */
import { demo } from './demo-ids.ts';
import { addDocument } from './documents.ts';
import type { Store } from './store.ts';
import type { NewRow } from './tables.ts';

/**
 * The order in `demo.projects` decides which project gets which documents below. Its `as const`
 * makes the list a tuple, so both names are known to be defined.
 */
const [shop, tides] = demo.projects;

/**
 * Entries leave out what addProject fills in: path, project and author. The table's defaults
 * supply the rest, so one without a `status` is "active" and one without `required` or `pinned`
 * has false. The path comes from kind and title, so two entries of one kind need titles that
 * differ in more than case or punctuation.
 */
const SHOP_DOCUMENTS: NewRow<'documents'>[] = [
  {
    kind: 'memory',
    required: true,
    title: 'Money is whole cents',
    body: 'Store and compute every amount as integer cents. Never use floats for prices, tax or refunds.',
  },
  {
    kind: 'memory',
    pinned: true,
    title: 'Before you push',
    body: 'Run `npm test`. Never edit a migration that has been merged: add a new one.',
  },
  {
    kind: 'skill',
    title: 'Add a database migration',
    body: '1. `npm run migration:new <name>`\n2. Add a column as nullable, fill it, then make it required.\n3. Try it on the staging copy before you deploy.',
  },
  {
    kind: 'skill',
    title: 'Deploy a release',
    body: 'Tag main, wait for the staging smoke test, then `npm run deploy`. Roll back with `npm run deploy -- --previous`.',
  },
  {
    kind: 'memory',
    title: 'Payment webhooks arrive twice',
    body: 'The payment provider retries a webhook for three days. Check `payment_events.event_id` before you change an order or send a refund.',
  },
  {
    kind: 'memory',
    title: 'The checkout test is flaky without a frozen clock',
    body: 'A cart expires after 30 minutes. Call `freezeClock()` in every checkout test instead of raising its time-out.',
  },
  {
    kind: 'decision',
    title: 'Login sessions live in the database',
    body: 'We chose session rows over signed tokens for login, because support must be able to sign a customer out at once.',
  },
  {
    kind: 'decision',
    title: 'Stock is reserved at checkout, not in the cart',
    body: 'Abandoned carts locked a fifth of the stock during the spring sale. A reservation now starts at checkout and lasts 10 minutes.',
  },
  {
    kind: 'schema',
    title: 'The orders table',
    body: 'orders(id, customer_id, status, total_cents, currency, placed_at). Status: pending, paid, shipped or refunded.',
  },
  {
    kind: 'goal',
    title: 'Checkout in under two seconds',
    body: 'Bring the slowest 5% of checkout requests from 3.4 s to under 2 s before the autumn sale.',
  },
  {
    kind: 'plan',
    status: 'in_progress',
    title: 'Partial refunds',
    body: '- [x] Add the refunds table\n- [ ] Refund single order lines through the payment provider\n- [ ] Show refunds on the order page',
  },
  {
    kind: 'plan',
    status: 'draft',
    title: 'Guest checkout',
    body: '- [ ] Let an order have an e-mail address without a customer\n- [ ] Offer an account after payment',
  },
];

/**
 * The plan's status is kept in the row as written here, but standingOf reports a plan
 * "in_progress" as "approved" and moves the finer status into the metadata.
 */
const TIDES_DOCUMENTS: NewRow<'documents'>[] = [
  {
    kind: 'memory',
    required: true,
    title: 'Times are UTC, heights are metres',
    body: 'Convert to local time and to feet only when formatting a response.',
  },
  {
    kind: 'skill',
    title: 'Add a tide station',
    body: 'Put its harmonic constants in `stations/<id>.json`, run `make verify`, and compare a week of predictions with the gauge.',
  },
  {
    kind: 'memory',
    title: 'Some days have three tides',
    body: 'A lunar day lasts 24 h 50 min, so a test must not expect four turning points on every date.',
  },
  {
    kind: 'decision',
    title: 'Predictions are cached for a day',
    body: 'The API caches predictions by station and date. Surge warnings bypass the cache, as they change hourly.',
  },
  {
    kind: 'plan',
    status: 'in_progress',
    title: 'Calendar export',
    body: '- [x] Choose the address of a station’s calendar\n- [ ] Write high and low water as events',
  },
];

/**
 * Each key becomes the `lane` of one activity row and its value the `entry`. The table takes any
 * record as an entry, so a misspelt field here is not caught when the row is written.
 */
const SHOP_ACTIVITY = {
  work_in_flight: {
    state: 'open',
    number: 214,
    title: 'Refund single order lines',
    author_login: 'mira',
    head_ref: 'partial-refunds',
    match: 'similarity',
    similarity: 0.62,
    repo_full_name: 'harbor/shop',
    age_days: 2,
  },
  concurrent_work: {
    same_user: false,
    session_short: '7f3a9c',
    agent_kind: 'codex',
    minutes_ago: 6,
    task: 'Speed up the tax lookup in checkout',
  },
};

/**
 * Meant for a store without users, which openStore checks first. A second run would replace the
 * user, the account and the projects, whose ids are fixed, but would add the documents and
 * activity again, as those get a new id each time. The outer transaction also covers the nested
 * ones of addDocument, so an error anywhere undoes all of it.
 */
export function addDemoAccount(store: Store): void {
  store.transaction(() => {
    store.put('users', {
      id: demo.userId,
      subject: demo.subject,
      email: demo.email,
      display_name: demo.accountName,
      default_account_id: demo.accountId,
    });
    // No members are given, because the table's default already makes the demo user the owner.
    // With another user id above, accountsOf would not find this account for that user.
    store.put('accounts', { id: demo.accountId, name: demo.accountName, kind: 'personal', tier: 'pro' });
    addProject(store, shop, SHOP_DOCUMENTS);
    addProject(store, tides, TIDES_DOCUMENTS);
    for (const [lane, entry] of Object.entries(SHOP_ACTIVITY)) {
      store.put('activity', { project_id: shop.id, lane, entry });
    }
  });
}

function addProject(store: Store, project: (typeof demo.projects)[number], documents: NewRow<'documents'>[]): void {
  store.put('projects', { id: project.id, name: project.name, git_remote: project.remote });
  for (const document of documents) {
    // Each run of characters other than letters, digits and underscores becomes one hyphen: the
    // memory "Times are UTC, heights are metres" gets
    // `memory/times-are-utc-heights-are-metres.md`, with a single hyphen for the comma and space.
    const path = `${document.kind}/${document.title.toLowerCase().replace(/\W+/g, '-')}.md`;
    // Goes through addDocument rather than a plain put, so that each document also has its row in
    // `versions`, number 1 by default; versionIdOf looks for that row.
    addDocument(store, { ...document, path, project_id: project.id, author_id: demo.userId });
  }
}
