export interface ImageLoadReport {
  /** No picture is waited for any more. */
  ready: boolean
  /** The pictures that have failed: something else stands in for them. */
  fallbackKeys: readonly string[]
}

interface ImageLoadWatchdogOptions {
  onChange(report: ImageLoadReport): void
  onSlow?(): void
  timeoutMs?: number
  /** A picture that says nothing for so long has failed. */
  giveUpMs?: number
  schedule?(task: () => void, delayMs: number): unknown
  cancel?(timer: unknown): void
}

export type ImageLoadWatchdog = ReturnType<typeof createImageLoadWatchdog>

/** Waits for pictures, one set of them at a time, and tells when that takes long. Each set is an epoch. */
export function createImageLoadWatchdog({
  onChange,
  onSlow,
  timeoutMs = 1500,
  giveUpMs = 10_000,
  schedule = (task, delayMs) => setTimeout(task, delayMs),
  cancel = (timer) => clearTimeout(timer as number),
}: ImageLoadWatchdogOptions) {
  const settled = new Set<string>()
  const failed = new Set<string>()
  let pending = new Set<string>()
  let epoch = 0
  let armedEpoch = 0
  let slowEpoch = 0
  let timer: unknown

  const report = (): void => onChange({ ready: pending.size === 0, fallbackKeys: [...failed] })
  const isWaiting = (asked: number): boolean => asked === epoch && pending.size > 0

  function setTimer(task: () => void, delayMs: number): void {
    stopTimer()
    timer = schedule(task, delayMs)
  }
  function stopTimer(): void {
    if (timer !== undefined) cancel(timer)
    timer = undefined
  }

  function begin(keys: Iterable<string>, { deferTimeout = false } = {}): number {
    stopTimer()
    epoch += 1
    pending = new Set([...keys].filter((key) => !settled.has(key)))
    report()
    if (!deferTimeout) armTimeout(epoch)
    return epoch
  }

  /** The time counts from here. */
  function armTimeout(asked: number): void {
    if (!isWaiting(asked) || armedEpoch === asked) return
    armedEpoch = asked
    setTimer(() => expire(asked), timeoutMs)
  }

  function expire(asked: number): void {
    if (!isWaiting(asked) || slowEpoch === asked) return
    slowEpoch = asked
    setTimer(() => giveUp(asked), giveUpMs - timeoutMs)
    onSlow?.()
  }

  function giveUp(asked: number): void {
    if (isWaiting(asked)) [...pending].forEach(fail)
  }

  function settle(key: string): void {
    settled.add(key)
    if (!pending.delete(key) || pending.size > 0) return
    stopTimer()
    report()
  }

  function fail(key: string): void {
    if (failed.has(key)) return
    failed.add(key)
    settled.add(key)
    pending.delete(key)
    if (pending.size === 0) stopTimer()
    report()
  }

  function dispose(): void {
    epoch += 1
    stopTimer()
  }

  return { begin, armTimeout, expire, settle, fail, dispose }
}
