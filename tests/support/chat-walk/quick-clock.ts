import { AsyncLocalStorage } from 'node:async_hooks'
import { vi } from 'vitest'

/** The time between the start of an app and its end. What has ended does nothing more, and hears of nothing. */
export interface Life {
  readonly owner: string
  /** What its phone has stored. */
  readonly stored: Map<string, string>
  isOver: boolean
  /** Brings a plain request to the server. */
  request?(method: string, path: string, body: object): Promise<object>
}

/** Tells whose code is running, however often it has waited. */
export const lives = new AsyncLocalStorage<Life>()

interface Timer {
  at: number
  order: number
  everyMs?: number
  life?: Life
  call(): void
}

const nextTurn = setImmediate
const PlainDate = Date
/** Over all clocks: who still knows a timer of an earlier one must not stop another by its name. */
let timersSet = 0

/** A clock that moves only when it is told to, and takes no time for it. Its timers end with the app that has set them. */
export function startQuickClock() {
  const timers = new Map<number, Timer>()
  let now = Date.parse('2026-05-01T08:00:00Z')

  function set(call: (...args: unknown[]) => void, delayMs = 0, everyMs?: number, args: unknown[] = []): number {
    timersSet += 1
    const at = now + Math.max(0, Number(delayMs) || 0)
    timers.set(timersSet, { at, order: timersSet, everyMs, life: lives.getStore(), call: () => call(...args) })
    return timersSet
  }
  const clear = (id?: number): void => void (id !== undefined && timers.delete(id))
  const settled = (): Promise<void> => new Promise((resolve) => void nextTurn(resolve))

  vi.stubGlobal('setTimeout', (call: () => void, delayMs?: number, ...args: unknown[]) =>
    set(call, delayMs, undefined, args),
  )
  vi.stubGlobal('setInterval', (call: () => void, everyMs = 0) => set(call, everyMs, everyMs))
  vi.stubGlobal('clearTimeout', clear)
  vi.stubGlobal('clearInterval', clear)
  // It is asked so often that a spy, which remembers each call, would take most of the time.
  const readNow = (): number => now
  const performanceNow = { now: readNow, timeOrigin: 0 }
  vi.stubGlobal(
    'performance',
    new Proxy(performance, {
      get: (all, key) => Reflect.get(key in performanceNow ? performanceNow : all, key) as unknown,
    }),
  )
  vi.stubGlobal('Date', new Proxy(PlainDate, { get: (all, key) => (key === 'now' ? readNow : Reflect.get(all, key)) }))

  function takeNext(until: number): [number, Timer] | undefined {
    let next: [number, Timer] | undefined
    for (const one of timers) {
      const [, { at, order }] = one
      if (at <= until && (!next || at < next[1].at || (at === next[1].at && order < next[1].order))) next = one
    }
    return next
  }

  return {
    settled,
    async pass(durationMs: number): Promise<void> {
      const until = now + durationMs
      await settled()
      for (let next = takeNext(until); next; next = takeNext(until)) {
        const [id, timer] = next
        now = Math.max(now, timer.at)
        if (timer.everyMs) timer.at += Math.max(1, timer.everyMs)
        else timers.delete(id)
        if (timer.life?.isOver) timers.delete(id)
        else if (timer.life) lives.run(timer.life, timer.call)
        else lives.exit(timer.call)
        await settled()
      }
      now = until
    },
  }
}

const TAG = /~\d+~/g
let livesBegun = 0

export const beginLife = (stored: Map<string, string>): Life => {
  livesBegun += 1
  return { owner: `walker~${livesBegun}~`, stored, isOver: false }
}

/**
 * All lives of a phone share what it has stored, though not what they remember: each knows its owner by a name of its own.
 */
export function createSharedStorage(stored: () => Map<string, string> | undefined): Storage {
  const own = (text: string): string => text.replaceAll('~~', lives.getStore()?.owner.match(TAG)?.[0] ?? '~~')
  const shared = (text: string): string => text.replace(TAG, '~~')
  const texts = (): Map<string, string> => stored() ?? new Map<string, string>()
  const isOver = (): boolean => lives.getStore()?.isOver ?? false
  return {
    get length() {
      return texts().size
    },
    key: (index) => own([...texts().keys()][index] ?? ''),
    getItem(key) {
      const text = texts().get(shared(key))
      return text === undefined ? null : own(text)
    },
    setItem: (key, text) => void (isOver() || texts().set(shared(key), shared(text))),
    removeItem: (key) => void (isOver() || texts().delete(shared(key))),
    clear: () => texts().clear(),
  }
}
