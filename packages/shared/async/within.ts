/** Waits for work, or fails once it has taken too long. The work itself goes on. */
export async function within<Value>(
  limitMs: number,
  work: Promise<Value>,
  tooLate = `No answer within ${limitMs} ms`,
): Promise<Value> {
  const late = Promise.withResolvers<never>();
  const timer = setTimeout(() => late.reject(new Error(tooLate)), limitMs);
  try {
    return await Promise.race([work, late.promise]);
  } finally {
    clearTimeout(timer);
  }
}
