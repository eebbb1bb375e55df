/*
 * Pins down the path from an edit in the model form to what is approved, saved and shown. The
 * first group chains the pure draft functions, each returning a new record, so several branches
 * can start from one draft without disturbing each other. The later groups pass drafts to the
 * readers, which answer with either a usable record or a problem, and then compare the sentences
 * built from checks and saved models. The shared records for a local server, a provider and
 * credits supply the connections. Nothing here touches signals or the bridge.
 */
import type { EndpointHealth, ModelEndpoint } from '@tarrowind/shared/agent/views/models.ts';
import { localModelBases } from '@tarrowind/shared/build-settings.ts';
import { describe, expect, test } from 'vitest';
import { credits, localModel, localServer, provider, savedOn } from '../../testing/records.ts';
import { checkStatus } from '../connections/check-texts.ts';
import { readConnection } from '../connections/read-connection.ts';
import { readForm } from '../saved-models/read-form.ts';
import { routeNote, savedModelDetail } from '../saved-models/texts.ts';
import {
  draftOf,
  type FormDraft,
  withCheckedConnection,
  withConnection,
  withConnectionEdit,
  withModelEdit,
  withPreset,
} from './form-draft.ts';
import { modelFacts } from './model-facts.ts';
import { PRESETS } from './presets.ts';

describe('what follows from an edit', () => {
  test('a preset allows HTTP only for its own address; the user’s own tick stays', () => {
    const local = withPreset(draftOf(undefined, provider), 'lmstudio');
    expect(local).toMatchObject({ connection: undefined, privateNetwork: true, noKey: true, inputPrice: '0' });
    // The preset set both the tick and presetAllowsHttp, so going back to custom takes the tick
    // away again: true and not true gives false.
    expect(withPreset(local, 'custom').privateNetwork).toBe(false);

    // A new address first turns the draft into a custom one, which drops the tick that came with
    // the preset, and only then is the edit laid over it.
    const moved = withConnectionEdit(local, { baseUrl: 'http://10.0.0.5/v1' });
    expect(moved).toMatchObject({ privateNetwork: false, preset: 'custom' });
    // Ticking the box by hand leaves presetAllowsHttp false, so the next change of address has
    // nothing to withdraw.
    const ticked = withConnectionEdit(moved, { privateNetwork: true });
    expect(withConnectionEdit(ticked, { baseUrl: 'http://10.0.0.6/v1' }).privateNetwork).toBe(true);
  });

  test('an effort lasts only as long as the format that has one', () => {
    const draft = withModelEdit(withPreset(draftOf(), 'openai'), { effort: 'high' });
    // The order matches the expected list below. Renaming keeps the protocol and so the effort;
    // the other three end on a protocol that takes none, which empties the field.
    const next = [
      withConnectionEdit(draft, { name: 'Mine' }),
      withConnectionEdit(draft, { protocol: 'openai-chat' }),
      withPreset(draft, 'anthropic'),
      withConnection(draft, localServer),
    ];
    expect(next.map(({ effort }) => effort)).toEqual(['high', '', '', '']);
  });

  test('the server’s context window follows the model until the user takes the field over', () => {
    // The empty draft names no model, so the single one listed by the server is taken, and its
    // length of 16384 is filled in and marked as prefilled.
    const checked = withCheckedConnection(draftOf(), localServer);
    expect(checked).toMatchObject({ model: 'heron-8b', contextWindow: '16384' });
    expect(withModelEdit(checked, { model: 'other' }).contextWindow).toBe('');
    // An emptied field stays empty, because an edit of the context window returns before the facts
    // are filled in again.
    expect(withModelEdit(checked, { contextWindow: '' }).contextWindow).toBe('');

    // Typing 9000 clears the prefilled mark. Both the change of model and the later check then
    // find a figure that is the user's and leave it alone.
    const own = withModelEdit(withModelEdit(checked, { contextWindow: '9000' }), { model: 'other' });
    expect(withCheckedConnection(own, localServer)).toMatchObject({ model: 'other', contextWindow: '9000' });
  });

  test('the prices of credits are the listed ones, and do not pass to the next connection', () => {
    // The spaces around the model test that the price lookup trims it. The localOnly that was set
    // beforehand must be switched off by choosing credits.
    const paid = withConnection({ ...draftOf(), localOnly: true, model: ' swift-2 ' }, credits);
    expect(paid).toMatchObject({ inputPrice: '0.075', outputPrice: '15.5', localOnly: false });
    // The two ways out differ: an unlisted model finds no offer and so no prices, while leaving
    // the credits connection clears them before the next one is applied.
    for (const left of [withModelEdit(paid, { model: 'other' }), withConnection(paid, provider)]) {
      expect(left).toMatchObject({ inputPrice: '', outputPrice: '' });
    }
  });

  const preset = withPreset(draftOf(), 'ollama');
  const saved = draftOf(savedOn(localServer, 'heron-8b'), localServer);
  // With a key the server no longer counts as free, and neither does the provider it moves to.
  // Only the change of connection id then tells the code to drop the zeros.
  const withKey = { ...localServer, auth: 'bearer' } as const;
  const keyed = draftOf(savedOn(withKey, 'heron-8b'), withKey);
  const paid = { ...draftOf(undefined, provider), inputPrice: '3', outputPrice: '15' };
  const typedHere = withModelEdit(saved, { inputPrice: '0.2' });
  const typedThere = { ...draftOf(undefined, provider), inputPrice: '0', outputPrice: '0' };
  // Software of this kind counts as free without the localInference box only at this one address.
  // The gateway below differs just in its address and so gets no zero price.
  const usual = { baseUrl: localModelBases.other, kind: 'openai-compatible', localInference: false } as const;
  const other = { ...localServer, ...usual };
  const gateway = { ...other, baseUrl: 'http://10.0.0.5:4000/v1' };
  const own = withConnectionEdit(draftOf(undefined, gateway), { localInference: true });
  // The slash must be ignored when judging whether the server is free. Otherwise the move to the
  // approved address would look like one from a paid server, and the typed 3 would be replaced by
  // 0.
  const typedWithSlash = { ...draftOf(undefined, { ...other, baseUrl: `${other.baseUrl}/` }), inputPrice: '3' };
  // Each row holds the end of the test's name, the resulting draft, and the expected input and
  // output prices. An empty string means the user still has to enter a price, whereas '0' means
  // free.
  test.each<[string, FormDraft, string, string]>([
    ['comes with a server that was found', withConnection(draftOf(), localServer), '0', '0'],
    ['comes with one of any other software', withConnection(draftOf(), other), '0', '0'],
    ['does not come with a gateway', withConnection(preset, gateway), '', ''],
    ['comes once that is said to run all models itself', own, '0', '0'],
    ['goes when that is taken back', withConnectionEdit(own, { localInference: false }), '', ''],
    ['comes in place of a provider’s', withConnection(paid, localServer), '0', '0'],
    ['goes when a paid connection is chosen', withConnection(preset, provider), '', ''],
    ['goes when a saved model moves to one', withConnection(saved, provider), '', ''],
    ['goes when a saved model moves there from a server with a key', withConnection(keyed, provider), '', ''],
    ['goes with the preset', withPreset(preset, 'custom'), '', ''],
    ['goes with the address', withConnectionEdit(preset, { baseUrl: 'https://models.example.com/v1' }), '', ''],
    ['goes when a key is needed', withConnectionEdit(preset, { noKey: false }), '', ''],
    ['replaces no price that was typed for it', withConnection(typedHere, localServer), '0.2', '0'],
    ['replaces none when an approval drops a slash of the address', withConnection(typedWithSlash, other), '3', ''],
    ['stays where it was typed for a provider', withConnection(typedThere, provider), '0', '0'],
  ])('the zero price of a local server %s', (_what, { inputPrice, outputPrice }, input, output) => {
    expect([inputPrice, outputPrice]).toEqual([input, output]);
  });
});

describe('a connection to review', () => {
  // The tick for HTTP is on and the name is padded unless a case overrides them, since the changes
  // are spread last.
  const read = (baseUrl: string, change: Partial<FormDraft> = {}) =>
    readConnection({ ...draftOf(), name: ' Box ', baseUrl, privateNetwork: true, ...change }, 'id');

  test('plain HTTP needs the tick and a private address', () => {
    const passing = ['192.168.1.20', '10.0.0.5', '172.31.255.255', '100.64.0.1', 'localhost', '[::1]', '[fd12::1]'];
    const refused = [
      '172.32.0.1',
      '100.128.0.1',
      '169.254.1.1',
      '[fe80::1]',
      '[fd::1]',
      'box.local',
      '10.0.0.5.example',
    ];
    // Comparing the filtered list as a whole catches both a private host that is turned down and
    // an outside one that gets through.
    expect([...passing, ...refused].filter((host) => 'endpoint' in read(`http://${host}/v1`))).toEqual(passing);
    expect(read('http://localhost', { privateNetwork: false })).toEqual({
      problem: expect.stringMatching(/^Allow HTTP/),
    });
    expect(read('models')).toEqual({ problem: 'Check the name and server address, then try again.' });
  });

  test.each([
    [{}, 'bearer'],
    [{ protocol: 'google-gemini' }, 'api_key'],
    [{ protocol: 'anthropic-messages', noKey: true }, 'none'],
  ] as const)('%j sends its key as %s', (change, auth) => {
    // The same box.local that is refused over HTTP passes over HTTPS. In the last row noKey
    // outweighs the protocol's own way of sending a key.
    expect(read('https://box.local', change)).toMatchObject({ endpoint: { name: 'Box', auth } });
  });
});

describe('a model to save', () => {
  const filled = { ...draftOf(), model: ' large ', inputPrice: '0', outputPrice: '1.5' };

  // Each row breaks one rule of a draft that is otherwise accepted. Where the output limit is
  // 65537, maxTokens is raised too, because the default of 32000 would be below it, the conflict
  // that the second row reports under maxTokens.
  test.each([
    [{ model: ' ' }, 'model'],
    [{ maxTokens: '3000', maxOutputTokens: '4000' }, 'maxTokens'],
    [{ contextWindow: '1024' }, 'contextWindow'],
    [{ maxTurns: '101' }, 'maxTurns'],
    [{ maxOutputTokens: '65537', maxTokens: '99999' }, 'maxOutputTokens'],
    [{ inputPrice: '' }, 'inputPrice'],
    [{ maxCostUsd: '-1' }, 'maxCostUsd'],
    [{ effort: 'low' }, 'effort'],
    [{ localOnly: true }, 'localOnly'],
  ] as const)('%j is refused for %s', (change, name) => {
    expect(readForm({ ...filled, ...change }, { ...provider, protocol: 'openai-chat' })).toMatchObject({
      field: { name },
    });
  });

  test('an effort is refused with the name of the format that has one', () => {
    const hint = 'Review the connection as OpenAI Responses first.';
    expect(readForm({ ...filled, effort: 'low' }, localServer)).toHaveProperty('field.hint', hint);
  });

  // The protocol alone does not settle the name: openai-chat gives xai at that preset's address
  // and endpoint elsewhere, and the kind vllm gives endpoint with the provider's protocol
  // unchanged.
  test.each([
    [{}, 'openai'],
    [{ protocol: 'anthropic-messages' }, 'anthropic'],
    [{ protocol: 'google-gemini' }, 'google'],
    [{ protocol: 'openai-chat', baseUrl: PRESETS.xai.baseUrl }, 'xai'],
    [{ protocol: 'openai-chat' }, 'endpoint'],
    [{ kind: 'vllm' }, 'endpoint'],
  ] satisfies [Partial<ModelEndpoint>, string][])('on %j the provider is %s', (change, name) => {
    expect(readForm(filled, { ...provider, ...change })).toHaveProperty('preference.model.provider', name);
  });
});

describe('texts', () => {
  test.each([
    [{ healthy: true }, provider, 'no models were listed for this key'],
    [{ healthy: true }, localServer, 'the server lists no models'],
    [{ failure: 'unreachable' }, provider, 'the API key was not tested'],
    [{ failure: 'unauthorized', status: 401 }, localServer, 'requires a key or sign-in (HTTP 401).'],
    [
      { failure: 'http_error', status: 429 },
      provider,
      '(HTTP 429) but is not ready or is limiting requests. The address and key were not',
    ],
    [{ failure: 'http_error', status: 503 }, localServer, 'The address was not rejected'],
    [{ failure: 'http_error' }, provider, 'The server answered, so it is reachable'],
    [{}, provider, 'The check was not accepted.'],
  ] satisfies [Partial<EndpointHealth>, ModelEndpoint, string][])(
    'a check that gives %j',
    (health, connection, text) => {
      // Each row overrides a failed, empty result, so the bare {} stands for a check with no
      // reason given. Only a fragment is compared, which leaves the rest of the sentence free to
      // change.
      expect(checkStatus({ healthy: false, models: [], checkedAt: '', ...health }, connection).text).toContain(text);
    },
  );

  test('a context window above the one in use is warned of', () => {
    // The dot in 20.000 matches any separator, since the number is written in the locale of the
    // machine.
    expect(modelFacts(localModel, '20000')).toMatch(/you entered 20.000; .* will be rejected\.$/);
    expect(modelFacts({ ...localModel, contextWindowSource: 'maximum' }, '20000')).toMatch(/may be smaller\)\.$/);
    expect(modelFacts(undefined, '')).toMatch(/^Tools: unknown\. Use Check connection .* not reported by this server/);
  });

  test('a saved model says who pays', () => {
    const saved = savedOn(credits, 'swift-2');
    expect(savedModelDetail(saved, credits)).toMatch(/^Paid with Vextal credits · \$1\.00 cost limit per task · /);
    expect(routeNote(saved, provider)).toBe('Using your approved model connection · $1.00 per-task limit');
    // With the same model and connection, localOnly alone changes how the note opens.
    expect(routeNote({ ...saved, localOnly: true }, provider)).toMatch(/^Local inference only/);
  });
});
