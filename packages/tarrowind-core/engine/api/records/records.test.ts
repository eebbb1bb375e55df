import { buildSettings } from '@tarrowind/shared/build-settings.ts';
import { expect, test } from 'vitest';
import { SOME_DIGEST, SOME_ID, uploadRequest } from '../testing/file-records.ts';
import { FeedSource } from './feeds.ts';
import { FileUploadRequest } from './files.ts';
import { ShareLinkCommand } from './share-links.ts';
import { TaskFile, TaskFiles } from './task-files.ts';
import { isWorkflowPageUrl } from './workflow-pages.ts';

test('an upload request gets its defaults and keeps the rules of an original', () => {
  expect(FileUploadRequest.parse(uploadRequest)).toEqual({
    ...uploadRequest,
    mime_type: '',
    title: '',
    license: null,
    purpose: 'artifact',
    role: 'reference',
    provenance: { client: 'api' },
  });
  const home = { ...uploadRequest.home, scope: 'project' };
  expect(() => FileUploadRequest.parse({ ...uploadRequest, home })).toThrow('only a project home has a project ID');
  expect(() => FileUploadRequest.parse({ ...uploadRequest, more: 1 })).toThrow('more');
});

test('a share link lasts a day, a week unless said, or a month', () => {
  expect(ShareLinkCommand.parse({ action: 'create' })).toMatchObject({ expires_in_days: 7, embedded_resource_ids: [] });
  expect(ShareLinkCommand.safeParse({ action: 'create', expires_in_days: 2 }).success).toBe(false);
});

const file = { id: SOME_ID, name: 'Plan v2.md', title: 'Plan', content: 'x', sha256: SOME_DIGEST, bytes: 4000 };

test.each([{ name: '.env.md' }, { name: 'notes.pdf' }, { name: 'a/b.md' }, { content: 'é'.repeat(8001) }])(
  'task file %# is refused',
  (change) => expect(TaskFile.safeParse({ ...file, ...change }).success).toBe(false),
);

test('task files are at most four, of 16,000 bytes together', () => {
  const sized = (...sizes: number[]) => TaskFiles.parse(sizes.map((bytes) => ({ ...file, bytes })));
  expect(sized(4000, 4000, 4000, 4000)).toHaveLength(4);
  expect(() => sized(4000, 4000, 4000, 4001)).toThrow('Task files must fit the original protected result');
  expect(() => sized(1, 1, 1, 1, 1)).toThrow('Task files must fit the original protected result');
});

test("only the project's own work page in the web app counts", () => {
  const page = `${buildSettings.webAppUrl}/app/a/projects/p/work`;
  const others = [
    `${page}/`,
    `blob:${page}`,
    page.replace('//', '//user@'),
    page.replace('/app/', '.evil/app/'),
    'work',
  ];
  expect([`${page}?tab=1`, ...others].filter((url) => isWorkflowPageUrl(url, 'a', 'p'))).toEqual([`${page}?tab=1`]);
});

test.each(['http://news.example', 'https://me:pw@news.example', 'https://news.example/#top', 'news'])(
  '%s is no feed source',
  (url) => {
    const source = { label: 'News', category: 'official' };
    expect(FeedSource.safeParse({ ...source, url: 'https://news.example/feed' }).success).toBe(true);
    expect(() => FeedSource.parse({ ...source, url })).toThrow('Use a public HTTPS feed URL');
  },
);
