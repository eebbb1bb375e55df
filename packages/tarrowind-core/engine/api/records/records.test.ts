import { buildSettings } from '@tarrowind/shared/build-settings.ts';
import { describeRecord } from '@tarrowind/shared/contracts/testing/cases.ts';
import { expect, test } from 'vitest';
import { SOME_DIGEST, SOME_ID, uploadRequest } from '../testing/file-records.ts';
import { FileUploadRequest } from './files.ts';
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

describeRecord('WorkflowPageSnapshot', WorkflowPageSnapshot, snapshot, [
  [{ observedAt: 0 }, 'observedAt: *'],
  [{ 'page.controls': times(81, control) }, 'page.controls: *'],
  [{ 'page.controls.0.x': Infinity }, 'page.controls.0.x: *'],
  [{ 'page.title': '😀'.repeat(121) }, 'page.title: *'],
  [{ 'page.url': 'work' }, 'page.url: *'],
  [{ more: 1 }, '*'],
]);
