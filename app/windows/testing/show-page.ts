/** A built page in real Chromium, served and bridged as the desktop layer does it, with a fake bridge for a shell. */
import { existsSync } from 'node:fs';
import { tmpdir } from 'node:os';
import type { Size } from '@tarrowind/platform/desktop/desktop-platform.ts';
import {
  BINDING,
  bridgeScript,
  deliveryOf,
  type PageMessage,
  type PageRequest,
} from '@tarrowind/platform/desktop/windows/bridge-script.ts';
import { findBrowserProgram } from '@tarrowind/platform/desktop/windows/browser-program.ts';
import { type PageSite, pageAddress, readPageFile } from '@tarrowind/platform/desktop/windows/page-files.ts';
import { type Browser, chromium, type Page } from 'playwright-core';
import { managerContract, onboardingContract, rememberContract, setupContract } from '../bridge/contracts.ts';
import type { Contract } from '../bridge/define.ts';
import { type FakeAnswers, type FakeBridge, fakeBridge } from '../bridge/testing/fake-bridge.ts';
import { bridgeTree, membersOf } from '../bridge/wiring.ts';

const WINDOWS = {
  onboarding: { global: 'tarrowind', contract: onboardingContract, size: { width: 640, height: 640 } },
  setup: { global: 'tarrowind', contract: setupContract, size: { width: 1120, height: 780 } },
  manager: { global: 'tarrowind', contract: managerContract, size: { width: 1120, height: 780 } },
  remember: { global: 'rememberCapture', contract: rememberContract, size: { width: 460, height: 236 } },
};

export type PageName = keyof typeof WINDOWS;
export type PageAnswers<Name extends PageName> = FakeAnswers<(typeof WINDOWS)[Name]['contract']>;

export interface Appearance {
  /** The window's first size unless given. */
  size?: Size;
  scheme?: 'light' | 'dark';
}

export interface PageOptions extends Appearance {
  /** Stops the page's clock at this time before it loads; `page.clock.runFor` moves it. */
  clock?: Date;
  /** Device pixels to a pixel of the page, for sharper pictures. */
  scale?: number;
  /** Another HTML file to show with this window's bridge. */
  file?: string;
}

export interface ShownPage<Name extends PageName> {
  page: Page;
  /** Read at each request, so a test can change an answer as it goes. */
  answers: PageAnswers<Name>;
  calls: FakeBridge<Contract>['calls'];
  /** The arguments of each request of one member so far. */
  callsOf(member: string): unknown[][];
  push(member: string, ...values: unknown[]): Promise<void>;
  /** Uncaught errors, and what the browser refused to load or run. */
  problems: string[];
  /** Takes the bridge away, for a browser that goes on with the same page. */
  disconnect(): Promise<void>;
  /** Saves a PNG. The page keeps the size and scheme. */
  picture(path: string, appearance?: Appearance): Promise<void>;
}

/** Debian's Chromium without the window around each page, which opens a page in three quarters of the time. */
const WINDOWLESS_BROWSER = '/usr/bin/chromium-headless-shell';

const BROWSER_SWITCHES = [
  '--disable-lcd-text',
  // Each page gets a window, and each window would start two more renderers for an address bar that nobody sees.
  // This list replaces the driver's own, hence the rest of it.
  '--disable-features=WebUIOmniboxPopup,WebUIOmniboxAimPopup,SpareRendererForSitePerProcess,PaintHolding,Translate,MediaRouter,OptimizationHints,NetworkTimeServiceQuerying,PreconnectToSearch,AimEnabled',
];

export async function launchBrowser(): Promise<Browser> {
  // The browser outlives the test that starts it, and with it that test's home folder.
  const env = { ...process.env, HOME: tmpdir() };
  const executablePath = existsSync(WINDOWLESS_BROWSER) ? WINDOWLESS_BROWSER : await findBrowserProgram();
  return chromium.launch({ executablePath, env, args: BROWSER_SWITCHES });
}

export async function showPage<Name extends PageName>(
  { browser, folder }: { browser: Pick<Browser, 'newPage'>; folder: string },
  name: Name,
  answers: PageAnswers<Name>,
  options: PageOptions = {},
): Promise<ShownPage<Name>> {
  const { global, contract, size } = WINDOWS[name];
  const page = await browser.newPage({
    viewport: options.size ?? size,
    colorScheme: options.scheme ?? 'light',
    deviceScaleFactor: options.scale ?? 1,
    // A click waits until its target has stopped moving.
    reducedMotion: 'reduce',
    locale: 'en-US',
    timezoneId: 'UTC',
  });
  page.setDefaultTimeout(60_000);
  const problems = watchProblems(page);
  const site = { origin: 'https://pages.tarrowind.invalid', folder };
  await serve(page, site);
  const fake = fakeBridge<Contract>(contract, answers as FakeAnswers<Contract>);
  const { tell, disconnect } = await connectBridge(page, global, contract, fake);
  if (options.clock) await stopClockAt(page, options.clock);
  await page.goto(pageAddress(site, options.file ?? `${name}.html`));

  return {
    page,
    answers,
    problems,
    calls: fake.calls,
    callsOf: (member) => fake.calls.filter((call) => call.member === member).map((call) => call.args),
    push: (member, ...values) => tell({ kind: 'push', member, values }),
    disconnect,
    async picture(path, { size, scheme } = {}) {
      if (size) await page.setViewportSize(size);
      if (scheme) await page.emulateMedia({ colorScheme: scheme });
      await page.screenshot({ path, animations: 'disabled' });
    },
  };
}

/** A page's clock runs until it is paused and can only be paused ahead, so it is first set well back. */
async function stopClockAt(page: Page, time: Date): Promise<void> {
  await page.clock.install({ time: time.getTime() - 3_600_000 });
  await page.clock.pauseAt(time);
}

function watchProblems(page: Page): string[] {
  const problems: string[] = [];
  page.on('pageerror', (error) => problems.push(error.stack ?? error.message));
  page.on('console', (message) => {
    if (message.type() === 'error') problems.push(`${message.text()} (${message.location().url})`);
  });
  return problems;
}

async function serve(page: Page, site: PageSite): Promise<void> {
  await page.route('**', async (route) => {
    const file = await readPageFile(site, route.request().url());
    if (!file) return route.fulfill({ status: 404 });
    const headers = Object.fromEntries(file.headers.map(({ name, value }) => [name, value]));
    return route.fulfill({ headers, body: file.body });
  });
}

/** Gives the page its bridge, and returns the ways to send it a message and to take the bridge away. */
async function connectBridge(page: Page, global: string, contract: Contract, fake: FakeBridge<Contract>) {
  const session = await page.context().newCDPSession(page);
  const members = membersOf(contract);

  let pageContext = 0;
  session.on('Runtime.executionContextCreated', ({ context }) => {
    if (context.auxData?.isDefault) pageContext = context.id;
  });

  async function tell(message: PageMessage): Promise<void> {
    const calls = deliveryOf(message, 'receive', pageContext);
    await Promise.all(calls.map((call) => session.send('Runtime.callFunctionOn', call)));
  }

  async function answer({ id, member, count, values }: PageRequest): Promise<PageMessage> {
    const args = Array.from({ length: count }, (_, index) => values[index]);
    if (members.get(member)?.kind === 'reply') {
      fake.calls.push({ member, args });
      return { kind: 'answer', id, value: undefined };
    }
    const request = member.split('.').reduce((group, key) => group[key], Object(fake.bridge));
    try {
      return { kind: 'answer', id, value: await request(...args) };
    } catch (error) {
      return { kind: 'failure', id, message: (error as Error).message };
    }
  }

  // An answer may come after the page has closed.
  session.on('Runtime.bindingCalled', async ({ payload }) => tell(await answer(JSON.parse(payload))).catch(() => {}));
  await session.send('Page.enable');
  await session.send('Runtime.enable');
  await session.send('Runtime.addBinding', { name: BINDING });
  const source = bridgeScript(global, bridgeTree(contract), 'receive');
  await session.send('Page.addScriptToEvaluateOnNewDocument', { source });
  return { tell, disconnect: () => session.detach() };
}
