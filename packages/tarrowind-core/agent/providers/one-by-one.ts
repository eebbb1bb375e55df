/**
 * Hands out singly what a generator makes in batches. Passing thousands of values through an asynchronous generator's
 * own `yield` costs several turns of the promise queue each; this costs one. For one reader, who waits for each value.
 */
export function oneByOne<Value>(batches: AsyncGenerator<Iterable<Value>>): AsyncIterableIterator<Value> {
  let batch: Iterator<Value> = [].values();
  const nextBatch = async (): Promise<IteratorResult<Value>> => {
    const step = await batches.next();
    if (step.done) return { done: true, value: undefined };
    batch = step.value[Symbol.iterator]();
    return next();
  };
  const next = () => {
    const step = batch.next();
    return step.done ? nextBatch() : Promise.resolve(step);
  };
  return {
    next,
    async return() {
      await batches.return(undefined);
      return { done: true, value: undefined };
    },
    [Symbol.asyncIterator]() {
      return this;
    },
  };
}
