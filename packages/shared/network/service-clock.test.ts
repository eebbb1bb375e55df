import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, onTestFinished, test, vi } from 'vitest';
import { noteServiceTime, serviceNow, serviceTimeAt, sinceStart } from './service-clock.ts';
import { serviceFetch } from './service-fetch.ts';

const HOUR = 3_600_000;

/** Its clocks stand still, so that no test depends on how long a reply takes. */
const computer = vi.hoisted(() => ({ passedMs: 3_600_000 }));
vi.mock('node:os', async (original) => ({
  ...(await original<typeof import('node:os')>()),
  uptime: () => computer.passedMs / 1000,
}));

test('the service’s time is what its own replies say, to the second, however this clock is set', async () => {
  const now = Date.now();
  let [aheadMs, status] = [0, 200];
  const server = createServer((_, response) =>
    response.writeHead(status, { date: new Date(now + aheadMs).toUTCString() }).end(),
  );
  await new Promise<void>((listening) => server.listen(0, '127.0.0.1', listening));
  onTestFinished(() => void server.close().closeAllConnections());
  const ask = async (headers = {}) => {
    const reply = await serviceFetch(`http://127.0.0.1:${(server.address() as AddressInfo).port}`, { headers });
    await reply.text();
  };
  const offBy = (service: number) => Math.abs(serviceNow() - now - service);
  const setClock = (ms: number) => void vi.spyOn(Date, 'now').mockReturnValue(now + ms);

  const began = sinceStart();
  setClock(HOUR);
  expect(offBy(HOUR)).toBe(0);
  await ask();
  expect(offBy(HOUR), 'a model server is not believed').toBe(0);
  const askService = () => ask({ 'Vextal-Account-Id': 'a' });
  await askService();
  for (const ms of [0, -5 * HOUR, 5 * HOUR]) {
    setClock(ms);
    expect(offBy(0)).toBeLessThanOrEqual(1000);
  }
  expect(serviceTimeAt(began)).toBeLessThanOrEqual(serviceNow());

  status = 503;
  aheadMs = 5 * HOUR;
  await askService();
  expect(offBy(0), 'a proxy is not believed').toBeLessThanOrEqual(1000);
  status = 200;
  await askService();
  expect(offBy(aheadMs), 'both clocks say so').toBeLessThanOrEqual(1000);
});

test('a server whose clock is wrong for seconds is not believed, and one that stays an hour ahead is', () => {
  const tell = (aheadMs: number) => noteServiceTime(new Date(Date.now() + aheadMs).toUTCString(), sinceStart());
  const pass = (ms: number) => {
    computer.passedMs += ms;
    vi.setSystemTime(Date.now() + ms);
  };
  vi.useFakeTimers({ toFake: ['Date'] });
  const isAhead = () => serviceNow() - Date.now() > HOUR / 2;
  const heard = [0, HOUR, -HOUR, 0, HOUR, HOUR, HOUR].map((aheadMs) => {
    tell(aheadMs);
    pass(40_000);
    return isAhead();
  });
  expect(heard).toEqual([false, false, false, false, false, false, true]);
  tell(0);
  expect(isAhead()).toBe(false);
});

test('a slow reply, or one without a readable date, takes nothing back that is known', () => {
  const second = 1000 * Math.floor(Date.now() / 1000) + HOUR;
  noteServiceTime(new Date(second).toUTCString(), sinceStart());
  const known = serviceTimeAt(0);
  noteServiceTime(new Date(second - 40_000).toUTCString(), sinceStart() - 60_000);
  for (const date of [undefined, '', 'soon']) noteServiceTime(date, sinceStart());
  expect(serviceTimeAt(0)).toBe(known);
});
