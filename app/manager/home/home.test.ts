import type { ProjectCatalog } from '@tarrowind/shared/app-records/projects.ts';
import { expect, test } from 'vitest';
import { EVERY_VIEW, openWindow } from '../testing/open-window.ts';
import { catalogOf, folder } from '../testing/records.ts';
import { offline } from '../testing/usual-answers.ts';

test('a load under way is no failure, and "Refresh" recovers from one that is', async () => {
  const first = Promise.withResolvers<ProjectCatalog>();
  const { page, answers, button, callsOf } = await openWindow({ getProjectCatalog: () => first.promise });
  await page.getByText('Checking linked projects…').waitFor();
  expect(await page.getByText('Not confirmed').count()).toBe(0);
  first.reject(new Error('No engine'));
  await page.getByText('Not confirmed').waitFor();

  answers.getProjectCatalog = () => catalogOf(folder('Harbor', '<b>Shop</b>'));
  await button('Refresh').click();
  await page.getByRole('listitem').filter({ hasText: '<b>Shop</b>Harbor1 linked folder' }).waitFor();
  expect(callsOf('getPrivateMode')).toHaveLength(2);
  expect(await page.getByRole('main').textContent()).not.toContain('Checking');
});

test('an answer that a refresh has overtaken is dropped', async () => {
  const slow = Promise.withResolvers<ProjectCatalog>();
  const { page, answers, button, callsOf } = await openWindow({
    getProjectCatalog: () => slow.promise,
    openSetup: offline,
  });
  await expect.poll(() => callsOf('getProjectCatalog')).toHaveLength(1);
  answers.getProjectCatalog = () => catalogOf();
  await button('Refresh').click();
  await button('Run setup again').waitFor();

  slow.resolve(catalogOf(folder('Harbor', 'Unlinked since')));
  await button('Run setup again').click();
  await page.getByRole('alert').waitFor();
  expect(await page.getByText('Unlinked since').count()).toBe(0);
});

test('with every view there, each button leads to the one that can act', async () => {
  const catalog = catalogOf(folder('Harbor', 'Shop', { hazard: 'warn' }));
  const { page, push, show, title } = await openWindow({ getProjectCatalog: () => catalog }, EVERY_VIEW);
  await push('onAppUpdateState', { phase: 'ready' });
  await push('onMemoryState', { managed: true, drift: { dirs: [] } });
  const ways: [RegExp, string][] = [
    [/^Open agents/, 'nativeAgents'],
    [/^Add project/, 'projects'],
    [/^Connections/, 'integrations'],
    [/^Review projects/, 'projects'],
    [/^Review memory/, 'memory'],
    [/^View update/, 'updates'],
    [/^View projects/, 'projects'],
    [/^Linked folders 1 folder/, 'projects'],
    [/^App connections Check connections/, 'integrations'],
    [/^Memory management Vextal/, 'memory'],
  ];
  for (const [name, view] of ways) {
    await show('dashboard');
    await page.getByRole('main').getByRole('button', { name }).press('Enter');
    expect(await title(), name.source).toBe(view);
  }
  expect(await page.locator('output').textContent()).toBe('vextal:agents-opened() vextal:link-folder()');
});
