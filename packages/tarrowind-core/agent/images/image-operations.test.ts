import { spawn } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { join } from 'node:path';
import { temporaryFolder } from '@tarrowind/shared/testing/temporary-folder.ts';
import { leadToModels, startModels } from '@tarrowind/stand-ins/models/testing/start-models.ts';
import { expect, onTestFinished, test } from 'vitest';
import { type Answer, recordingService, reply } from '../../engine/api/testing/recording-service.ts';
import { demoScope } from '../run-context/testing/demo-scope.ts';
import { ImageOperations } from './image-operations.ts';
import type { ImageOperationRecord } from './operation-record.ts';
import { GEMINI, imageContext, PROVIDER_KEY } from './testing/image-context.ts';

const REFUSAL = 'This image operation is unavailable or needs review.';

async function setUp() {
  const { standIn, scope } = await demoScope();
  const models = await startModels({ key: PROVIDER_KEY });
  await leadToModels({ providers: models });
  const cwd = temporaryFolder();
  const context = imageContext(cwd, scope);
  const images = new ImageOperations({ assertOwnership() {}, context: async () => context });
  onTestFinished(() => images.stop());
  const prepare = async (changes: object = {}) => {
    const order = { endpointId: GEMINI.id, model: 'gemini-3-pro-image', prompt: 'A harbor', title: 'Harbor' };
    const { requestId, reviewDigest } = await images.prepare({ cwd, requestId: randomUUID(), ...order, ...changes });
    const approval = { cwd, requestId, reviewDigest, approveGeneration: true };
    const status = () => images.status({ cwd, requestId });
    return {
      requestId,
      approval,
      status,
      generate: (more: object = {}) => images.generate({ ...approval, ...more }),
      save: () => images.save({ cwd, requestId, reviewDigest }),
      reaches: (state: string) => expect.poll(status).toMatchObject({ state }),
      stored: async () => (await context.store.read<ImageOperationRecord>(`image:${requestId}`))!,
    };
  };
  return { standIn, models, context, images, prepare };
}

test('an image is generated once however often it is approved, and every save is the same upload', async () => {
  const { standIn, models, context, prepare } = await setUp();
  const image = await prepare();
  await Promise.all([image.generate(), image.generate(), image.generate()]);
  await image.reaches('generated');
  const view = await image.generate();
  expect(view.usage).toEqual({ inputTokens: 2, outputTokens: 1290 });
  expect(view.image).toEqual(expect.not.objectContaining({ data: expect.anything() }));

  context.endpoint = () => Promise.reject(new Error('removed'));
  await standIn.fault({ method: 'PUT', status: 503, times: 1 });
  await expect(image.save()).rejects.toThrow('Image save was not confirmed.');
  const saved = await image.save();
  expect(saved).toMatchObject({
    state: 'saved',
    artifact: { label: 'Harbor', digest: `sha256:${view.image?.sha256}` },
  });
  expect(await image.save()).toEqual(saved);
  expect(await standIn.read('uploads')).toMatchObject([{ file_name: `generated-${image.requestId}.png` }]);
  expect(models.requests).toMatchObject([{ path: '/v1beta/models/gemini-3-pro-image:generateContent' }]);
});

test('a process killed during the request leaves an operation for review, which never generates again', async () => {
  const { models, context, prepare } = await setUp();
  const image = await prepare({ prompt: 'never answer' });
  const { accountId, projectId } = context;
  const words = [{ accountId, projectId }, image.approval].map((value) => JSON.stringify(value));
  const app = spawn(process.execPath, [join(import.meta.dirname, 'testing/generate-image.ts'), ...words]);
  onTestFinished(() => void app.kill('SIGKILL'));
  await expect.poll(() => models.requests).toHaveLength(1);
  app.kill('SIGKILL');
  await once(app, 'close');

  expect((await image.status()).state).toBe('attention');
  expect((await image.generate()).state).toBe('attention');
  await expect(image.save()).rejects.toThrow(REFUSAL);
  expect(models.requests).toHaveLength(1);
});

test('one image at a time; signing out ends it for good', async () => {
  const { models, images, prepare } = await setUp();
  const [first, second] = [await prepare({ prompt: 'never answer' }), await prepare()];
  await first.generate();
  await expect(second.generate()).rejects.toThrow('Wait for the active image operation');
  await expect.poll(() => models.requests).toHaveLength(1);
  images.abortActive();
  await first.reaches('attention');
  await second.generate();
  await second.reaches('generated');
});

test('nothing is sent but what was reviewed, by whom, and to where', async () => {
  const { models, context, prepare } = await setUp();
  const image = await prepare();
  const { requestId } = image;
  expect((await prepare({ requestId: requestId.toUpperCase() })).approval).toEqual(image.approval);
  for (const changes of [
    { requestId, prompt: 'Other' },
    { prompt: `sk-ant-${'a1'.repeat(30)}` },
    { title: 'a\nb' },
    { n: 2 },
  ]) {
    await expect(prepare(changes)).rejects.toThrow(REFUSAL);
  }
  await expect(prepare({ model: '../other' })).rejects.toThrow('Choose a supported Gemini image model');
  await expect(image.generate({ approveGeneration: 'true' })).rejects.toThrow(REFUSAL);
  await expect(image.generate({ reviewDigest: 'a'.repeat(64) })).rejects.toThrow(REFUSAL);

  for (const key of ['a\nb', 'a••b']) {
    context.key = async () => key;
    await expect(image.generate()).rejects.toThrow('Configure the selected provider key');
  }
  context.endpoint = async () => ({ ...GEMINI, baseUrl: 'https://elsewhere.example/v1beta' });
  await expect(image.generate()).rejects.toThrow(REFUSAL);
  await expect(prepare()).rejects.toThrow('Choose a supported Gemini image model');
  expect((await image.status()).state).toBe('prepared');
  context.subject = 'somebody else';
  await expect(image.status()).rejects.toThrow(REFUSAL);
  expect(models.requests).toEqual([]);
});

test('a reply with anything but one finished image needs review', async () => {
  const { models, prepare } = await setUp();
  const sample = await prepare();
  await sample.generate();
  await sample.reaches('generated');
  const part = { inlineData: (await sample.stored()).image };
  const answer = (parts: object[], finishReason = 'STOP') =>
    reply(200, { candidates: [{ finishReason, content: { parts } }] });
  const cases: [Answer, string][] = [
    [answer([{ ...part, thought: true }, { text: 'Here:' }, part]), 'generated'],
    [answer([part, part]), 'attention'],
    [answer([part, { functionCall: {} }]), 'attention'],
    [answer([part], 'MAX_TOKENS'), 'attention'],
    [answer([part, { text: 'x'.repeat(6 * 1024 * 1024) }]), 'attention'],
    [reply(307, {}, { location: `${models.url}/v1beta/models/other:generateContent` }), 'attention'],
  ];
  const provider = await recordingService(...cases.map(([given]) => given));
  await leadToModels({ providers: { ...models, port: Number(provider.host.split(':')[1]) } });
  for (const [, state] of cases) {
    const image = await prepare();
    await image.generate();
    await image.reaches(state);
  }
  expect(models.requests).toHaveLength(1);
});

test('Google is told to keep nothing, until it says that it does not know how', async () => {
  const { models, prepare } = await setUp();
  const refusal = (message: string) => reply(400, { error: { code: 400, message, status: 'INVALID_ARGUMENT' } });
  const provider = await recordingService(
    refusal('The prompt is too long.'),
    refusal('Invalid JSON payload received. Unknown name "store": Cannot find field.'),
    reply(200),
  );
  await leadToModels({ providers: { ...models, port: Number(provider.host.split(':')[1]) } });
  for (const image of [await prepare(), await prepare()]) {
    await image.generate();
    await image.reaches('attention');
  }
  expect(provider.requests.map(({ body }) => (body as { store?: boolean }).store)).toEqual([false, false, undefined]);
});

test('a full store makes room by dropping a saved image, and never any other', async () => {
  const { prepare } = await setUp();
  const [unsaved, saved] = [await prepare(), await prepare()];
  for (const image of [unsaved, saved]) {
    await image.generate();
    await image.reaches('generated');
  }
  for (let count = 2; count < 64; count++) await prepare();
  await expect(prepare()).rejects.toThrow('Review retained image operations before creating more.');

  await saved.save();
  await prepare();
  expect(await saved.stored()).toBeNull();
  expect((await unsaved.status()).state).toBe('generated');
  await expect(prepare()).rejects.toThrow('Review retained');
});
