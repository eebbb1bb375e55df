/** Whether the window still answers the keyboard while the longest answer that it formats arrives. */
import { homedir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import type { Browser, Page } from 'playwright-core';
import { usualAnswers } from '../../app/manager/testing/usual-answers.ts';
import { builder, statusOf } from '../../app/panels/tasks/testing/records.ts';
import { workspaces } from '../../app/panels/testing/records.ts';
import { sendTask, taskBox } from '../../app/testing/agent-steps.ts';
import { launchBrowser, showPage } from '../../app/windows/testing/show-page.ts';
import { buildPage } from '../../scripts/build-pages.ts';
import type { Figure } from '../figure.ts';
import { fiveRuns, median } from '../measuring/samples.ts';

const PAGE = join(import.meta.dirname, '../../app/panels/task-answer/testing/answer-page.html');
const MANAGER = join(import.meta.dirname, '../../app/pages/manager.html');
const LENGTH = 500_000;
/**
 * Each poll adds 25,000 characters to the text shown before.
 */
const POLLS = 20;
/** On the task screen, whose polls take their real time. */
const REAL_POLLS = 4;

/**
 * Has a heading, a long paragraph, inline code, a list and a code block, so that formatting the
 * answer meets each of these over and over.
 */
const SECTION = `## A finding

${'The limit is checked twice, once when the refund is asked for and once when it is paid out. '.repeat(4)}See \`approve.ts\`.

- It takes the amount **in cents**.
- It no longer rounds.

\`\`\`ts
${'const needsSecondApproval = cents > LIMIT_CENTS;\n'.repeat(4)}\`\`\`

`;
/**
 * `repeat` drops the fraction, and the added 1 makes sure that the text is long enough before it
 * is cut. Were a section 600 characters long, 834.3 would give 834 copies, or 500,400 characters,
 * cut to 500,000.
 */
const ANSWER = SECTION.repeat(LENGTH / SECTION.length + 1).slice(0, LENGTH);

/**
 * Builds both pages once, then takes five runs, each on newly shown pages in one shared browser. A
 * run measures the slowest key with no answer first, which becomes the reference, and then while
 * the answer grows, is formatted, is opened whole and arrives in the task screen.
 */
export async function measure(): Promise<Figure[]> {
  const folder = join(homedir(), 'pages');
  const managerFolder = join(homedir(), 'manager');
  await Promise.all([buildPage(PAGE, folder), buildPage(MANAGER, managerFolder)]);
  const browser = await launchBrowser();
  try {
    const runs = await fiveRuns(async () => {
      const { page } = await showPage({ browser, folder }, 'manager', {}, { file: 'answer-page.html' });
      // Puts the focus in the text box, where the measured keys are typed.
      await page.getByRole('textbox').click();
      // The long text goes to the page once, here, and the handle keeps it there. The calls that
      // follow then carry no text while keys are being timed.
      const steps = await page.evaluateHandle(stepsOf, { text: ANSWER, polls: POLLS });
      const quiet = await slowestKey(page, () => sleep(1_000));
      const growing = await slowestKey(page, () => steps.evaluate(({ grow }) => grow()));
      const formatted = await slowestKey(page, () => steps.evaluate(({ finish }) => finish()));
      // Takes the formatted answer away first. With its heading still there, the wait in `finish`
      // would end at once and the opening would not be measured.
      await page.evaluate(() => showAnswer('', false));
      const opened = await slowestKey(page, () => steps.evaluate(({ finish }) => finish()));
      await page.context().close();
      return { quiet, growing, formatted, opened, inTask: await inTaskScreen(browser, managerFolder) };
    });

    const figure = (name: string, moment: keyof (typeof runs)[0]): Figure => ({
      name: `slowest key press while an answer of 500,000 characters ${name}`,
      runsMs: runs.map((run) => run[moment]) as [number, number, number, number, number],
      reference: { name: 'with no answer', value: median(runs.map(({ quiet }) => quiet)) },
      aim: { ms: 50 },
    });
    return [
      figure('grows', 'growing'),
      figure('is formatted', 'formatted'),
      figure('is opened', 'opened'),
      figure('arrives in the task screen', 'inTask'),
    ];
  } finally {
    await browser.close();
  }
}

/** The whole way: each poll brings all of the answer so far, and the conversation follows its end. */
async function inTaskScreen(browser: Browser, folder: string): Promise<number> {
  let polls = 0;
  // Resolves when a poll has handed out the whole answer, which is the earliest that its
  // formatting can begin.
  const formatting = Promise.withResolvers<void>();
  const { page, push } = await showPage({ browser, folder }, 'manager', {
    ...usualAnswers(),
    nativeAgent: {
      available: () => ({ available: true }),
      workspaces: () => workspaces,
      selectedWorkspace: () => ({ root: null }),
      readiness: () => ({ state: 'ready', message: '' }),
      endpoints: () => ({ endpoints: [] }),
      preferences: () => ({ preferences: [] }),
      localAgents: () => ({ agents: [builder], deviceConcurrency: { active: 0, limit: 3 } }),
      getLocalView: () => ({ state: null, revision: 0, scopeKey: 'any' }),
      saveLocalView: () => ({ saved: true, revision: 1 }),
      startLocalAgent: ({ clientRequestId }) => ({ runId: clientRequestId }),
      status(runId) {
        // The polls bring 0, 125,000, 250,000, 375,000 and then 500,000 characters, so the fifth
        // is the first to have it all and to report the run as completed. Later ones slice past
        // the end and get the same text.
        const text = ANSWER.slice(0, (polls++ * LENGTH) / REAL_POLLS);
        if (text === ANSWER) formatting.resolve();
        return statusOf(runId, { text, state: text === ANSWER ? 'completed' : 'running' });
      },
    },
  });
  await push('onNavigate', 'nativeAgents');
  await page.getByRole('button', { name: 'Open Builder tasks' }).click();
  await sendTask(page, 'Tell me all.');
  // The keys of the measurement need the focus in the box again after the task is sent.
  await taskBox(page).click();
  const slowest = await slowestKey(page, async () => {
    await formatting.promise;
    // The driver's own search of so large a page would be measured.
    do await sleep(150);
    while (await page.evaluate(() => !document.querySelector('.answer h4')));
  });
  await page.context().close();
  return slowest;
}

/** Runs in the page. Each step begins after a pause, so that the driver's own work there is not measured. */
function stepsOf({ text, polls }: { text: string; polls: number }) {
  // Defined inside because the function is sent to the page as source text and can use nothing
  // from this module, which is also why the text and the number of polls are arguments.
  const pause = () => new Promise((resume) => setTimeout(resume, 150));
  return {
    async grow() {
      // With 20 polls the first shows 25,000 characters and the last all 500,000, each time from
      // the beginning of the text.
      for (let poll = 1; poll <= polls; poll++) {
        await pause();
        showAnswer(text.slice(0, (poll * text.length) / polls), false);
      }
      // Keeps the keys coming while the page deals with the last piece, which would otherwise fall
      // outside the measurement.
      await pause();
    },
    async finish() {
      await pause();
      showAnswer(text, true);
      // The `h4` is the sign that the formatted answer stands in the page. One more pause then
      // lets the keys that waited behind it be counted.
      do await pause();
      while (!document.querySelector('h4'));
      await pause();
    },
  };
}

/** Types for as long as `during` takes. A key has shown when the page has begun the frame after it. */
async function slowestKey(page: Page, during: () => Promise<unknown>): Promise<number> {
  let ended = false;
  // `finally` ends the typing also when the work fails, and awaiting `work` after the loop passes
  // that failure on.
  const work = during().finally(() => (ended = true));
  const delays = await page.evaluateHandle(() => {
    const measured: number[] = [];
    // An event's time stamp and `performance.now()` share one clock, and the stamp is older than
    // the handler's call, so the time a key waits behind busy scripts counts too. A key stamped
    // 1,000 whose frame begins at 1,048 took 48 ms.
    document.onkeydown = ({ timeStamp }) =>
      void requestAnimationFrame(() => measured.push(performance.now() - timeStamp));
    return measured;
  });
  // The next key follows when the last press is through and at least 15 ms have passed, so keys do
  // not pile up from here.
  while (!ended) await Promise.all([page.keyboard.press('a'), sleep(15)]);
  await work;
  // The handle refers to the live array in the page, so its values are read only now that the work
  // is over.
  return Math.max(...(await delays.jsonValue()));
}
