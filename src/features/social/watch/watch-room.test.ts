/*
 * Tests how a room follows its events, first on the bare room log and then through the room and
 * invitation pages against a fake server. That server keeps one `log`, which commands append to,
 * the events route returns and the snapshot's `lastSequence` is counted from. The routes read
 * `command`, `delivery` and `isReachable` when a request comes in, so a test can change the
 * server's behaviour halfway. Time is faked, so the tests move it on themselves wherever a page
 * has to load or recover.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { getAccountState } from '@/features/account/account-state'
import { openAccountApp, signInAs, type AccountApp } from '../../../../tests/support/account-app'
import { closePageSetups, openPageSetup } from '../../../../tests/support/page-setup'
import { applyWatchPartyEvents, openRoomLog, takeRoomSnapshot } from './room-log'
import { useWatchInvitations } from './use-watch-invitations'
import { useWatchRoom } from './use-watch-room'
import { decodeWatchPartyEvents, type WatchPartySnapshot } from './watch-party-records'

/**
 * The room stands at sequence 4, so the next event it can take is 5.
 */
const snapshot: WatchPartySnapshot = {
  partyId: 'p',
  releaseId: 'r',
  hostId: 'h',
  state: 'open',
  lastSequence: 4,
  position: 0,
  playbackState: 'paused',
  readyMemberIds: ['h'],
  readyState: 'waiting',
}
/**
 * The id is made from the sequence, so two events with the same sequence are also duplicates by
 * id.
 */
const wire = (sequence: number, kind = 'chat', payload = {}) => ({ eventId: `e${sequence}`, sequence, kind, payload })
/**
 * Goes through the real decoder with cursor 0, so the sequences given in one call have to rise.
 */
function events(...items: object[]) {
  const decoded = decodeWatchPartyEvents({ items }, 0)
  if (!decoded.ok) throw new Error(decoded.reason)
  return decoded.data
}

it('follows events only one after the other', () => {
  const room = openRoomLog(snapshot)
  // 5 and 6 would follow 4, but 7 is missing before 8. Nothing of the batch is kept: the snapshot
  // still says 4.
  const gap = applyWatchPartyEvents(room, events(wire(5), wire(6), wire(8)))
  expect(gap).toMatchObject({ phase: 'unknown', snapshot: { lastSequence: 4 } })
  // 3 lies behind the room's 4 and is passed over, then 5 closes the gap and the room is ready
  // again. Playing also empties the list of ready members.
  const played = applyWatchPartyEvents(gap, events(wire(3), wire(5, 'play', { position: 9 })))
  expect(played).toMatchObject({
    phase: 'ready',
    snapshot: { lastSequence: 5, playbackState: 'playing', position: 9, readyMemberIds: [] },
  })
  // The decoder gives an event of an unknown kind no position, so 70 is not taken over and 9
  // stays. Its sequence still counts, or 7 would leave a gap.
  expect(applyWatchPartyEvents(played, events(wire(6, 'confetti', { position: 70 }), wire(7)))).toMatchObject({
    phase: 'ready',
    snapshot: { lastSequence: 7, position: 9 },
  })
  // The server's copy is late: the room stays as it is, and open.
  expect(takeRoomSnapshot(played, snapshot)).toEqual(played)
  // The second item doesn't rise above the first, which spoils the whole answer and not just that
  // item.
  expect(decodeWatchPartyEvents({ items: [wire(2), wire(2)] }, 0)).toMatchObject({ reason: '共看事件发生重放或倒退' })
})

type Reply = { data?: unknown; status?: number; error?: string }
const LOST: Reply = { status: 500, error: 'boom' }
let app: AccountApp
let isReachable: boolean
let log: ReturnType<typeof wire>[]
let command: () => Reply
let sent: () => Record<string, unknown>[]
let delivery: (conversationId: unknown) => Reply

beforeEach(() => {
  vi.useFakeTimers()
  log = []
  isReachable = true
  // Four events came before the test, and the log holds the later ones, so the snapshot never
  // contradicts the events route.
  const party = () => ({ data: { ...snapshot, lastSequence: 4 + log.length } })
  // `push` gives the new length, so minus one is the place of the event just added. With an empty
  // log, event 5 goes in, `push` gives 1 and `log[0]` is the answer.
  command = () => ({ data: log[log.push(wire(5 + log.length)) - 1] })
  delivery = () => LOST
  app = openAccountApp({
    '/api/v1/watch-parties': party,
    '/api/v1/watch-parties/p': () => (isReachable ? party() : LOST),
    '/api/v1/watch-parties/p/events': () => ({ data: { items: log } }),
    '/api/v1/watch-parties/p/commands': () => command(),
    '/api/v1/watch-parties/p/invites': () => ({ data: { capabilityId: 'i', expiresAt: null } }),
    '/api/v1/messages': ({ body }) => delivery(body.conversationId),
    '/api/v1/conversations': () => ({
      data: {
        items: ['a', 'b'].map((conversationId) => ({
          conversationId,
          participantIds: ['me', conversationId],
          folded: false,
          lastSequence: 0,
          readThroughSequence: 0,
          unreadCount: 0,
        })),
        strangerFolder: { count: 0, items: [] },
      },
    }),
  })
  sent = () => app.sent.filter(({ path }) => path.endsWith('/commands')).map(({ body }) => body)
  signIn('chenmo')
})
afterEach(() => {
  closePageSetups()
  app.close()
  vi.useRealTimers()
})
function signIn(userId: string): void {
  signInAs(userId)
  getAccountState().login(userId)
}

it('sends what nobody knows the end of again before anything new', async () => {
  const { result: room } = openPageSetup(useWatchRoom, { partyId: 'p' })
  await vi.advanceTimersByTimeAsync(100)
  // Kept so that the working answer can be put back after the losses.
  const answer = command
  command = () => LOST
  expect(await room.chat('到第三集了吗')).toBe(false)
  expect(await room.chat('在吗')).toBe(false)
  expect(room.status.value).toBe('上一条共看命令结果未知，请等待恢复或用相同内容重试')
  command = answer
  await vi.advanceTimersByTimeAsync(100)
  expect(await room.chat('在吗')).toBe(true)
  // The lost command keeps its number 5 each time it is repeated, which lets the server recognise
  // it. The second call to `chat` repeats it too, in place of its own text, and "在吗" gets 6 only
  // after 5 is settled.
  expect(sent().map(({ clientSequence, text }) => `${Number(clientSequence)} ${String(text)}`)).toEqual([
    '5 到第三集了吗',
    '5 到第三集了吗',
    '5 到第三集了吗',
    '6 在吗',
  ])
})

it('opens by itself once the server answers, and closes for another person', async () => {
  isReachable = false
  const { result: room } = openPageSetup(useWatchRoom, { partyId: 'p' })
  await vi.advanceTimersByTimeAsync(3000)
  expect([room.snapshot.value, room.status.value]).toEqual([null, '共看快照加载结果未知，请重试'])
  isReachable = true
  // Nothing is called on the room in between: only the passing of time may open it.
  await vi.advanceTimersByTimeAsync(4000)
  expect([room.snapshot.value?.partyId, room.status.value]).toEqual(['p', ''])
  signIn('linwan')
  // The room was opened for the former account, so the new one can't write in it, and no command
  // leaves the phone.
  expect(await room.chat('在吗')).toBe(false)
  expect([room.snapshot.value, sent()]).toEqual([null, []])
})

it('says why a command was refused for as long as nothing else is tried, though the room itself is fine', async () => {
  const { result: room } = openPageSetup(useWatchRoom, { partyId: 'p' })
  await vi.advanceTimersByTimeAsync(100)
  const answer = command
  command = () => ({ status: 409, error: 'party_not_ready' })
  await room.chat('在吗')
  await vi.advanceTimersByTimeAsync(10_000)
  expect([room.status.value, room.canCommand.value]).toEqual(['共看命令不满足当前房间状态', true])
  command = answer
  await room.chat('在吗')
  expect(room.status.value).toBe('')
})

it('tells of a word that is refused before the next one goes through', async () => {
  const { result: room } = openPageSetup(useWatchRoom, { partyId: 'p' })
  await vi.advanceTimersByTimeAsync(100)
  const answer = command
  command = () => LOST
  await room.chat('到第三集了吗')
  // Puts the working answer back on its first use, so just one command is refused. That is the
  // repeated older word, and the new one then goes through within the same call to `chat`.
  command = () => {
    command = answer
    return { status: 409, error: 'client_sequence_stale' }
  }
  expect(await room.chat('在吗')).toBe(true)
  await vi.advanceTimersByTimeAsync(100)
  expect(room.status.value).toBe('“到第三集了吗”未能发出：共看命令不满足当前房间状态')
})

/**
 * Confirms the newest message sent to this conversation by repeating its `clientMessageId`, which
 * is made by the page and not known to the test beforehand.
 */
function receipt(conversationId: unknown): Reply {
  const { clientMessageId } = app.sent.filter(({ body }) => body.conversationId === conversationId).at(-1)?.body ?? {}
  return { data: { messageId: 'm', conversationId, clientMessageId, sequence: 1, createdAt: '2026-12-24T12:00:00Z' } }
}

it('lets everybody in whom the server can reach, into one room', async () => {
  const { result: page } = openPageSetup(useWatchInvitations, { releaseId: 'r' })
  await vi.advanceTimersByTimeAsync(100)
  page.toggle('a')
  page.toggle('b')
  const ids = () => app.sent.filter(({ path }) => path === '/api/v1/messages').map(({ body }) => body.clientMessageId)
  delivery = (id) => (id === 'a' ? receipt(id) : LOST)
  await page.invite()
  expect(page.status.value).toBe('已有 1/2 个邀请获服务端确认；请重试以完成剩余投递')
  delivery = (id) => (id === 'a' ? receipt(id) : { status: 403, error: 'dm_forbidden' })
  // "a" is confirmed already and "b" is now refused for good, so nothing is left to retry and the
  // page goes on to the room.
  await page.invite()
  // One id for each conversation: had the second attempt for "b" used a new id, there would be
  // three.
  expect(new Set(ids()).size).toBe(2)
  expect(app.opened.at(-1)).toBe('navigate /pages/social/watch-room?partyId=p')
  expect(app.sent.filter(({ path }) => path === '/api/v1/watch-parties')).toHaveLength(1)
})

it('goes on to the one room that was made, also when the phone was put away meanwhile', async () => {
  const { result: page, show, hide } = openPageSetup(useWatchInvitations, { releaseId: 'r' })
  await vi.advanceTimersByTimeAsync(100)
  page.toggle('a')
  delivery = receipt
  // Not awaited yet, so that the page is hidden while the invitations are still under way.
  const invited = page.invite()
  hide()
  await invited
  // A hidden page must not navigate. The step is kept until the page is shown again.
  expect(app.opened).toEqual([])
  show()
  expect(app.opened).toEqual(['navigate /pages/social/watch-room?partyId=p'])
  expect(app.sent.filter(({ path }) => path === '/api/v1/watch-parties')).toHaveLength(1)
})
