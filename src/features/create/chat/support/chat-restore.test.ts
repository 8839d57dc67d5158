/*
 * Checks when a page of chat history may be used again, and when a page that comes back into view
 * restores its chat. The cache tests count the calls of a stubbed loader. The restore tests drive
 * the controller through `openPage`, which writes the callbacks into one log and holds each
 * restore open until the test ends it. Emptying the log with `splice(0)` between steps makes the
 * next expectation cover just what came afterwards. Timers are faked, so time passes when a test
 * moves it.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { ref } from 'vue'
import type { ChatMessagePage } from '../api/chat-records'
import type { ChatWindowScope } from '../records/chat-window-scope'
import { openHistoryCache } from './chat-history-cache'
import { createChatRestoreController } from './chat-restore-controller'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

const pageUpTo = (lastSeq: number): ChatMessagePage => ({ items: [], lastSeq })

it('answers from a page of the last 15 seconds, unless the chat has gone on', async () => {
  const cache = openHistoryCache()
  const load = vi.fn(async () => pageUpTo(40))
  const read = (lastSeq: number) => cache.read('s', 'ana', { chatId: 'c1', lastSeq }, load)
  // The second read comes before the first is answered, so both have to share one load.
  await Promise.all([read(40), read(40)])
  await vi.advanceTimersByTimeAsync(14_000)
  await read(40)
  expect(load).toHaveBeenCalledTimes(1)
  // The page ends at 40, so it can't answer for a chat whose newest message is 41, however fresh
  // it is.
  await read(41)
  expect(load).toHaveBeenCalledTimes(2)
  cache.forgetPresented('s', 'ana', 'c1')
  await read(40)
  expect(load).toHaveBeenCalledTimes(3)
})

it('reads again what another had asked for before the newest message', async () => {
  const cache = openHistoryCache()
  const pages = [pageUpTo(40), pageUpTo(41)]
  const load = async () => pages.shift() ?? pageUpTo(0)
  const early = cache.read('s', 'ana', { chatId: 'c1', lastSeq: 40 }, load)
  // The first load is still under way. Joining it would hand a page up to 40 to a caller who knows
  // of message 41, so this read has to take the second page.
  const late = cache.read('s', 'ana', { chatId: 'c1', lastSeq: 41 }, load)
  expect([(await early).lastSeq, (await late).lastSeq]).toEqual([40, 41])
})

/** A chat page and a conversation that restores when the test says so. */
function openPage() {
  const log: string[] = []
  // Each restore adds its way to end here, and `end` takes the oldest first.
  const endings: ((outcome: 'applied' | 'superseded' | Error) => void)[] = []
  const page = { epoch: 1, active: true }
  const window = { isCurrent: true }
  let version = 0
  // `isCurrent` looks at `window` when it is called, so a test can change the answer after a
  // restore has started.
  const selection = () => ({ ownerId: 'ana', target: null, isCurrent: () => window.isCurrent })
  const windowScope: ChatWindowScope = {
    windowId: 'w',
    read: () => null,
    write: () => undefined,
    captureSelection: selection,
  }
  const restores = createChatRestoreController({
    conversation: {
      principalUserId: ref('ana'),
      currentChatId: ref('c1'),
      currentRestoreVersion: () => version,
      restore: () => {
        version += 1
        log.push('restore')
        return new Promise((resolve, reject) =>
          endings.push((outcome) => (outcome instanceof Error ? reject(outcome) : resolve(outcome))),
        )
      },
    },
    page,
    windowScope,
    session: () => ({ key: 's1', ownerId: 'ana', cacheHistory: true }),
    cache: openHistoryCache,
    onLoading: () => log.push('loading'),
    onReady: () => log.push('ready'),
    onError: () => log.push('error'),
  })
  return {
    log,
    restores,
    page,
    window,
    type: () => void (version += 1),
    // With no restore waiting, this settles nothing and just lets pending promises run on.
    async end(outcome: 'applied' | 'superseded' | Error = 'applied') {
      endings.shift()?.(outcome)
      await vi.advanceTimersByTimeAsync(0)
    },
    hide: () => void (page.active = false),
    // The raised epoch is what makes this a new visit.
    show() {
      Object.assign(page, { epoch: page.epoch + 1, active: true })
      void restores.start()
    },
  }
}

it('restores once for each visit, and shows the loading only at first', async () => {
  const { restores, log, end, hide, show } = openPage()
  void restores.start()
  void restores.start()
  expect(restores.pending.value).toBe(true)
  await end()
  expect(restores.pending.value).toBe(false)
  expect(log.splice(0)).toEqual(['restore', 'loading', 'ready'])
  hide()
  show()
  await end()
  expect(log).toEqual(['restore', 'ready'])
})

// A restore that ends behind a hidden page is kept as a preview, without `ready`. The next visit
// presents it, and until `positioned` is called another visit neither restores nor reports again.
it('asks for nothing again when the chat was restored while the page was hidden', async () => {
  const { restores, log, end, hide, show } = openPage()
  void restores.start()
  hide()
  await end()
  expect(restores.preview.value).toEqual({ ownerId: 'ana', chatId: 'c1' })
  expect(log.splice(0)).toEqual(['restore', 'loading'])
  show()
  await end()
  hide()
  show()
  expect(log.splice(0)).toEqual(['ready'])
  restores.positioned()
  hide()
  show()
  expect(log).toEqual(['restore'])
})

it('tells of a failed restore once, and tries again on the next visit', async () => {
  const { restores, log, end, hide, show } = openPage()
  void restores.start()
  await end(new Error('offline'))
  expect(log.splice(0)).toEqual(['restore', 'loading', 'error'])
  hide()
  show()
  await end()
  // No history has been shown yet, so the loading is told of again, unlike on a visit after a
  // success.
  expect(log).toEqual(['restore', 'loading', 'ready'])
})

it('drops a restore when the window is meant to show another chat', async () => {
  const { restores, log, end, window } = openPage()
  void restores.start()
  window.isCurrent = false
  await end()
  // The restore ended as `applied`, yet neither `ready` nor `error` follows, because the selection
  // is no longer current.
  expect(log.splice(0)).toEqual(['restore', 'loading'])
  window.isCurrent = true
  restores.reset()
  void restores.start()
  // The epoch is still 1: after `reset` the same visit can restore again.
  expect(log).toEqual(['restore', 'loading'])
})
