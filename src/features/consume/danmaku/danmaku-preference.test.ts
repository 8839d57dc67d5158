/*
 * Drives the preference store through a fake clock against a small in-memory server. The tests
 * change the choice, move time forward and then compare the snapshot with the list of writes that
 * reached the server. Since answers take 500 ms, a test can act while a read or a write is still
 * under way.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { createDanmakuPreferenceStore } from './danmaku-preference'

// The store picks up setTimeout when it is created, so the clock must be replaced before openStore
// runs.
beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

/** A store whose server answers half a second later. */
function openStore({ saved = true } = {}) {
  const server = { enabled: saved, revision: 1, isDown: false }
  const written: boolean[] = []
  const answer = async () => {
    await new Promise((resolve) => setTimeout(resolve, 500))
    // Checked after the wait, so a server that goes down or comes back meanwhile decides the
    // outcome.
    if (server.isDown) throw new Error('down')
    return { enabled: server.enabled, revision: server.revision, updatedAt: null }
  }
  const store = createDanmakuPreferenceStore({
    // Makes the spread factor 0.8 + 0.4 * 0.5 = 1, so retries wait exactly as long as the table
    // says.
    random: () => 0.5,
    transport: {
      getPreference: answer,
      async putPreference(enabled) {
        written.push(enabled)
        if (!server.isDown) Object.assign(server, { enabled, revision: server.revision + 1 })
        return answer()
      },
    },
  })
  return { store, server, written, seen: () => store.getSnapshot() }
}

const settle = () => vi.advanceTimersByTimeAsync(2000)

it("keeps a guest's choice to itself", async () => {
  const { store, written, seen } = openStore()
  expect(seen()).toMatchObject({ enabled: true, hydrated: true })
  store.setGuestEnabled(false)
  await store.hydrate()
  expect(seen()).toMatchObject({ identity: 'guest', enabled: false, syncing: false })
  expect(written).toEqual([])
})

it('takes a user at their last word, in as few writes as possible', async () => {
  const { store, written, seen } = openStore()
  store.login('ana')
  await settle()
  // The first call starts a write of false; the other two only replace the wanted value. It is
  // false again when the answer comes, so nothing more is written.
  for (const enabled of [false, true, false]) store.setEnabled(enabled)
  expect(seen()).toMatchObject({ enabled: false, syncing: true })
  await settle()
  expect(written).toEqual([false])
  expect(seen()).toMatchObject({ enabled: false, syncing: false, revision: 2 })

  store.setEnabled(true)
  store.setEnabled(false)
  await settle()
  expect(written).toEqual([false, true, false])
})

it('tries a lost write again, after 1, 2 and 5 seconds', async () => {
  const { store, server, written, seen } = openStore()
  store.login('ana')
  await settle()
  server.isDown = true
  store.setEnabled(false)
  // Each round stops 1 ms short of the next try: the write fails after 500 ms, the retry comes
  // 1000 ms later, and at 1499 ms there is still one write.
  for (const [waitMs, count] of [
    [500 + 999, 1],
    [1 + 500 + 1999, 2],
    [1 + 500 + 4999, 3],
  ] as const) {
    await vi.advanceTimersByTimeAsync(waitMs)
    expect(written).toHaveLength(count)
  }
  server.isDown = false
  await settle()
  expect(seen()).toMatchObject({ enabled: false, syncing: false })
})

it('does not undo a choice that the server has not heard of yet', async () => {
  const { store, server, seen } = openStore()
  store.login('ana')
  await settle()
  server.isDown = true
  store.setEnabled(false)
  await vi.advanceTimersByTimeAsync(600)
  server.isDown = false
  // The read ends 1100 ms after the choice, before the retry at 1500 ms. It needs the clock to
  // move, so awaiting hydrate alone would hang.
  await Promise.all([store.hydrate(), vi.advanceTimersByTimeAsync(500)])
  expect(seen()).toMatchObject({ enabled: false, hydrated: true, syncing: true })
})

it("never gives one user another one's answer", async () => {
  const { store, server, seen } = openStore({ saved: false })
  store.login('ana')
  await vi.advanceTimersByTimeAsync(400)
  store.login('ben')
  server.enabled = true
  await vi.advanceTimersByTimeAsync(200)
  // Ana's answer came in at 500 ms and was dropped; otherwise hydrated would be true. Ben's is due
  // at 900 ms.
  expect(seen()).toMatchObject({ enabled: true, hydrated: false })
  store.logout()
  await settle()
  expect(seen()).toMatchObject({ identity: 'guest', enabled: true, hydrated: true })
})
