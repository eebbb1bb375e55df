/*
 * Checks the parser on its own by comparing compact outlines of its trees, then the whole display
 * in a page opened from answer-page.html. The page tests set the answer through showAnswer and
 * read the elements back. They wait or poll first where the display may lag behind the call.
 */
import { join } from 'node:path';
import { describe, expect, test } from 'vitest';
import { openPage } from '../../../windows/testing/open-page.ts';
import { SAMPLE_ANSWER } from '../testing/sample-answer.ts';
import type { AnswerNode } from './answer-nodes.ts';
import { parseAnswer } from './parse-answer.ts';
import { plainParts } from './plain-parts.ts';

/**
 * Text stands as it is, an element as its tag, its start number and its children in braces: "3. a"
 * gives ol3{li{p{a}}}. Classes are left out, so these cases say nothing about them.
 */
function outline(nodes: AnswerNode[]): string {
  return nodes
    .map((node) => (typeof node === 'string' ? node : `${node.tag}${node.start ?? ''}{${outline(node.children)}}`))
    .join('');
}

describe('parsing', () => {
  test.each([
    ['# a\n#### b\n###### c', 'h3{a}h6{b}h6{c}'],
    ['[docs](x) [ref][D] [none][e]\n\n[d]: y', 'p{span{docs (x)} span{ref (y)} [none][e]}'],
    ['[ref][d]\n\n> [d]: y', 'p{span{ref}}blockquote{}'],
    ['![chart](c) ![](d)', 'p{[Image: chart] (c) [Image: image] (d)}'],
    ['<b>a</b> www.example.com &amp; `<i>`', 'p{<b>a</b> www.example.com & code{<i>}}'],
    ['3. a\n\n---\n\n0. b', 'ol3{li{p{a}}}hr{}ol{li{p{b}}}'],
    ['- [x] a\n- [ ] b\n- c', 'ul{li{p{☑ a}}li{p{☐ b}}li{p{c}}}'],
    ['|a|\n|-|\n|~~b~~|\n|c|', 'div{table{thead{tr{th{a}}}tbody{tr{td{del{b}}}tr{td{c}}}}}'],
  ])('%j', (text, expected) => {
    expect(outline(parseAnswer(text)!)).toBe(expected);
  });

  // Each builder hits its limit exactly. The root counts as a node, so size - 1 rules make size
  // nodes. The root is at depth 0, so size - 2 quotes, a paragraph and its text end at depth size.
  test.each([
    ['length', 500_000, (size: number) => 'a'.repeat(size)],
    ['nodes', 20_000, (size: number) => '***\n'.repeat(size - 1)],
    ['depth', 64, (size: number) => `${'>'.repeat(size - 2)} a`],
  ])('its %s may reach %i and no more', (_, limit, answerOf) => {
    expect(parseAnswer(answerOf(limit))).not.toBeNull();
    expect(parseAnswer(answerOf(limit + 1))).toBeNull();
  });

  // An opening fence without a line end stays text. Six backticks in a row close one block and
  // open the next, which here is empty.
  test.each([
    ['a ```ts', ['text:a ```ts']],
    ['a\n```ts\nb', ['text:a\n', 'code:b']],
    ['```\nb\n``````\n```c', ['code:b\n', 'code:', 'text:c']],
  ])('while it is written, %j is split at its fences', (answer, parts) => {
    expect(plainParts(answer).map(({ kind, text }) => `${kind}:${text}`)).toEqual(parts);
  });
});

describe('in the page', () => {
  async function openAnswer() {
    const { page } = await openPage('manager', {}, { file: join(import.meta.dirname, '../testing/answer-page.html') });
    const show = (text: string, finished: boolean) =>
      page.evaluate((answer) => showAnswer(answer.text, answer.finished), { text, finished });
    return { page, show, answer: page.locator('.answer') };
  }

  test('markup, links and images are shown, and nothing runs, loads or widens the page', async () => {
    const { page, show, answer } = await openAnswer();
    await page.setViewportSize({ width: 400, height: 600 });
    await show(`${SAMPLE_ANSWER}\n&copy; <img src=x onerror=alert(1)> ${'x'.repeat(300)}`, true);
    // Only a parsed answer has a heading, so its arrival shows that the tree has replaced the
    // plain text.
    await answer.getByRole('heading', { name: 'Refund limits', level: 3 }).waitFor();

    expect(await answer.textContent()).toContain("<script>document.title = 'ran'</script>© <img src=x");
    expect(await answer.locator('a, img, script').count()).toBe(0);
    expect(await page.evaluate(() => document.documentElement.scrollWidth)).toBe(400);
  });

  test('what is selected stays selected while the answer grows, and the text stays whole', async () => {
    const { page, show, answer } = await openAnswer();
    await show('Anchors hold', false);
    await answer.locator('span').dblclick({ position: { x: 10, y: 10 } });
    const grown = `Anchors hold${' and hold\n\n'.repeat(2_000)}fast`;
    // The first piece has 12 characters and each repeat 11. So 4,003 ends just before a blank
    // line's first newline, and 4,004 falls between the two.
    for (const length of [20, 4_003, 4_004, 9_000, grown.length]) await show(grown.slice(0, length), false);
    await expect.poll(() => answer.textContent()).toBe(grown);
    await show(`${grown}\n\`\`\`sh\nls`, false);
    await expect.poll(() => answer.locator('.native-code-block').textContent()).toBe('ls');
    expect(await page.evaluate(() => getSelection()?.toString().trim())).toBe('Anchors');

    await show('Another text', false);
    await expect.poll(() => answer.textContent()).toBe('Another text');
  });

  test('an answer past the limits is one plain paragraph, and only the last one asked for is shown', async () => {
    const { show, answer } = await openAnswer();
    // Seventy quotes pass the depth limit of 64. The open fence would be split off as code while
    // the answer is being written, so a single paragraph shows that the finished one stays whole.
    const deep = `${'>'.repeat(70)} a\n\`\`\`\nb`;
    await show('# Overtaken', true);
    await show(deep, true);
    await expect.poll(() => answer.locator('p').allTextContents()).toEqual([deep]);
  });
});
