/*
 * Runs two launchers for real, each against fakes of what it would start. The first is copied into
 * a temporary folder tree, where `node` is a small script that writes down its process id,
 * thread-pool size and arguments. The second is evaluated in a VM context that offers the few
 * Windows objects it uses and records the command line. Both tests check that the argument is
 * passed on and that `UV_THREADPOOL_SIZE` agrees with `NODE_VARIABLES`.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { chmodSync, copyFileSync, existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { runInNewContext } from 'node:vm';
import { NODE_VARIABLES } from '@tarrowind/shared/processes/own-variables.ts';
import { writeFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import { temporaryFolder } from '@tarrowind/shared/testing/temporary-folder.ts';
import { expect, test } from 'vitest';

test.each([
  ['becomes the app', undefined, true],
  ['ends after a click on macOS, so that the next click is a start too', 'application.example.1.2', false],
])('the launcher %s', async (_, XPC_SERVICE_NAME, becomesApp) => {
  // The space is on purpose: a path that the launcher leaves unquoted breaks apart here.
  const root = join(temporaryFolder(), 'my apps');
  const [node, launcher] = [join(root, 'node_modules/.bin/node'), join(root, 'app/bin/tarrowind')];
  // The fake writes to `.part` and then renames it, so `.ran` appears with its whole line and the
  // poll below can't read half of it. `$$` is the script's own process id.
  writeFiles(root, {
    'app/bin/tarrowind': '',
    'node_modules/.bin/node': '#!/bin/sh\necho "$$ $UV_THREADPOOL_SIZE $*" > "$0.part"\nmv "$0.part" "$0.ran"\n',
  });
  copyFileSync(join(import.meta.dirname, 'tarrowind'), launcher);
  for (const program of [node, launcher]) chmodSync(program, 0o700);

  // `spawn` leaves out variables that are `undefined`, so the first row also removes a value
  // inherited from the test's own surroundings.
  const child = spawn(launcher, ['--an-argument'], { env: { ...process.env, XPC_SERVICE_NAME }, stdio: 'ignore' });
  expect(await once(child, 'exit')).toEqual([0, null]);
  // When the launcher ends without becoming the app, its exit may come before the fake has written
  // anything, hence the poll.
  await expect.poll(() => existsSync(`${node}.ran`)).toBe(true);
  const [pid, threads, ...args] = readFileSync(`${node}.ran`, 'utf8').trim().split(' ');
  // An equal id means that the launcher's process was replaced, not that it started a child.
  expect(Number(pid) === child.pid).toBe(becomesApp);
  expect(threads).toBe(NODE_VARIABLES.UV_THREADPOOL_SIZE);
  expect(args.at(-1)).toBe('--an-argument');
});

test('the launcher of Windows starts the Node that the dependencies bring there', () => {
  let command = '';
  const variables = new Map();
  // Only its own language can assign to what a call returns.
  const script = readFileSync(join(import.meta.dirname, 'tarrowind.jscript'), 'utf8');
  // Turns `x.Item(name) = value;` into `x.set(name, value);`, which the Map understands. Without a
  // `g` flag, only the first such assignment is rewritten.
  runInNewContext(script.replace(/Item\((.+)\) = (.+);/, 'set($1, $2);'), {
    WScript: {
      ScriptFullName: String.raw`C:\my apps\app\bin\tarrowind.jscript`,
      Arguments: { length: 1, Item: () => '--an-argument' },
    },
    ActiveXObject: class {
      Environment = () => variables;
      Run = (line: string) => {
        command = line;
      };
    },
  });
  const { packages } = JSON.parse(readFileSync(join(import.meta.dirname, '../../package-lock.json'), 'utf8'));
  const name = 'node_modules/node-win32-x64';
  // The path inside the package comes from the lock file, so the test follows the dependency when
  // its layout changes.
  const program = `C:/my apps/${name}/${packages[name].bin.node}`.replaceAll('/', '\\');
  expect(command).toMatch(/^"[^"]+" .+ "C:\\my apps\\build\\app\\main\.js" "--an-argument"$/);
  expect(command.split('"')[1]).toBe(program);
  expect(variables.get('UV_THREADPOOL_SIZE')).toBe(NODE_VARIABLES.UV_THREADPOOL_SIZE);
});
