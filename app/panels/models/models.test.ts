/*
 * Drives the model settings as a person would, with clicks, keys and typed text, against a test
 * host that records the calls made to it. A test changes the host's answers by replacing its
 * methods, then checks three things: what the page says in its status and alert lines, where the
 * focus is, and which calls reached the host. Answers arrive later than the clicks that ask for
 * them, so most expectations poll. Where nothing may happen, a test waits with `settled` or looks
 * for an empty list of calls.
 */
import { describe, expect, test } from 'vitest';
import { buttonsOf, expectFocusOn } from '../../windows/testing/open-page.ts';
import { agentHost, openModels } from '../testing/open-panels.ts';
import { credits, localServer, provider, SHOP, savedOn } from '../testing/records.ts';

const CHECK_THE_MODEL = 'Check the model, pricing, and task limits before saving.';
const FIND = /^Find models on this/;

/**
 * Opens the form on a saved model whose connection is approved but has no key yet. Waiting for the
 * key message matters: it shows that the form has taken in the host's state, so a test doesn't
 * type into a form that is still loading.
 */
async function openSaved() {
  const shown = await openModels(
    agentHost({ endpoints: [provider, credits], preferences: [savedOn(provider, 'large')] }),
  );
  await shown.button('Edit Team API · large').click();
  await expect.poll(shown.statuses).toContain('Set your API key securely to connect.');
  return shown;
}

describe('connecting a model', () => {
  test('a local server is found, reviewed, checked and saved, and the keyboard keeps its place', async () => {
    // A server that was just found carries no approval, so the flag is taken off the record; with
    // it, the review step would have nothing to do.
    const { approved: _, ...found } = localServer;
    const { page, button, statuses, callsOf, listenTo } = await openModels({
      ...agentHost(),
      // Stands after the spread, so that it replaces the host's own `discover`.
      discover: () => ({ endpoints: [found] }),
    });
    // Listening starts before the save, since the event is sent only once.
    const announced = await listenTo('vextal:model-saved');
    const find = page.getByRole('button', { name: FIND });
    // Pressed by key rather than clicked, because the test follows the focus from this button
    // through the form and back to it.
    await find.press('Enter');
    await expectFocusOn(page.getByRole('heading', { name: 'Model connection' }));
    expect(await statuses()).toEqual([
      'Found 1 local model servers. Review a connection to use it.',
      'Review this connection on this computer before using it.',
    ]);

    await button('Review connection').press('Enter');
    await expect.poll(statuses).toEqual(['Connection approved on this computer.']);
    // The approval goes out with an empty model list, whatever the search had listed for this
    // server.
    expect(callsOf('nativeAgent.approve')).toEqual([[{ cwd: SHOP, endpoint: { ...found, models: [] } }]]);
    await expectFocusOn(button('Check connection'));
    // Goes to whatever has the focus, so the check runs only if the approval really moved the
    // focus to its button.
    await page.keyboard.press('Enter');
    await expect.poll(statuses).toEqual(['Connected. 1 models available.', expect.stringContaining('16,384 tokens')]);

    // Nothing is asked for: such a server brings its price along.
    await button('Save model').press('Enter');
    await expect.poll(statuses).toEqual(['Model saved. It’s ready to use in Vextal Agent.']);
    const saved = savedOn(localServer, 'heron-8b');
    // Nobody typed a context window: the 16,384 tokens that the check reported have become part of
    // the saved model.
    const preference = { ...saved, model: { ...saved.model, contextWindow: 16_384 } };
    expect(callsOf('nativeAgent.savePreference')).toEqual([[{ cwd: SHOP, preference }]]);
    expect(await announced()).toEqual([{ cwd: SHOP, model: { endpointId: found.id, model: 'heron-8b' } }]);
    await page.getByText('Desk server · heron-8b').waitFor();
    // The form is gone by now, and the focus is back on the button that opened it.
    await expectFocusOn(find);
  });

  test('a provider gets its key through the shell, and is shared without it', async () => {
    const { send, button, statuses, callsOf } = await openModels();
    // Any source but `local` opens the form on the OpenAI preset, so no button has to be clicked
    // first.
    await send('vextal:open-model-settings', { source: 'api' });
    expect(await button('Set API key securely').isDisabled()).toBe(true);
    // The order counts. Checking before there is a key leaves the request for the key standing,
    // which is why the first two steps expect the same status.
    const steps = [
      ['Review connection', 'Set your API key securely to connect.'],
      ['Check connection', 'Set your API key securely to connect.'],
      ['Set API key securely', 'API key saved securely on this computer.'],
      ['Share connection settings', 'Connection settings shared. The API key stays on this computer.'],
    ] as const;
    for (const [name, status] of steps) {
      await button(name).click();
      await expect.poll(statuses).toEqual([status]);
    }
    // Only the folder and the connection's id go out. The id is made for the new connection, so
    // the test can't know it beforehand.
    expect(callsOf('nativeAgent.setupKey')).toEqual([[{ cwd: SHOP, endpointId: expect.any(String) }]]);
    // The check was clicked without a key, and it must not have reached the provider.
    expect(callsOf('nativeAgent.probe')).toEqual([]);
  });

  test('plain HTTP to a name is refused on the page, and a connection that is not reviewed saves no model', async () => {
    const { page, button, field, statuses, alerts, callsOf } = await openModels();
    await page.getByRole('button', { name: /^Local model/ }).click();
    await field('Server address').fill('http://box.local');
    // Allowing HTTP is not enough by itself: the address is a name other than localhost, so the
    // review is still refused.
    await page.getByLabel(/^Allow HTTP/).check();
    await button('Review connection').click();
    await expect.poll(statuses).toEqual([expect.stringMatching(/^HTTP works only with localhost/)]);

    await field('Model').fill('heron-8b');
    await button('Save model').click();
    await expect.poll(alerts).toEqual(['Review and approve this connection first.']);
    // Both refusals happen on the page, before the host hears of anything.
    expect([...callsOf('nativeAgent.approve'), ...callsOf('nativeAgent.savePreference')]).toEqual([]);
  });

  test('a changed connection is used only once it is approved as it is typed, and outlasts a load until then', async () => {
    const { page, button, field, statuses, alerts, callsOf, send, settled } = await openSaved();
    const typed = 'https://new.example.com/v1';
    const needed = 'Review this connection on this computer before using it.';
    await page.getByText('Connection details').click();
    await field('Server address').fill(typed);
    await expect.poll(statuses).toContain(needed);
    // Makes the panel load its folders again. The second readiness call proves that the load took
    // place, and the typed address must still be there after it.
    await send('vextal:agents-opened', null);
    await expect.poll(() => callsOf('nativeAgent.readiness')).toHaveLength(2);
    await settled();
    expect(await field('Server address').inputValue()).toBe(typed);
    // None of these may act on an address that was typed but not approved; the request for a
    // review stays instead.
    for (const action of ['Set API key securely', 'Check connection', 'Share connection settings']) {
      await button(action).click();
      expect(await statuses()).toContain(needed);
    }
    await button('Save model').click();
    await expect.poll(alerts).toEqual(['Review and approve this connection first.']);
    const used = ['setupKey', 'probe', 'publish', 'savePreference'] as const;
    expect(used.flatMap((name) => callsOf(`nativeAgent.${name}`))).toEqual([]);

    // The approved address with a slash and a space behind it counts as the same address, so the
    // earlier approval holds again without a new review.
    await field('Server address').fill(`${provider.baseUrl}/ `);
    await expect.poll(statuses).toContain('Set your API key securely to connect.');
    await field('Server address').fill(typed);
    await button('Review connection').click();
    await expect.poll(statuses).toContain('Set your API key securely to connect.');
    // One call in all: going back to the approved address asked for nothing. The connection keeps
    // its id although its address is new.
    expect(callsOf('nativeAgent.approve')).toMatchObject([[{ endpoint: { id: provider.id, baseUrl: typed } }]]);
    expect(await alerts()).toEqual([]);
    await button('Save model').click();
    await expect.poll(() => callsOf('nativeAgent.savePreference')).toHaveLength(1);
  });

  test('credits need no review and have nothing to edit', async () => {
    const { page, button, field, alerts, callsOf } = await openSaved();
    await field('Connection').selectOption('Vextal credits');
    await page.getByText('Swift 2 (swift-2): Input $0.075 · output $15.50 per million tokens').waitFor();
    // The buttons for review, check, key and sharing are all absent for credits.
    expect(await buttonsOf(page.getByRole('form'))).toEqual(['Save model', 'Cancel']);
    await button('Save model').click();
    await expect.poll(alerts).toEqual([expect.stringMatching(/^Choose one of the models listed/)]);
    expect(await field('Input price ($ per million tokens)').isEditable()).toBe(false);

    await field('Model').fill('swift-2');
    await button('Save model').click();
    await page.getByText('Vextal credits · swift-2').waitFor();
    // The prices weren't typed but come with the listed model: $0.075 and $15.50 are saved as
    // 0.075 and 15.5.
    expect(callsOf('nativeAgent.savePreference')).toMatchObject([
      [{ preference: { model: { provider: 'anthropic', inputUsdPerMillion: 0.075, outputUsdPerMillion: 15.5 } } }],
    ]);
  });
});

test('what is told of a typed model does not push the next field from under the mouse', async () => {
  const { page, button, field } = await openModels(agentHost({ endpoints: [provider] }));
  await button('Add a model').click();
  await field('Connection').selectOption('Team API');
  const cost = field('Maximum cost per task ($)');
  // Measured before a model is typed. The line for the model's facts is already there, though
  // empty, so filling it must leave this box where it was.
  const before = await cost.boundingBox();
  await field('Model').fill('small');
  await page.getByText(/^Tools: unknown/).waitFor();
  expect(await cost.boundingBox()).toEqual(before);
});

describe('wrong input', () => {
  test('the wrong field is unfolded and takes the focus, and nothing typed is lost', async () => {
    const { page, host, button, field, alerts, callsOf } = await openSaved();
    const fold = page.getByText('Required: usage limits and pricing');
    // The input's own maximum of 100 stops 101 before the form is submitted, so the page adds no
    // alert. 1000 is fine for its input and fails only against another field, the output tokens
    // per turn, so `readForm` has to find it.
    const cases = [
      ['Maximum model turns per task', '101', []],
      ['Maximum tokens per task', '1000', ['Enter at least as many as the output tokens per turn.', CHECK_THE_MODEL]],
    ] as const;
    await fold.click();
    for (const [label, wrong, told] of cases) {
      const before = await field(label).inputValue();
      await field(label).fill(wrong);
      // Folds the limits away again, so that saving has to unfold them before the field can take
      // the focus.
      await fold.click();
      await button('Save model').click();
      await expectFocusOn(field(label));
      expect([await field(label).inputValue(), await alerts()]).toEqual([wrong, told]);
      // Put back, so that the next round has a single wrong field.
      await field(label).fill(before);
    }
    expect(callsOf('nativeAgent.savePreference')).toEqual([]);

    // The host's own error text must not reach the page; the general sentence is shown in its
    // place.
    host.savePreference = () => Promise.reject(new Error('EIO /secret'));
    await button('Save model').click();
    await expect.poll(() => callsOf('nativeAgent.savePreference')).toHaveLength(1);
    await expect.poll(alerts).toEqual([CHECK_THE_MODEL]);
    // Once readiness gives a reason, that reason is told rather than the general sentence.
    host.readiness = () => ({ state: 'server-unavailable', message: 'Check your connection.' });
    await button('Save model').click();
    await expect.poll(alerts).toEqual(['Check your connection.']);
  });

  test('scrolling over a number does not change it', async () => {
    const { page, button, field, settled } = await openModels();
    await button('Add a model').click();
    const cost = field('Maximum cost per task ($)');
    await cost.click();
    // A browser may change a focused number input under the wheel. The field is expected to give
    // up the focus instead and keep its 1.
    await page.mouse.wheel(0, 100);
    await expect.poll(() => cost.evaluate((input) => input.matches(':focus'))).toBe(false);
    await settled();
    expect(await cost.inputValue()).toBe('1');
  });
});

test('an answer about what the form no longer shows is dropped, and its button is free again', async () => {
  const { host, button, field, statuses, callsOf, settled } = await openSaved();
  // Keeps the check unanswered until the test rejects it near the end.
  const late = Promise.withResolvers<never>();
  host.probe = () => late.promise;
  await button('Set API key securely').click();
  await expect.poll(statuses).toContain('API key saved securely on this computer.');
  await button('Check connection').click();
  // A check concerns the connection, so typing a model name doesn't make it outdated and its
  // button stays busy.
  await field('Model').fill('still waiting');
  expect(await button('Check connection').isDisabled()).toBe(true);

  await field('Connection').selectOption('');
  await field('Name').fill('Box');
  await field('Server address').fill('https://box.example');
  const approval = Promise.withResolvers<{ approved: boolean }>();
  host.approve = () => approval.promise;
  await button('Review connection').click();
  // For an approval, a changed model name is enough: the button is free again while the host still
  // hasn't answered.
  await field('Model').fill('typed meanwhile');
  expect(await button('Review connection').isEnabled()).toBe(true);

  // Both answers now come late, one a failure and one an approval, and neither may alter the
  // status.
  late.reject(new Error('too late'));
  approval.resolve({ approved: true });
  await settled();
  expect(await statuses()).toEqual(['Review this connection before adding its model.']);
  // The one call is from opening the form, so the late approval set off no reload.
  expect(callsOf('nativeAgent.readiness')).toHaveLength(1);
});
