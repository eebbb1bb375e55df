import { once } from 'node:events';
import { readdirSync, readFileSync, statSync } from 'node:fs';
import { request } from 'node:http';
import { dirname, join } from 'node:path';
import { text } from 'node:stream/consumers';
import { temporaryFolder } from '@tarrowind/shared/testing/temporary-folder.ts';
import { describe, expect, onTestFinished, test, vi } from 'vitest';
import type { ModelTool } from '../../run-loop/tool.ts';
import { startTaskMemoryBridge } from './bridge.ts';
import { writeMcpConfig } from './claude-config.ts';
import { checkTaskMemoryConnection } from './connection.ts';

/**
 * One answer for every refusal, so that the caller does not learn the cause.
 */
const REFUSED = { code: -32603, message: 'Task memory request unavailable or invalid.' };

/**
 * Unless told otherwise, the tool gives its input back, so a result shows which arguments arrived.
 * An input with a truthy `wrong` fails validation, and the mock records each execution.
 */
function tool(name: string, execute: ModelTool['execute'] = async (input) => input, inputSchema = {}) {
  const validate: ModelTool['validate'] = (input) =>
    input.wrong ? { success: false, error: 'wrong' } : { success: true, data: input };
  return { name, description: `About ${name}`, inputSchema, validate, execute: vi.fn(execute) };
}

/**
 * `run` stands for the run's own controller, so a test can abort it separately from calling
 * `close`.
 */
async function bridgeOf(tools: ModelTool[], authorize = async () => {}) {
  const run = new AbortController();
  const bridge = await startTaskMemoryBridge({
    runId: 'run',
    signal: run.signal,
    authorize,
    tools,
    log: { debug() {} },
  });
  // This runs even after a test that has closed the bridge itself, so `close` has to bear a second
  // call.
  onTestFinished(bridge.close);
  const { url, token } = bridge.connection;
  const http = async (body: unknown, { headers = {}, method = 'POST', query = '' } = {}) => {
    const usual = { authorization: `Bearer ${token}`, 'content-type': 'application/json' };
    // The test's headers come last and replace the valid ones, so each case can spoil a single
    // part of a request.
    const sent = request(url + query, { method, headers: { ...usual, ...headers } }).end(JSON.stringify(body));
    const [response] = await once(sent, 'response');
    return { status: response.statusCode, body: await text(response) };
  };
  const ask = async (id: unknown, method: string, params?: object) =>
    JSON.parse((await http({ jsonrpc: '2.0', id, method, params })).body);
  // `more` goes beside the name and the arguments in `params`, which is where `_meta` belongs.
  const call = (id: unknown, name: string, input: unknown = {}, more = {}) =>
    ask(id, 'tools/call', { name, arguments: input, ...more });
  return { ...bridge, run, http, ask, call };
}

describe('the door', () => {
  const search = { jsonrpc: '2.0', id: 1, method: 'tools/call', params: { name: 'vextal_search' } };

  // Each case differs from a valid request in one respect. The token of `é` has 64 characters but
  // 128 bytes in UTF-8; comparing only characters before `timingSafeEqual` would let it throw on
  // unequal lengths.
  test.each([
    ['a web page', { headers: { origin: 'https://example.com' } }, 403],
    ['another name of this computer', { headers: { host: 'localhost' } }, 403],
    ['a query', { query: '?a' }, 403],
    ['no token', { headers: { authorization: '' } }, 403],
    ['another token', { headers: { authorization: `Bearer ${'0'.repeat(64)}` } }, 403],
    ['a token of as many characters but more bytes', { headers: { authorization: `Bearer ${'é'.repeat(64)}` } }, 403],
    ['another method', { method: 'PUT' }, 405],
    ['a form', { headers: { 'content-type': 'text/plain' } }, 415],
  ])('refuses %s', async (_, options, status) => {
    const searching = tool('vextal_search');
    const { http } = await bridgeOf([searching]);
    expect(await http(search, options)).toEqual({ status, body: '' });
    expect(searching.execute).not.toHaveBeenCalled();
  });

  test('refuses a long body, and takes a notification without a word', async () => {
    const { http } = await bridgeOf([tool('vextal_search')]);
    // The client must get the 413 although it sent far more than is read, so the connection may
    // not be cut when the limit is passed.
    expect(await http({ ...search, more: 'x'.repeat(500_000) })).toEqual({ status: 413, body: '' });
    expect(await http({ jsonrpc: '2.0', method: 'anything' })).toEqual({ status: 202, body: '' });
  });

  // The answer repeats the id only when the message is well formed and its id can be used,
  // otherwise it says null. An id of 0 is valid and must not be taken for a missing one.
  test.each([
    [[search], null],
    [{ ...search, jsonrpc: '1.0' }, null],
    [{ ...search, id: null }, null],
    [{ ...search, id: 1.5 }, null],
    [{ ...search, id: 'x'.repeat(121) }, null],
    [{ ...search, id: 'a', method: 'server/discover' }, 'a'],
    [{ ...search, id: 0, params: { name: 'write_memory' } }, 0],
    [{ ...search, params: { name: 'vextal_search', arguments: { wrong: true } } }, 1],
  ])('gives %j the one error', async (message, id) => {
    const { http } = await bridgeOf([tool('vextal_search')]);
    expect(JSON.parse((await http(message)).body)).toEqual({ jsonrpc: '2.0', id, error: REFUSED });
  });
});

test('offers only the tools that it knows, each with a plain object as its schema, and waits for no permission', async () => {
  // Both alternatives share `action` and need one more member, which differs. The merged schema
  // can therefore require only `action`, and must accept either of its values.
  const alternative = (action: string, member: string) => ({
    properties: { action: { const: action }, [member]: { type: 'string' } },
    required: ['action', member],
  });
  const oneOf = [alternative('start', 'task'), alternative('observe', 'id')];
  const tools = [tool('delegate_native_task', undefined, { oneOf }), tool('run_command'), tool('get_document')];
  // Permission is refused throughout, yet listing the tools and initializing succeed, because only
  // a call depends on it.
  const { ask, connection } = await bridgeOf(tools, () => Promise.reject(new Error('away')));
  expect(connection.tools).toEqual(['delegate_native_task', 'get_document']);
  const [delegate, read] = (await ask(0, 'tools/list')).result.tools;
  expect(read.annotations).toEqual({ readOnlyHint: true, destructiveHint: false, openWorldHint: false });
  expect(delegate.inputSchema).toEqual({
    type: 'object',
    properties: {
      action: { anyOf: [{ const: 'start' }, { const: 'observe' }] },
      task: { type: 'string' },
      id: { type: 'string' },
    },
    required: ['action'],
  });
  const agreed = async (protocolVersion: string) => (await ask(1, 'initialize', { protocolVersion })).result;
  expect(await agreed('2025-11-25')).toMatchObject({ protocolVersion: '2025-11-25' });
  // A protocol version that the bridge does not know is answered with one that it does, not with
  // an error.
  expect(await agreed('1999-01-01')).toMatchObject({ protocolVersion: '2025-06-18' });
});

describe('a call', () => {
  test('is made once for an id, which a sub-agent has to itself', async () => {
    const writing = tool('write_memory');
    const { call } = await bridgeOf([writing]);
    // Both calls are under way together, so the second must join the first instead of waiting to
    // find a stored result.
    const [first, again] = await Promise.all([call(0, 'write_memory', { a: 1 }), call(0, 'write_memory', { a: 1 })]);
    expect(first.result).toEqual({ content: [{ type: 'text', text: '{"a":1}' }] });
    expect(again).toEqual(first);
    // The same id with other arguments is no repeat, and neither running it nor giving the old
    // answer would be right.
    expect((await call(0, 'write_memory', { a: 2 })).error).toEqual(REFUSED);
    // The text '0' and the number 0 are different ids, and a thread has ids of its own, so both of
    // these calls run.
    await call('0', 'write_memory', { a: 2 });
    await call(0, 'write_memory', { a: 3 }, { _meta: { threadId: 'child' } });
    expect(writing.execute.mock.calls.map(([input]) => input)).toEqual([{ a: 1 }, { a: 2 }, { a: 3 }]);
    expect(new Set(writing.execute.mock.calls.map(([, { operationId }]) => operationId)).size).toBe(3);
  });

  test('that only reads never uses up the 64 operations, and no write is forgotten for it', async () => {
    const writing = tool('write_memory');
    const { call } = await bridgeOf([writing, tool('vextal_search'), tool('delegate_native_task')]);
    // This write comes before a hundred reads and is repeated as the first of the 64 below. It
    // must still be remembered then, which is why 65 requests lead to 64 executions.
    await call('w0', 'write_memory');
    for (let id = 0; id < 100; id++) expect(await call(id, 'vextal_search')).toHaveProperty('result');
    for (let id = 0; id < 64; id++) expect(await call(`w${id}`, 'write_memory')).toHaveProperty('result');
    expect(writing.execute).toHaveBeenCalledTimes(64);
    expect((await call('w64', 'write_memory')).error).toEqual(REFUSED);
    // The action decides for this tool: `start` counts as an operation and finds none left, while
    // `observe` only reads.
    expect((await call('d', 'delegate_native_task', { action: 'start' })).error).toEqual(REFUSED);
    expect(await call('d', 'delegate_native_task', { action: 'observe' })).toHaveProperty('result');
  });

  test("that fails or says too much is answered with the tool's fixed text", async () => {
    // Two bytes are taken off for the quotation marks that JSON adds, so `bytes` is the exact size
    // of the answer.
    const saying = (input: unknown) => 'x'.repeat((input as { bytes: number }).bytes - 2);
    const { call } = await bridgeOf([
      tool('get_document', saying),
      tool('read_workflow_page', saying),
      tool('return_workflow_file', () => Promise.reject(new Error('a secret'))),
    ]);
    const failed = (start: RegExp) => ({
      isError: true,
      content: [{ type: 'text', text: expect.stringMatching(start) }],
    });
    expect((await call('a', 'get_document', { bytes: 128_000 })).result.isError).toBeUndefined();
    expect((await call('b', 'get_document', { bytes: 128_001 })).result).toEqual(failed(/^Vextal could not confirm/));
    expect((await call('c', 'return_workflow_file')).result).toEqual(failed(/^This task file/));
    // A limit also holds across answers: these 32 pages bring 4,096,000 bytes, and the next one is
    // refused although its own size is allowed.
    for (let id = 0; id < 32; id++)
      expect((await call(id, 'read_workflow_page', { bytes: 128_000 })).result.isError).toBeUndefined();
    expect((await call(32, 'read_workflow_page', { bytes: 128_000 })).result).toEqual(failed(/^The live project page/));
  });

  test('is neither answered nor begun once the permission has gone', async () => {
    let allowed = true;
    // Permission goes while the tool is running. The first call has then been executed but its
    // result is held back, and the second does not reach the tool.
    const reading = tool('get_document', async () => {
      allowed = false;
      return 'a secret';
    });
    const { call } = await bridgeOf([reading], async () => expect(allowed).toBe(true));
    expect((await call(1, 'get_document')).error).toEqual(REFUSED);
    expect((await call(2, 'get_document')).error).toEqual(REFUSED);
    expect(reading.execute).toHaveBeenCalledOnce();
  });

  test('sees the stop of its run, and is waited for', async () => {
    const finished = Promise.withResolvers<void>();
    const writing = tool('write_memory', () => finished.promise);
    const { call, run, close } = await bridgeOf([writing]);
    // The expectation is attached before the abort, so that the rejection has a handler when the
    // connection drops.
    const dropped = expect(call(1, 'write_memory')).rejects.toThrow();
    // Aborting before the tool has begun would test a refused call instead of one that is under
    // way.
    await expect.poll(() => writing.execute).toHaveBeenCalled();
    run.abort();
    const onClosed = vi.fn();
    const closed = close().then(onClosed);
    await dropped;
    await expect(call(2, 'write_memory')).rejects.toThrow();
    expect(writing.execute.mock.calls[0]?.[1].signal.aborted).toBe(true);
    // The client has already lost its connection, but the tool has not settled, so `close` must
    // still be waiting.
    expect(onClosed).not.toHaveBeenCalled();
    finished.resolve();
    await closed;
  });
});

describe('a connection', () => {
  const sound = { url: 'http://127.0.0.1:4000/mcp', token: 'a'.repeat(64), tools: ['get_document'] };

  // Each change spoils one field of a sound connection: the host must be the numeric loopback
  // address with a port, the token 64 characters long, and the tools known, distinct and at least
  // one.
  test.each([
    { url: 'http://localhost:4000/mcp' },
    { url: 'http://127.0.0.1:4000/mcp?a' },
    { url: 'http://127.0.0.1/mcp' },
    { token: 'a'.repeat(63) },
    { tools: [] },
    { tools: ['get_document', 'get_document'] },
    { tools: ['Bash'] },
  ])('with %j is invalid', (change) => {
    expect(() => checkTaskMemoryConnection({ ...sound, ...change })).toThrow('Invalid task memory connection');
  });

  test('reaches Claude Code in a private file that goes without a trace', async () => {
    const parent = temporaryFolder();
    const { file, remove } = await writeMcpConfig(sound, parent);
    // The mask drops the file type and leaves the permission bits: the owner alone may enter the
    // folder or read the token in the file.
    expect([dirname(file), file].map((path) => statSync(path).mode & 0o777)).toEqual([0o700, 0o600]);
    expect(JSON.parse(readFileSync(file, 'utf8')).mcpServers).toEqual({
      vextal_task: {
        type: 'http',
        url: sound.url,
        headers: { Authorization: `Bearer ${sound.token}` },
        timeout: 120_000,
      },
    });
    await remove();
    expect(readdirSync(parent)).toEqual([]);
    await expect(writeMcpConfig(sound, join(parent, 'missing'))).rejects.toThrow('could not be prepared');
  });
});
