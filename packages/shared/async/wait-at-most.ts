/** Waits for work, but no longer than the limit. The work goes on after that, and how it ends is then nobody's news. */
export async function waitAtMost(limitMs: number, work: Promise<unknown> | undefined): Promise<void> {
  const over = Promise.withResolvers<void>();
  const timer = setTimeout(over.resolve, limitMs);
  try {
    await Promise.race([work, over.promise]);
  } finally {
    clearTimeout(timer);
  }
}
