/*
 * Checks Home's wording without a window, by feeding made-up catalogs and states through
 * dashboardProjectSummary and the functions of home-texts. Most tests start from facts(), a calm
 * state in which nothing needs attention, and change only what they are about. Tiles are picked by
 * position, so the order folders, connections, memory is part of what is tested.
 */
import type { ProjectCatalog } from '@tarrowind/shared/app-records/projects.ts';
import { NEVER_SEEN } from '@tarrowind/shared/app-records/workspaces.ts';
import { appFailures } from '@tarrowind/shared/failures/app.ts';
import { accountsUnread } from '@tarrowind/shared/failures/projects.ts';
import { expect, test } from 'vitest';
import { catalogOf, folder } from '../testing/records.ts';
import { dashboardTiles, type HomeFacts, projectList, recommendations } from './home-texts.ts';
import { dashboardProjectSummary } from './project-summary.ts';

/**
 * The default summary comes from an empty but readable catalog, so it is not unavailable. Changes
 * are spread last and replace whole fields.
 */
function facts(changes: Partial<HomeFacts>): HomeFacts {
  const summary = dashboardProjectSummary(catalogOf());
  return { summary, statuses: [], inventory: 'ready', memory: null, update: null, ...changes };
}

const hazardous = catalogOf(folder('Harbor', 'Shop', { hazard: 'warn' }));

// Shop has three checkouts, but /shop-fix belongs to /shop, so they count as two folders. With
// Zine's one, the tile says 3. Gone and Never opened have no folder that counts and drop out
// entirely. Only /admin carries a hazard, hence one to attend to.
test('only folders that are on the disk and in use count, a worktree with its owner', () => {
  const summary = dashboardProjectSummary(
    catalogOf(
      folder('Harbor', 'Shop', { root: '/shop' }),
      folder('Harbor', 'Shop', { root: '/shop-fix', owner_root: '/shop', git_topology: 'worktree' }),
      folder('Harbor', 'Shop', { root: '/admin', hazard: 'warn' }),
      folder('Harbor', 'Gone', { root_exists: false }),
      folder('Harbor', 'Never opened', { last_seen_at: NEVER_SEEN }),
      folder('Personal', 'Zine'),
    ),
  );
  expect(summary).toMatchObject({
    projects: [
      { name: 'Zine', accountName: 'Personal', folderCount: 1 },
      { name: 'Shop', accountName: 'Harbor', folderCount: 2 },
    ],
    attentionCount: 1,
    unavailable: false,
  });
  expect(dashboardTiles(facts({ summary }))[0]?.value).toBe('3 folders');
});

/**
 * Spread over the hazardous catalog, this empties the accounts but leaves the workspace with its
 * hazard. The last case thus has something to attend to, and proves that an unavailable summary
 * holds that recommendation back.
 */
const outage = { accounts: [], catalogError: appFailures.outage };
// The three cases fail in different ways: no catalog, one without workspaces, and a well-formed
// one that carries an error.
test.each([null, { accounts: [] } as unknown as ProjectCatalog, { ...hazardous, ...outage }])(
  'a catalog that cannot be relied on confirms nothing (%#)',
  (catalog) => {
    const summary = dashboardProjectSummary(catalog);
    expect(projectList(summary)).toEqual({ projects: [], line: expect.stringMatching(/^Open Projects/) });
    expect(dashboardTiles(facts({ summary }))[0]?.value).toBe('Not confirmed');
    expect(recommendations(facts({ summary }))).toEqual([]);
  },
);

// A partial failure leaves the list usable but the total in doubt: Shop is still listed, while the
// tile refuses to give a number that may be too low.
test('an account that could not be read hides no projects of the others', () => {
  const catalogError = accountsUnread.of({ accounts: 'Acme' });
  const summary = dashboardProjectSummary({ ...catalogOf(folder('Harbor', 'Shop')), catalogError });
  expect(projectList(summary).projects).toMatchObject([{ name: 'Shop' }]);
  expect(dashboardTiles(facts({ summary }))[0]?.value).toBe('Not confirmed');
});

// Four is the limit itself and must not yet produce the "Showing 4 of 5" footnote; five is the
// first count that is cut.
test.each([
  [4, 4, 'Only projects with a folder on this computer appear here.'],
  [5, 4, 'Showing 4 of 5 linked projects. View Projects for the full list.'],
])('of %i projects it lists %i', (count, listed, footnote) => {
  const catalog = catalogOf(...Array.from({ length: count }, (_, index) => folder('Harbor', `P${index}`)));
  const list = projectList(dashboardProjectSummary(catalog));
  expect([list.projects.length, list.footnote]).toEqual([listed, footnote]);
});

const installed = { detected: true, vextalInstalled: true, applicationPath: '/Applications/One' };
/**
 * An app found by its path alone. It has vextalInstalled set, yet must not raise the "with Vextal"
 * number, which counts detected apps only.
 */
const desktopOnly = { ...installed, detected: false };

// The first case has an installed app but is still loading, so no number may appear yet. In the
// second pair, null for vextalInstalled counts as detected but not as installed. The last status
// has neither detection nor a path and adds to neither count.
test.each<[Partial<HomeFacts>, string, string]>([
  [{ inventory: 'loading', statuses: [installed] }, 'Checking…', 'Vextal integrations in your coding apps'],
  [{ inventory: 'error' }, 'Check connections', 'Vextal integrations in your coding apps'],
  [{ statuses: [installed, { detected: true, vextalInstalled: null }] }, '1 with Vextal', '2 coding apps detected'],
  [
    { statuses: [installed, desktopOnly, { detected: false, vextalInstalled: false }] },
    '1 with Vextal',
    '1 coding apps detected · 1 desktop app found without a command-line connection',
  ],
])('the tile of the connections (%#)', (changes, value, copy) => {
  expect(dashboardTiles(facts(changes))[1]).toMatchObject({ value, copy });
});

// Null means that the state is not known yet, so the tile names no manager.
test('the tile of the memory names who manages it', () => {
  const memories = [{ managed: true, drift: null }, { managed: false, drift: null }, null];
  const values = memories.map((memory) => dashboardTiles(facts({ memory }))[2]?.value);
  expect(values).toEqual(['Vextal', 'Claude Code', 'View memory']);
});

// A download under way asks nothing of the user. The last case makes all four apply at once and so
// fixes their order; the failed verification also replaces the usual update title.
test.each<[Partial<HomeFacts>, string[]]>([
  [{ inventory: 'loading', update: { phase: 'downloading', detail: '' }, memory: { managed: true, drift: null } }, []],
  [{ update: { phase: 'available', detail: '' } }, ['Tarrowind update available']],
  [{ update: { phase: 'ready', detail: '' } }, ['Tarrowind update available']],
  [
    {
      inventory: 'error',
      summary: dashboardProjectSummary(hazardous),
      memory: { managed: false, drift: { kind: 'unmanaged-with-archives', dirs: [] } },
      update: { phase: 'verification-failed', detail: '' },
    },
    [
      'App connections could not be checked',
      'Some project links need review',
      'Memory settings changed',
      'App update could not be verified',
    ],
  ],
])('what needs attention (%#)', (changes, titles) => {
  expect(recommendations(facts(changes)).map((item) => item.title)).toEqual(titles);
});
