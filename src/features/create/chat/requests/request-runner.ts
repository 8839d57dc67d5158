/** Why an operation has no result. Callers tell the reasons apart by `code`. */
export class RequestOperationError extends Error {
  constructor(
    readonly code: 'request_operation_cancelled' | 'request_operation_timeout' | 'request_operation_preempted',
  ) {
    super(code)
  }
}

export interface OperationContext {
  signal: AbortSignal
  /** Whether anybody still waits for the result. */
  isCurrent(): boolean
  /** Called at once when the operation has been cancelled already. */
  onCancel(handler: (error: Error) => void): void
}

export interface RunOptions {
  /** Operations of one scope can be cancelled together. */
  scope?: string
  /** Waits for one of the few background slots. */
  background?: boolean
  /** A user waits for it: it goes first, and may push a background operation out. */
  interactive?: boolean
  signal?: AbortSignal
  isCurrent?(): boolean
  /** Counted from now, so waiting for a slot is part of it. */
  timeoutMs?: number
  timeoutError?: Error
}

export interface RequestRunner {
  /** Joins the operation that is under way under the same key; then the other arguments don't count. */
  run<T>(key: string, operation: (context: OperationContext) => Promise<T>, options?: RunOptions): Promise<T>
  prioritize(key: string): void
  isPending(key: string): boolean
  isInteractive(key: string): boolean
  cancelScope(scope: string): void
  cancelAll(): void
}

interface Entry {
  readonly promise: Promise<unknown>
  readonly scope?: string
  readonly isBackground: boolean
  isInteractive: boolean
  isStarted: boolean
  start(): void
  cancel(error: Error): void
}

const DEADLINE_MS = 60_000

const cancelled = (): Error => new RequestOperationError('request_operation_cancelled')

/** Runs operations by key, so that none runs twice at the same time, and only a few in the background. */
export function createRequestRunner(backgroundSlots = 3): RequestRunner {
  /** In the order in which they were asked for. */
  const entries = new Map<string, Entry>()
  let isSuspended = false

  const holdsSlot = (entry: Entry): boolean => entry.isBackground && entry.isStarted
  const hasFreeSlot = (): boolean => [...entries.values()].filter(holdsSlot).length < backgroundSlots

  function startWaiting(): void {
    if (isSuspended) return
    const waiting = [...entries.values()].filter((entry) => !entry.isStarted)
    waiting.sort((first, second) => Number(second.isInteractive) - Number(first.isInteractive))
    // One that has become pointless makes room and calls this again.
    for (const entry of waiting) if (!entry.isStarted && hasFreeSlot()) entry.start()
  }

  function prioritize(key: string): void {
    const entry = entries.get(key)
    if (!entry) return
    entry.isInteractive = true
    if (!entry.isStarted && !hasFreeSlot()) {
      const victim = [...entries.values()].find((other) => holdsSlot(other) && !other.isInteractive)
      victim?.cancel(new RequestOperationError('request_operation_preempted'))
    }
    startWaiting()
  }

  function cancelWhere(isMeant: (entry: Entry) => boolean): void {
    isSuspended = true
    for (const entry of [...entries.values()].filter(isMeant)) entry.cancel(cancelled())
    isSuspended = false
  }

  return {
    run<T>(key: string, operation: (context: OperationContext) => Promise<T>, options: RunOptions = {}): Promise<T> {
      const pending = entries.get(key)
      if (pending) {
        if (options.interactive) prioritize(key)
        // A key always stands for the same kind of operation.
        return pending.promise as Promise<T>
      }
      const { entry, promise } = createEntry(operation, options, {
        isPending: (): boolean => entries.get(key) === entry,
        remove: () => void entries.delete(key),
        startWaiting,
      })
      entries.set(key, entry)
      if (options.signal?.aborted) entry.cancel(cancelled())
      else if (!entry.isBackground || hasFreeSlot()) entry.start()
      else if (entry.isInteractive) prioritize(key)
      return promise
    },
    prioritize,
    isPending: (key) => entries.has(key),
    isInteractive: (key) => entries.get(key)?.isInteractive ?? false,
    cancelScope(scope) {
      cancelWhere((entry) => entry.scope === scope)
      startWaiting()
    },
    cancelAll: () => cancelWhere(() => true),
  }
}

interface EntryPlace {
  isPending(): boolean
  remove(): void
  startWaiting(): void
}

function createEntry<T>(
  operation: (context: OperationContext) => Promise<T>,
  options: RunOptions,
  place: EntryPlace,
): { entry: Entry; promise: Promise<T> } {
  const { scope, background = false, interactive = false, signal, timeoutMs = DEADLINE_MS } = options
  const { timeoutError = new RequestOperationError('request_operation_timeout') } = options
  let resolve: (value: T) => void = () => undefined
  let reject: (error: unknown) => void = () => undefined
  const promise = new Promise<T>((onResolve, onReject) => {
    resolve = onResolve
    reject = onReject
  })
  // Callers that wait hear of a failure. When nobody does, it isn't reported as an unhandled one.
  promise.catch(() => undefined)
  const abort = new AbortController()
  const cancelHandlers = new Set<(error: Error) => void>()
  const deadline = setTimeout(() => cancel(timeoutError), timeoutMs)
  const cancelByCaller = (): void => cancel(cancelled())
  signal?.addEventListener('abort', cancelByCaller, { once: true })

  const isCurrent = (): boolean => place.isPending() && options.isCurrent?.() !== false

  /** Once, and only while the entry still stands for its key. */
  function finish(settle: () => void): void {
    if (!place.isPending()) return
    place.remove()
    clearTimeout(deadline)
    signal?.removeEventListener('abort', cancelByCaller)
    settle()
    cancelHandlers.clear()
    place.startWaiting()
  }

  function cancel(error: Error): void {
    finish(() => {
      abort.abort(error)
      for (const handler of cancelHandlers) callQuietly(handler, error)
      reject(error)
    })
  }

  function onCancel(handler: (error: Error) => void): void {
    if (isCurrent()) cancelHandlers.add(handler)
    else callQuietly(handler, cancelled())
  }

  function start(): void {
    if (!isCurrent()) return cancel(cancelled())
    entry.isStarted = true
    const work = async (): Promise<T> => operation({ signal: abort.signal, isCurrent, onCancel })
    work().then(
      (value) => {
        const settle = isCurrent() ? () => resolve(value) : () => reject(cancelled())
        finish(settle)
      },
      (error: unknown) => finish(() => reject(error)),
    )
  }

  const entry: Entry = {
    promise,
    scope,
    isBackground: background,
    isInteractive: interactive,
    isStarted: false,
    start,
    cancel,
  }
  return { entry, promise }
}

function callQuietly(handler: (error: Error) => void, error: Error): void {
  try {
    handler(error)
  } catch {
    // The next handler is called all the same.
  }
}
