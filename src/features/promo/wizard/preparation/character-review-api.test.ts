/*
 * Runs the character API against a stubbed `fetch`, with storage and session taken from the app's
 * own modules. Each test fills `answers` with what the server says, and `sent` gathers the
 * operation keys of the POST requests. The record of an action lives in storage, so a second
 * `open()` followed by `restore()` plays an app that was started anew. One test goes through
 * `createCharacterReview` to see the same rules from the flow above.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { getConsumerSession } from '@/api/consumer-auth'
import { messages } from '@/platform/messages/message-state'
import { storage } from '@/platform/storage'
import type { PromoCharacterRequest } from '../../workbench/records/character-request'
import { digest, medium } from '../../workbench/records/test-records'
import { createCharacterReview } from '../flow/character-review'
import { createFlowCore } from '../flow/flow-core'
import { createPromoCharacterReviewApi } from './character-review-api'

/**
 * The `sub` in the first part is what tells 'owner' from 'another' here.
 */
const token = (userId: string): string => `${btoa(JSON.stringify({ sub: userId })).replace(/=+$/, '')}.signature`
/**
 * Names the same look as `look()`, so it is accepted as the receipt for it.
 */
const receipt = { prepared_ref: 'look', package_digest: digest('a') }

const look = (more: object = {}) =>
  ({
    ...receipt,
    package_ref: 'package',
    state: 'waiting',
    evidence_ref: null,
    feedback: '',
    command: { package: { items: [{ subject: { kind: 'character_look', definition: '', media: [medium('face')] } }] } },
    ...more,
  }) as NonNullable<PromoCharacterRequest['current']>

/**
 * What the server says to "METHOD path", or the status with which it refuses. A request without an answer here is lost on the way.
 */
let answers: Record<string, object | number>
/**
 * The operation key of each POST, in order. It is noted before the answer is looked up, so lost
 * requests count too.
 */
let sent: string[]

beforeEach(() => {
  // A record left over from another test would count as a pending action after `restore()`.
  storage.keys().forEach((key) => storage.remove(key))
  getConsumerSession().setSession({ accessToken: token('owner') })
  answers = {}
  sent = []
  vi.stubGlobal('fetch', async (address: string, init: RequestInit = {}) => {
    // Keeps what follows 'requests' and replaces the random operation key with a fixed word:
    // '/grandma/operations/' plus a key becomes 'GET /grandma/operation'. Nothing follows for the
    // list, so its call is 'GET ' with a space at the end.
    const call = `${init.method} ${address.replace(/^.*requests/, '').replace(/operations\/.*/, 'operation')}`
    if (init.method === 'POST') sent.push(JSON.parse(String(init.body)).operation_key as string)
    const answer = answers[call]
    // `fetch` rejects with a `TypeError` when the network fails, which is how a lost request looks
    // to the client.
    if (answer === undefined) throw new TypeError('Failed to fetch')
    const isRefusal = typeof answer === 'number'
    return new Response(JSON.stringify(isRefusal ? {} : answer), { status: isRefusal ? answer : 200 })
  })
})
afterEach(() => {
  getConsumerSession().clearSession({ notify: false })
  vi.unstubAllGlobals()
})

const open = (onInvalidated: () => void = () => undefined) =>
  createPromoCharacterReviewApi('production', 'owner', onInvalidated)

it('says nothing twice, though the answer was lost and the app started anew', async () => {
  // No answers are set yet, so the request is lost and its record stays in storage.
  await expect(open().act('grandma', look(), 'accepted')).rejects.toMatchObject({ code: 'network_error' })
  const api = open()
  api.restore()
  // Until `recover` has asked the server, both a new action and a retry are turned down without
  // sending anything.
  await expect(api.act('grandma', look(), 'accepted')).rejects.toThrow('请先核对原操作')
  await expect(api.retry()).rejects.toThrow('请先核对原操作')
  answers = { 'GET /grandma/operation': { applied: false }, 'POST /grandma/events': receipt }
  await api.recover()
  expect(api.retryReady()).toBe(true)
  expect(await api.retry()).toEqual(receipt)
  // Two requests under one operation key: the retry repeats the first one instead of making a new
  // action.
  expect([sent.length, new Set(sent).size, api.pending()]).toEqual([2, 1, null])
  const next = open()
  next.restore()
  expect(next.pending()).toBeNull()
})

it.each([403, 409, 410])(
  'lets go of what was refused, once the server says that nothing was done: %i',
  async (status) => {
    answers = { 'POST /grandma/events': status, 'GET /grandma/operation': { applied: false } }
    await expect(open().act('grandma', look(), 'feedback', '再老一些')).rejects.toMatchObject({ status })
    // The 403 has ended the first object, so the mark is looked for through a new one, which can
    // only know it from storage.
    const api = open()
    api.restore()
    expect(api.pending()?.rejected).toBe(true)
    await api.recover()
    // `applied: false` alone would allow a retry. Together with the mark it drops the record, so
    // there is nothing left to repeat.
    expect([api.pending(), api.retryReady()]).toEqual([null, false])
  },
)

it('lets a creator say something else at once after a refusal', async () => {
  answers = { 'POST /grandma/events': 422, 'GET /grandma/operation': { applied: false }, 'GET ': { items: [] } }
  const core = createFlowCore()
  core.flow.ownerId = 'owner'
  core.show()
  const createApi = () => open()
  const { bind, feedback, review } = createCharacterReview({ core, flow: core.flow, isOpen: () => true, createApi })
  bind('production')
  const grandma = { request_ref: 'grandma', current: look() } as PromoCharacterRequest
  // The refusal is followed by the question what became of it; the answer clears the way, and the
  // next feedback goes out with other words.
  expect(await feedback(grandma, '再老一些')).toBe(false)
  expect([review.isPending, messages.state.toast?.text]).toEqual([false, '修改意见未被受理，请修改后重试'])
  answers['POST /grandma/events'] = receipt
  expect(await feedback(grandma, '头发白一些')).toBe(true)
})

// Neither the reply to the action nor the later answer about it names the look that was sent. Both
// are turned down and the record stays, because the fate of the action is still unknown.
it('keeps what it has sent when the answer is about another look', async () => {
  const other = { ...receipt, package_digest: digest('b') }
  answers = { 'POST /grandma/events': other, 'GET /grandma/operation': { applied: true, receipt: other } }
  const api = open()
  await expect(api.act('grandma', look(), 'accepted')).rejects.toThrow('原操作回执不匹配')
  await expect(api.recover()).rejects.toThrow('原操作回执不匹配')
  expect(api.pending()).not.toBeNull()
})

// The last value is the number of requests expected. An emoji takes two UTF-16 units, so 4000 of
// them have a `length` of 8000: the limit counts characters, not units. Spaces alone are too
// little for feedback but do no harm to a yes.
it.each([
  ['a comment of 4000 emoji', look(), 'feedback', '🙂'.repeat(4000), 1],
  ['one more', look(), 'feedback', '🙂'.repeat(4001), 0],
  ['nothing but spaces', look(), 'feedback', '  ', 0],
  ['a yes without a word', look(), 'accepted', '  ', 1],
  ['a look that was judged before', look({ state: 'accepted' }), 'accepted', '', 0],
] as const)('sends %s, or not', async (_, current, action, comment, count) => {
  answers = { 'POST /grandma/events': receipt }
  // Some rows are turned down by `act` itself; only the number of requests matters here.
  await open()
    .act('grandma', current, action, comment)
    .catch(() => undefined)
  expect(sent).toHaveLength(count)
})

it('shows only the very picture that is judged', async () => {
  const path = `GET /grandma/media/face?prepared_ref=look&package_digest=${digest('a')}`
  const picture = { url: 'data:image/webp;base64,AAAA', sha256: digest('b'), byte_count: 1200 }
  answers = { [path]: picture }
  expect(await open().image('grandma', look(), 'face')).toBe(picture.url)
  // Each round changes one thing: the size, the hash or the picture type.
  for (const wrong of [{ byte_count: 1201 }, { sha256: digest('c') }, { url: 'data:image/svg+xml;base64,AAAA' }]) {
    answers = { [path]: { ...picture, ...wrong } }
    await expect(open().image('grandma', look(), 'face')).rejects.toThrow('图片内容与当前候选不匹配')
  }
})

it('ends once, when the server refuses access or somebody else signs in', async () => {
  const onInvalidated = vi.fn()
  answers = { 'GET ': 403 }
  const api = open(onInvalidated)
  await expect(api.list()).rejects.toMatchObject({ status: 403 })
  // The second call fails before anything is sent, as the first refusal has ended the object.
  await expect(api.list()).rejects.toThrow('登录状态已变化，请重新进入')
  expect(onInvalidated).toHaveBeenCalledTimes(1)
  open(onInvalidated)
  getConsumerSession().setSession({ accessToken: token('another') })
  // Two and not three: only the second object reports the new sign-in, since the first had already
  // ended.
  expect(onInvalidated).toHaveBeenCalledTimes(2)
})

it('refuses notes that it cannot read', async () => {
  // The lost request is there to leave a record in storage, whose action is then replaced with an
  // unknown one.
  await open()
    .act('grandma', look(), 'accepted')
    .catch(() => undefined)
  const [key = ''] = storage.keys().filter((one) => one.startsWith('lumo-character-review-v1:'))
  const stored = storage.get<{ command: object }>(key)
  storage.set(key, { ...stored, command: { ...stored?.command, action: 'abandoned' } })
  expect(() => open().restore()).toThrow('原操作记录不可用，请重新进入')
})
