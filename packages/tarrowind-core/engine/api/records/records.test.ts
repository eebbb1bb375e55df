import { buildSettings } from '@tarrowind/shared/build-settings.ts';
import { expect, test } from 'vitest';
import type { ZodType } from 'zod';
import { SOME_DIGEST, SOME_ID, uploadRequest } from '../testing/file-records.ts';
import { FeatureLinkScanResult, FeatureSettings, FeatureSummary } from './features.ts';
import { FileUploadRequest } from './files.ts';
import { SharedResourceView, ShareLinkCommand, ShareLinkList } from './share-links.ts';
import { TaskFile, TaskFiles } from './task-files.ts';
import { isWorkflowPageUrl, WorkflowPageSnapshot } from './workflow-pages.ts';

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

const times = <T>(count: number, item: T) => Array.from({ length: count }, () => item);

const control = { role: 'button', label: 'Save', disabled: false, x: -1.5, y: 0, width: 0, height: 20 };
const page = { url: 'https://a.example/', title: '', width: 1, height: 10_000, text: '', controls: times(80, control) };
const snapshot = {
  kind: 'native_workflow_page',
  version: 1,
  accountId: SOME_ID,
  projectId: SOME_ID,
  runId: SOME_ID,
  handoffId: SOME_ID,
  stepId: 'look',
  observedAt: 1,
  page,
};
const link = {
  id: SOME_ID,
  created_at: 'then',
  expires_at: 'later',
  revoked_at: null,
  pinned_version_id: null,
  embedded_resource_ids: times(50, SOME_ID),
  embedded_resource_versions: { [SOME_ID]: SOME_ID },
};
const locator = { bucket: 'thought-resource-originals', path: 'a', original_filename: null };
const suggestion = { work_item_id: SOME_ID, feature_id: SOME_ID, method: 'handoff', confidence: 1 };

/** A sound record at its limits, whether it takes unknown keys, and changes that each spoil it. */
test.each<{ name: string; schema: ZodType; sound: object; open: boolean; spoilt: object[] }>([
  {
    name: 'a page snapshot',
    schema: WorkflowPageSnapshot,
    sound: snapshot,
    open: false,
    spoilt: [
      { observedAt: 0 },
      { page: { ...page, controls: times(81, control) } },
      { page: { ...page, controls: [{ ...control, x: Infinity }] } },
      { page: { ...page, title: '😀'.repeat(121) } },
      { page: { ...page, url: 'work' } },
    ],
  },
  {
    name: 'a list of share links',
    schema: ShareLinkList,
    sound: { version: 1, resource_id: SOME_ID, token: null, links: [link] },
    open: true,
    spoilt: [
      { links: [{ ...link, embedded_resource_ids: times(51, SOME_ID) }] },
      { links: [{ ...link, embedded_resource_versions: { name: SOME_ID } }] },
    ],
  },
  {
    name: 'a shared resource',
    schema: SharedResourceView,
    sound: {
      resource: { id: SOME_ID, title: '', kind: 'file', mime_type: '', byte_size: 0 },
      version_id: SOME_ID,
      content: null,
      storage_locator: locator,
    },
    open: true,
    spoilt: [{ content: 'x'.repeat(1_048_577) }, { storage_locator: { ...locator, bucket: 'other' } }],
  },
  {
    name: 'a feature summary',
    schema: FeatureSummary,
    sound: { overview: 'x'.repeat(1200), why: '', how_it_works: '' },
    open: false,
    spoilt: [{ why: 'x'.repeat(1201) }],
  },
  {
    name: 'a scan for feature links',
    schema: FeatureLinkScanResult,
    sound: { scanned: 200, linked: 0, suggestions: times(200, suggestion), next_cursor: null },
    open: true,
    spoilt: [{ scanned: 201 }, { linked: 0.5 }, { suggestions: [{ ...suggestion, confidence: 1.01 }] }],
  },
  {
    name: 'the settings of features',
    schema: FeatureSettings,
    sound: { mode: 'assist', source: 'feryl', noun: 'highlight', project_kind: null, context_mode: 'always' },
    open: true,
    spoilt: [{ project_kind: undefined }, { context_mode: 'suggest' }],
  },
])('$name keeps its limits', ({ schema, sound, open, spoilt }) => {
  const accepts = (change: object) => schema.safeParse({ ...sound, ...change }).success;
  expect(schema.parse(sound)).toMatchObject(sound);
  expect(accepts({ more: 1 })).toBe(open);
  expect(spoilt.filter(accepts)).toEqual([]);
});
