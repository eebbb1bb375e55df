/** The app on Linux, but told that it runs on another system, with a browser and agents where that one has them. */
import { cpSync, mkdirSync, readFileSync, symlinkSync } from 'node:fs';
import { homedir, tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { findBrowserProgram } from '@tarrowind/platform/desktop/windows/browser-program.ts';
import { writeFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import { temporaryFolder } from '@tarrowind/shared/testing/temporary-folder.ts';
import { withWindowsAgents } from '@tarrowind/stand-ins/agents/homes/windows-agents.ts';
import { startStandIn } from '@tarrowind/stand-ins/service/testing/start-stand-in.ts';
import { expect, onTestFinished, test } from 'vitest';
import { builtAlteredMain } from '../../app/testing/built-app.ts';
import { launchApp } from '../../app/testing/launch-app.ts';
import { agentRow, installInSetup, press } from '../../app/testing/user-steps.ts';
import { builtPages } from '../../app/windows/testing/built-pages.ts';
import { packRuntime } from '../../scripts/pack-runtime.ts';
import { strayFailures } from './testing/journey.ts';

/**
 * Given to the setup window, where installing the plugin goes through the pretended system's
 * programs.
 */
const STEP_MS = 90_000;

/** As on Windows, where a ";" parts the folders; the rest is for the system that really runs the programs. */
const windowsVariables = () => ({
  ...withWindowsAgents({ PATH: `:${process.env.PATH}` }, homedir()),
  PROGRAMFILES: join(homedir(), 'Programs'),
  TEMP: tmpdir(),
  SystemRoot: temporaryFolder(),
  VEXTAL_TARROWIND_SOCKET: join(temporaryFolder(), 'pipe'),
});

// Each row gives the platform to pretend, the name of the Node program there, the place of the
// browser below the home, and further variables. The variables come from a function so that the
// home and temporary folders are asked for while the test runs.
test.runIf(process.platform === 'linux').each([
  ['darwin', 'node', 'Applications/Chromium.app/Contents/MacOS/Chromium', () => ({})],
  ['win32', 'node.exe', 'Programs/Google/Chrome/Application/chrome.exe', windowsVariables],
])('on %s the window opens, and the plugin gets into an agent', async (platform, node, browser, variables) => {
  await (await startStandIn()).signIn();
  const packed = await packRuntime();
  const runtimeBundle = temporaryFolder();
  // The program is still the one for Linux, under the name that the pretended system uses, because
  // it really has to run here.
  cpSync(join(packed, 'node'), join(runtimeBundle, node));
  const manifest = JSON.parse(readFileSync(join(packed, 'manifest.json'), 'utf8'));
  // The platform comes after the spread and so replaces the one in the packed manifest; the other
  // entries stay.
  writeFiles(runtimeBundle, { 'manifest.json': JSON.stringify({ ...manifest, platform }) });
  // A link does not create the folders above it, so they are made first.
  mkdirSync(dirname(join(homedir(), browser)), { recursive: true });
  symlinkSync(await findBrowserProgram(), join(homedir(), browser));

  const pages = await builtPages('onboarding.html', 'setup.html', 'manager.html', 'remember.html');
  // The pretence is loaded with --import, which runs a module before the program's own code. It is
  // appended to the options already set, so those stay in force, and it comes after the spread, so
  // that a row's variables cannot displace it.
  const app = launchApp({
    home: homedir(),
    installation: { pages, runtimeBundle },
    alteredMain: await builtAlteredMain(),
    env: {
      ...variables(),
      PRETENDED_PLATFORM: platform,
      NODE_OPTIONS: `${process.env.NODE_OPTIONS ?? ''} --import=${import.meta.resolve('./testing/other-system.ts')}`,
    },
  });
  onTestFinished(() => app.stop());
  await press(await app.desktop.page('onboarding.html'), 'Continue setup');
  const setup = await app.desktop.page('setup.html');
  // Set before the installation starts, since it applies to waits that begin later.
  setup.setDefaultTimeout(STEP_MS);
  await installInSetup(setup, 'Claude Code');
  await agentRow(setup, 'Claude Code').getByText('Installed · ').waitFor();
  expect(strayFailures(app)).toEqual([]);
});
