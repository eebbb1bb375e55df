import { execFile, execFileSync } from 'node:child_process';
import { chmodSync, existsSync, readFileSync, statSync, symlinkSync, truncateSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { gunzipSync } from 'node:zlib';
import { projectFailures } from '@tarrowind/shared/failures/projects.ts';
import { writeFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import { temporaryFolder } from '@tarrowind/shared/testing/temporary-folder.ts';
import { describe, expect, test } from 'vitest';
import type { ScanJob, ScanPayload, ScanResult } from './records.ts';
import { folderWith } from './testing/scan-files.ts';

function jobFor(root: string): ScanJob {
  const queue = temporaryFolder();
  return {
    root,
    sourceId: 'source',
    projectId: 'project',
    displayName: 'Shop',
    payloadFile: join(queue, 'payload.json.gz'),
    resultFile: join(queue, 'result.json'),
    trigger: 'manual',
    tarrowindVersion: '1.2.3',
    git: { sha: null, branch: 'main' },
  };
}

function runWorker(job: ScanJob, env: NodeJS.ProcessEnv = {}) {
  const jobFile = join(temporaryFolder(), 'job.json');
  writeFileSync(jobFile, JSON.stringify(job));
  return new Promise<{ code: unknown; stdout: string; stderr: string }>((resolve) => {
    const args = [join(import.meta.dirname, 'main.ts'), jobFile];
    execFile(process.execPath, args, { env: { ...process.env, ...env }, timeout: 25_000 }, (error, stdout, stderr) =>
      resolve({ code: error ? (error.code ?? error.signal) : 0, stdout, stderr }),
    );
  });
}

/** Has a worker run this before anything else. */
const preloading = (script: string) => ({
  NODE_OPTIONS: `--import=${join(folderWith({ 'preload.mjs': script }), 'preload.mjs')}`,
});

/** Has it do this to each compiler that it has just started. */
const withCompiler = (script: string) =>
  preloading(`
    import child from 'node:child_process';
    import { readFileSync } from 'node:fs';
    const { spawn } = child;
    child.spawn = (...values) => {
      const compiler = spawn(...values);
      ${script}
      return compiler;
    };`);

const payloadText = (job: ScanJob) => gunzipSync(readFileSync(job.payloadFile)).toString();
const payloadOf = (job: ScanJob): ScanPayload => JSON.parse(payloadText(job));
const resultOf = (job: ScanJob): ScanResult => JSON.parse(readFileSync(job.resultFile, 'utf8'));

test('the service gets the shape of a folder and none of its text; the app gets its documents', async () => {
  const job = jobFor(
    folderWith({
      'README.md': '# Shop\n\nMARKER   in the readme',
      'Contract.md': 'MARKER',
      'docs/contract.md': 'MARKER',
      'package.json': '{"description": "MARKER"}',
      'src/pay.ts':
        '// MARKER\nexport function pay() { return [total("MARKER"), Buffer.from("MARKER")]; }\nfunction total(_: string) {}',
      'schema.sql': "-- MARKER\nCREATE TABLE orders (note text DEFAULT 'MARKER');",
    }),
  );
  const { code, stdout, stderr } = await runWorker(job);
  expect([code, stderr]).toEqual([0, '']);
  expect(
    stdout
      .trimEnd()
      .split('\n')
      .map((line) => JSON.parse(line).phase),
  ).toEqual(['discovering', 'analyzing', 'preparing', 'uploading']);

  expect(payloadText(job)).not.toMatch(new RegExp(`MARKER|${job.root}`));
  expect(payloadOf(job)).toMatchObject({
    projectId: 'project',
    source_id: 'source',
    manifest: { components: [{ slug: 'root', purpose: 'root' }], functions: [{ name: 'pay', excerpt: '' }] },
    componentFacts: [{ status: 'analyzed', facts: { calls: [{ calleeFile: 'src/pay.ts', calleeName: 'total' }] } }],
    scan_meta: { commit_sha: null, branch: 'main', tool: 'vextal-tarrowind', trigger: 'manual' },
  });
  expect(resultOf(job)).toMatchObject({
    components: 1,
    functions: 1,
    nodes: 2,
    documents: [{ path: 'README.md', size: 30, preview: '# Shop MARKER in the readme' }, { path: 'docs/contract.md' }],
  });
  expect([job.payloadFile, job.resultFile].map((file) => statSync(file).mode & 0o777)).toEqual([0o600, 0o600]);
});

test('strings that are no names, and all that lies outside the folder, stay on this computer', async () => {
  const outside = folderWith({ 'MARKER/lib.ts': 'export function MARKER() {}' });
  const root = folderWith({
    'web/package.json': '{}',
    'web/tsconfig.json': JSON.stringify({ compilerOptions: { paths: { lib: [join(outside, 'MARKER/lib.ts')] } } }),
    'web/a.ts': `import { MARKER as a } from 'lib'; import { MARKER as b } from './linked/lib';
      import '/home/MARKER/a.js'; import 'C:/MARKER/a.js'; import 'file:///MARKER.js'; import 'data:,MARKER';
      import 'https://ann:MARKER@host/a.js?token=MARKER';
      function work(db, mail) {
        a(); b(); globalThis.Buffer.from('MARKER'); SecretKey.from('MARKER'); mail.from('MARKER@host');
        db.rpc('https://host/MARKER'); db.from('order lines'); Client.from('orders').select();
      }
      const keyed = { [/* MARKER */ hash('MARKER')]() { work(); } };`,
    'api/Api.csproj': '',
    'api/A.cs': `using System./* MARKER */IO;
      class A { void Run() { bus.CreateSender(name, "Endpoint=sb://host;Key=MARKER"); bus.CreateSender("shop/paid"); } }`,
    'jobs/requirements.txt': '',
    'jobs/run.py': 'def run():\n  """Update the prices from MARKER."""',
  });
  symlinkSync(join(outside, 'MARKER'), join(root, 'web/linked'));

  const job = jobFor(root);
  expect(await runWorker(job, { POLYGLOT_GRAPH_ENABLED: 'true' })).toMatchObject({ code: 0, stderr: '' });
  expect(payloadText(job)).not.toContain('MARKER');
  expect(payloadOf(job).componentFacts.map(({ facts }) => facts)).toMatchObject([
    { busRefs: [{ topic: 'shop/paid' }] },
    { tableRefs: [] },
    {
      imports: ['lib', './linked/lib', 'https://host/a.js'].map((specifier) => ({ specifier, resolvedFile: null })),
      tableRefs: [{ table: 'order lines' }, { table: 'orders' }],
    },
  ]);
});

test('pipes, huge files and links out of the folder are passed over', async () => {
  const outside = folderWith({
    'secret.ts': 'export function leaked() { leaked2(); }\nfunction leaked2() {}',
    'notes.md': 'leaked',
  });
  const root = folderWith({
    'tsconfig.json': '{}',
    'huge.ts': 'export function leaked() {}',
    'main.ts':
      "import './pipe';\nimport './huge';\nimport './zero';\nexport function main() { step(); }\nfunction step() {}",
  });
  execFileSync('mkfifo', [join(root, 'pipe.ts'), join(root, 'pipe.sql'), join(root, 'README.md')]);
  truncateSync(join(root, 'huge.ts'), 3 * 2 ** 30);
  symlinkSync('/dev/zero', join(root, 'zero.ts'));
  symlinkSync(join(outside, 'secret.ts'), join(root, 'link.ts'));
  symlinkSync(outside, join(root, 'docs'));
  symlinkSync('.', join(root, 'loop'));

  const job = jobFor(root);
  expect(await runWorker(job)).toMatchObject({ code: 0, stderr: '' });
  expect(payloadOf(job).componentFacts[0]?.facts?.calls).toMatchObject([{ callerName: 'main', calleeName: 'step' }]);
  expect(payloadText(job)).not.toContain('leaked');
  expect(resultOf(job).documents).toEqual([]);
});

test('a payload that spells out the folder is not written', async () => {
  const job = jobFor(temporaryFolder());
  writeFiles(job.root, { 'a.ts': `import '${job.root}/b.ts';` });
  expect(await runWorker(job)).toMatchObject({
    code: 1,
    stderr: expect.stringContaining('contained an absolute source path'),
  });
  expect([job.payloadFile, job.resultFile].filter(existsSync)).toEqual([]);
});

test('an empty folder is a scan; a missing one, or a payload that is there already, is a failure', async () => {
  const job = jobFor(temporaryFolder());
  expect((await runWorker(job)).code).toBe(0);
  expect(resultOf(job)).toMatchObject({ components: 0, functions: 0, nodes: 0, documents: [] });
  expect(await runWorker(job)).toMatchObject({ code: 1, stderr: expect.stringContaining('EEXIST') });
  expect(await runWorker(jobFor(join(job.root, 'gone')))).toMatchObject({
    code: 1,
    stderr: expect.stringContaining('ENOENT'),
  });
});

test('a broken grammar costs its own components only', async () => {
  const job = jobFor(
    folderWith({
      'api/Api.csproj': '',
      'api/A.cs': 'class A { void Run() {} }',
      'jobs/requirements.txt': '',
      'jobs/run.py': 'import os',
    }),
  );
  const env = { POLYGLOT_GRAPH_ENABLED: 'true', VEXTAL_WASM_DIR: folderWith({ 'tree-sitter-c_sharp.wasm': 'broken' }) };
  const { code, stderr } = await runWorker(job, env);
  expect([code, stderr]).toEqual([
    0,
    expect.stringMatching(/^\[run-scan\] analyzer \(tree-sitter-csharp\) failed for api: /),
  ]);
  expect(payloadOf(job).componentFacts.map(({ status }) => status)).toEqual(['empty', 'analyzed']);
});

test('a scan whose folder was away for a moment leaves nothing to send', async () => {
  const job = jobFor(folderWith({ 'go.mod': '', 'a.go': '', 'b.go': '' }));
  const away = preloading(`
    import fs from 'node:fs';
    import { syncBuiltinESMExports } from 'node:module';
    const { existsSync, readFileSync, renameSync } = fs;
    const root = ${JSON.stringify(job.root)};
    fs.readFileSync = (path, ...rest) => {
      if (String(path).endsWith('a.go')) renameSync(root, root + '-away');
      return readFileSync(path, ...rest);
    };
    fs.existsSync = (path) => existsSync(path) || (path === root && renameSync(root + '-away', root));
    syncBuiltinESMExports();`);
  const { code, stdout } = await runWorker(job, away);
  expect([code, existsSync(job.root), existsSync(job.payloadFile)]).toEqual([1, true, false]);
  expect(stdout).toContain(projectFailures.movedInScan);
});

describe('when memory runs out', () => {
  const score = '/proc/self/oom_score_adj';

  test.runIf(existsSync(score))('the compiler is ended before the tabs of a browser, which ask for 300', async () => {
    const job = jobFor(folderWith({ 'a.ts': '' }));
    const telling = withCompiler("process.stderr.write(readFileSync('/proc/' + compiler.pid + '/oom_score_adj'));");
    expect(await runWorker(job, telling)).toMatchObject({ code: 0, stderr: '1000\n' });
  });

  test.runIf(existsSync(score))(
    'systemd is first told that the scan is no part of the app, or it would end both',
    async () => {
      const tools = folderWith({ busctl: '' });
      const [busctl, called] = [join(tools, 'busctl'), join(tools, 'called')];
      writeFileSync(busctl, `#!/bin/sh\necho $PPID $(cat /proc/$PPID/oom_score_adj) $* > ${called}; exit 1`);
      chmodSync(busctl, 0o755);
      const { code } = await runWorker(jobFor(folderWith({})), { PATH: `${tools}:${process.env.PATH}` });
      const [, pid, before] = /^(\d+) (-?\d+) --user call .* PIDs au 1 \1 /.exec(readFileSync(called, 'utf8')) ?? [];
      expect([code, pid, before]).toEqual([0, expect.any(String), readFileSync(score, 'utf8').trim()]);
    },
  );

  test('a scan that may not ask for that runs all the same', async () => {
    const job = jobFor(folderWith({ 'a.ts': '' }));
    const refusal = preloading(`
      import fs from 'node:fs/promises';
      import { syncBuiltinESMExports } from 'node:module';
      const { open } = fs;
      fs.open = async (path, ...rest) => (path === '${score}' ? Promise.reject(new Error('EROFS')) : open(path, ...rest));
      syncBuiltinESMExports();`);
    expect(await runWorker(job, refusal)).toMatchObject({ code: 0, stderr: '' });
  });

  test('code that the compiler was ended over is not told as none', async () => {
    const packages = { 'docs/package.json': '{}', 'web/package.json': '{}', 'web/a.ts': 'export function a() {}' };
    const job = jobFor(folderWith({ 'tsconfig.json': '{}', ...packages }));
    const { code, stderr } = await runWorker(job, withCompiler("compiler.kill('SIGKILL');"));
    expect([code, stderr]).toEqual([
      0,
      expect.stringMatching(/^\[run-scan\] analyzer \(typescript\) failed for web: .*\n$/),
    ]);
    expect(payloadOf(job).componentFacts.map(({ slug, status }) => [slug, status])).toEqual([
      ['docs', 'empty'],
      ['web', 'partial'],
    ]);
  });
});
