/**
 * Gives what the work gives, or fails when that takes longer. The work itself goes on, and what comes of it then is
 * ignored. Anything but a number above 0 is no limit.
 */
export async function settleWithin<T>(work: Promise<T>, limitMs: number, createError: () => Error): Promise<T> {
  if (!Number.isFinite(limitMs) || limitMs <= 0) return work
  let timer: ReturnType<typeof setTimeout> | undefined
  const timeUp = new Promise<never>((_resolve, reject) => {
    timer = setTimeout(() => reject(createError()), limitMs)
  })
  try {
    return await Promise.race([work, timeUp])
  } finally {
    clearTimeout(timer)
  }
}
