import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, onTestFinished, test, vi } from 'vitest';
import { noteServiceTime, serviceNow, serviceTimeAt, sinceStart } from './service-clock.ts';
import { serviceFetch } from './service-fetch.ts';

const HOUR = 3_600_000;

test('the service’s time is what its own replies say, to the second, however this clock is set', async () => {
  const { now } = Date;
  let aheadMs = 0;
  const server = createServer((_, response) =>
    response.setHeader('date', new Date(now() + aheadMs).toUTCString()).end(),
  );
  await new Promise<void>((listening) => server.listen(0, '127.0.0.1', listening));
  onTestFinished(() => void server.close().closeAllConnections());
  const ask = async (headers = {}) => {
    const reply = await serviceFetch(`http://127.0.0.1:${(server.address() as AddressInfo).port}`, { headers });
    await reply.text();
  };
  const offBy = (service: number) => Math.abs(serviceNow() - now() - service);
  const setClock = (ms: number) => void vi.spyOn(Date, 'now').mockImplementation(() => now() + ms);

  const began = sinceStart();
  setClock(HOUR);
  expect(offBy(HOUR)).toBeLessThan(100);
  await ask();
  expect(offBy(HOUR), 'a model server is not believed').toBeLessThan(100);
  for (aheadMs of [0, -HOUR, 2 * HOUR]) {
    await ask({ 'Vextal-Account-Id': 'a' });
    expect(offBy(aheadMs)).toBeLessThan(1100);
    for (const ms of [0, -5 * HOUR, 5 * HOUR]) {
      setClock(ms);
      expect(offBy(aheadMs)).toBeLessThan(1100);
    }
  }
  expect(serviceTimeAt(began)).toBeLessThanOrEqual(serviceNow());
});

test('a slow reply, or one without a readable date, takes nothing back that is known', () => {
  const second = 1000 * Math.floor(Date.now() / 1000) + HOUR;
  noteServiceTime(new Date(second).toUTCString(), sinceStart());
  const known = serviceTimeAt(0);
  noteServiceTime(new Date(second - 40_000).toUTCString(), sinceStart() - 60_000);
  for (const date of [undefined, '', 'soon']) noteServiceTime(date, sinceStart());
  expect(serviceTimeAt(0)).toBe(known);
});
