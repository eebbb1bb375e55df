/*
 * Checks `Scope` through its own methods: answers asked for side by side stay current together,
 * `next` overtakes them both, and the states start anew within the same step.
 */
import { effect } from '@preact/signals';
import { expect, test } from 'vitest';
import { Scope } from './scope.ts';

test('answers hold side by side until the scope ends, and its state starts anew in one step', () => {
  const folder = new Scope();
  const [names, chosen] = [folder.state<string[]>(() => []), folder.state(() => '')];
  names.value = ['Ada'];
  chosen.value = 'Ada';
  const seen: string[] = [];
  effect(() => void seen.push(`${names.value.length}:${chosen.value}`));

  const asked = [folder.ask(), folder.ask()];
  expect(asked.map((isCurrent) => isCurrent())).toEqual([true, true]);
  asked.push(folder.next());
  expect(asked.map((isCurrent) => isCurrent())).toEqual([false, false, true]);
  // The first entry is the effect's run on creation. Without the batch, '0:Ada' would come between
  // the two.
  expect(seen).toEqual(['1:Ada', '0:']);
});
