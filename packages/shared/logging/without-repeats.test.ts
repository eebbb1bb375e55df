import { expect, test, vi } from 'vitest';
import { recordingLogger } from '../testing/recording-logger.ts';
import { withoutRepeats } from './without-repeats.ts';

test('a warning comes again after ten minutes, whatever the clock says, and another one at once', () => {
  vi.useFakeTimers();
  const log = recordingLogger();
  const { warn } = withoutRepeats(log);
  for (let minute = 0; minute <= 20; minute++) {
    warn('offline');
    if (minute === 5) warn('refused');
    vi.advanceTimersByTime(60_000);
    vi.setSystemTime(0);
  }
  expect(log.lines).toEqual(['warn offline', 'warn refused', 'warn offline', 'warn offline']);
});
