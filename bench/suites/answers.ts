/** Whether the window still answers the keyboard while the longest answer that it formats arrives. */
import { homedir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import { launchBrowser, showPage } from '../../app/windows/testing/show-page.ts';
import { buildPage } from '../../scripts/build-pages.ts';
import type { Figure } from '../figure.ts';
import { fiveRuns, median } from '../measuring/samples.ts';

const PAGE = join(import.meta.dirname, '../../app/panels/native-task-answer/testing/answer-page.html');
const LENGTH = 500_000;
const POLLS = 20;

const SECTION = `## A finding

${'The limit is checked twice, once when the refund is asked for and once when it is paid out. '.repeat(4)}See \`approve.ts\`.

- It takes the amount **in cents**.
- It no longer rounds.

\`\`\`ts
${'const needsSecondApproval = cents > LIMIT_CENTS;\n'.repeat(4)}\`\`\`

`;
const ANSWER = SECTION.repeat(LENGTH / SECTION.length + 1).slice(0, LENGTH);

export async function measure(): Promise<Figure[]> {
  const folder = join(homedir(), 'pages');
  await buildPage(PAGE, folder);
  const browser = await launchBrowser();
  try {
    const runs = await fiveRuns(async () => {
      const { page } = await showPage({ browser, folder }, 'manager', {}, { file: 'answer-page.html' });
      await page.getByRole('textbox').click();
      const steps = await page.evaluateHandle(stepsOf, { text: ANSWER, polls: POLLS });
      const quiet = await slowestKey(page, () => sleep(1_000));
      const growing = await slowestKey(page, () => steps.evaluate(({ grow }) => grow()));
      const formatted = await slowestKey(page, () => steps.evaluate(({ finish }) => finish()));
      await page.evaluate(() => showAnswer('', false));
      const opened = await slowestKey(page, () => steps.evaluate(({ finish }) => finish()));
      await page.context().close();
      return { quiet, growing, formatted, opened };
    });

    const figure = (name: string, moment: keyof (typeof runs)[0]): Figure => ({
      name: `slowest key press while an answer of 500,000 characters ${name}`,
      runsMs: runs.map((run) => run[moment]) as [number, number, number, number, number],
      reference: { name: 'with no answer', value: median(runs.map(({ quiet }) => quiet)) },
      aim: { ms: 50 },
    });
    return [figure('grows', 'growing'), figure('is formatted', 'formatted'), figure('is opened', 'opened')];
  } finally {
    await browser.close();
  }
}

/** Runs in the page. Each step begins after a pause, so that the driver's own work there is not measured. */
function stepsOf({ text, polls }: { text: string; polls: number }) {
  const pause = () => new Promise((resume) => setTimeout(resume, 150));
  return {
    async grow() {
      for (let poll = 1; poll <= polls; poll++) {
        await pause();
        showAnswer(text.slice(0, (poll * text.length) / polls), false);
      }
      await pause();
    },
    async finish() {
      await pause();
      showAnswer(text, true);
      do await pause();
      while (!document.querySelector('h4'));
      await pause();
    },
  };
}

/** Types for as long as `during` takes. A key has shown when the page has begun the frame after it. */
async function slowestKey(page: Page, during: () => Promise<unknown>): Promise<number> {
  let ended = false;
  const work = during().finally(() => (ended = true));
  const delays = await page.evaluateHandle(() => {
    const measured: number[] = [];
    document.onkeydown = ({ timeStamp }) =>
      void requestAnimationFrame(() => measured.push(performance.now() - timeStamp));
    return measured;
  });
  while (!ended) await Promise.all([page.keyboard.press('a'), sleep(15)]);
  await work;
  return Math.max(...(await delays.jsonValue()));
}
