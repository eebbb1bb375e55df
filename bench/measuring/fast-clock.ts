/** A time-out keeps this much real time, or the service could never answer within one. */
const SHORTEST_TIMEOUT_MS = 1000;

/** Makes this process's clock and timers run `speed` times as fast from now on, and counts the timers that fire. */
export function speedUpClock(speed: number): { fired: number } {
  const counter = { fired: 0 };
  const { setTimeout: realTimeout, setInterval: realInterval, Date: RealDate } = globalThis;
  const began = RealDate.now();
  const now = () => began + (RealDate.now() - began) * speed;
  const counted = (callback: () => void) => () => {
    counter.fired += 1;
    callback();
  };
  Object.assign(globalThis, {
    setTimeout: (callback: () => void, ms = 0) =>
      realTimeout(counted(callback), Math.max(ms / speed, Math.min(ms, SHORTEST_TIMEOUT_MS))),
    setInterval: (callback: () => void, ms: number) => realInterval(counted(callback), ms / speed),
    Date: new Proxy(RealDate, {
      construct: (_, values) => Reflect.construct(RealDate, values.length > 0 ? values : [now()]),
      get: (_, member) => (member === 'now' ? now : Reflect.get(RealDate, member)),
    }),
  });
  return counter;
}
