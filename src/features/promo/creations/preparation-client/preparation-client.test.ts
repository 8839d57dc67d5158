/*
 * Runs the preparation client against a stubbed fetch, to show that what a creator has begun
 * survives lost answers, refusals and restarts without being done twice. Each test scripts the
 * server in answers, opens one or more clients and reads back from sent which calls went out.
 * Storage and the consumer session are shared by the clients of a test, so a second open() plays
 * an app that was started anew or a second window. beforeEach resets both along with the script,
 * so tests do not depend on each other. Operation keys are compared throughout, since an equal key
 * marks a repeat of the same request.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { getConsumerSession } from '@/api/consumer-auth'
import { storage } from '@/platform/storage'
import { getPromoCache } from '../../promo-cache'
import { createPromoPreparationClient } from './create-preparation-client'
import { creation } from '../test-creation'

const source = { workId: 'work', versionId: 'version', origin: 'mine' } as const
/**
 * The session's user is put in the sub claim of an encoded payload. The padding is cut off, as in
 * a real token, and the signature is mere filler.
 */
const token = (userId: string): string => `${btoa(JSON.stringify({ sub: userId })).replace(/=+$/, '')}.signature`
const digest = 'a'.repeat(64)

const item = {
  item_ref: 'umbrella',
  package_ref: 'package',
  subject_digest: digest,
  state: 'waiting',
  subject: {
    kind: 'prop',
    subject_ref: 'subject',
    definition: '一把旧伞',
    media: [{ role: 'main', media_version_ref: 'medium', sha256: digest, byte_count: '7' }],
  },
}

/**
 * 'lost' makes fetch throw, so the client can't know whether the server acted. An answer with a
 * code and no body gets an error body made from that code.
 */
type Answer = { status?: number; code?: string; body?: object } | 'lost'
/** What the server says to "METHOD path", one after the other; the last answer stays. */
let answers: Record<string, Answer[]>
let sent: { call: string; body: Record<string, unknown> }[]

beforeEach(() => {
  // Recovery records live in storage, so one left by an earlier test would change what the next
  // client restores.
  storage.keys().forEach((key) => storage.remove(key))
  getConsumerSession().setSession({ accessToken: token('owner') })
  answers = {}
  sent = []
  // Calls are logged before they are answered, so lost ones count in sent too.
  vi.stubGlobal('fetch', async (address: string, init: RequestInit = {}) => {
    // Everything up to promo-creations is cut off. The list and the creation therefore have an
    // empty path and are written 'GET ' and 'POST ' with a trailing space, while a single
    // production is 'GET /creation'.
    const call = `${init.method} ${address.replace(/^.*promo-creations/, '')}`
    sent.push({ call, body: typeof init.body === 'string' ? JSON.parse(init.body) : {} })
    const own = answers[call] ?? answers[call.replace(/[^/]+$/, '*')] ?? []
    // Answers are used up until one is left, and that one is repeated for as long as it is asked
    // for.
    const answer = own.length > 1 ? own.shift() : own[0]
    // A call without a scripted answer fails like a lost one, so leaving an entry out is a way to
    // say that the server can't be reached there.
    if (!answer || answer === 'lost') throw new TypeError('Failed to fetch')
    const { status = 200, code = '', body = { error: { code, message: code } } } = answer
    return new Response(JSON.stringify(body), { status })
  })
})
afterEach(() => {
  getConsumerSession().clearSession({ notify: false })
  vi.unstubAllGlobals()
})

/**
 * Nothing is handed over from an earlier client, so whatever a new one knows about open steps
 * comes from what is stored or cached.
 */
const open = (more: object = {}) => createPromoPreparationClient(source, 'owner', { onInvalidated: vi.fn(), ...more })
const sentTo = (call: string) => sent.filter((one) => one.call === call).map(({ body }) => body)

it('creates a production once, though the answer was lost and the app started anew', async () => {
  answers = {
    'GET ': [{ body: { items: [] } }],
    'POST ': ['lost', { body: creation() }],
    'GET /creation': [{ body: creation() }],
  }
  // With false, an empty list ends in null and no creation is sent. The two POST calls counted at
  // the end both come from the later calls.
  expect(await open().enter(false)).toBeNull()
  await expect(open().enter()).rejects.toThrow('请求结果暂未确认，请重试核对原操作')
  expect(await open().enter()).toMatchObject({ id: 'creation' })
  const [first, second] = sentTo('POST ')
  // The key was kept when the first answer was lost, so the server can recognise the second
  // request as the same one.
  expect(second?.operation_key).toBe(first?.operation_key)
  expect(await open().enter()).toMatchObject({ id: 'creation' })
  expect(sentTo('POST ')).toHaveLength(2)
})

it('asks under a new key after a production was refused', async () => {
  const refusal = { status: 410, code: 'unheard_of' }
  // The first try loses its answer and the second is refused under the same key. The lookup by
  // operation then says that nothing was made, which frees the client to take another key.
  answers = {
    'GET ': [{ body: { items: [] } }],
    'POST ': ['lost', refusal, refusal, { body: creation() }],
    'GET /by-operation/*': [{ status: 404, code: 'promo_review_not_found' }],
  }
  for (let tries = 0; tries < 3; tries += 1)
    await open()
      .enter()
      .catch(() => undefined)
  expect(await open().enter()).toMatchObject({ id: 'creation' })
  const keys = sentTo('POST ').map(({ operation_key: key }) => key)
  // The four requests carry the keys A, A, B, C: one repeat after the loss, then a new key after
  // each refusal. That makes three different keys.
  expect([keys[0] === keys[1], new Set(keys).size]).toEqual([true, 3])
})

it.each([401, 403, 409, 410, 429])(
  'keeps to a production whose answer was lost, though it is refused then: %i',
  async (status) => {
    const refusal = { status, code: 'unheard_of' }
    // The lookup by operation has no answer here, so it fails as well. A refusal alone doesn't
    // prove that the lost request made nothing, and the key has to stay.
    answers = { 'GET ': [{ body: { items: [] } }], 'POST ': ['lost', refusal, refusal, { body: creation() }] }
    for (let tries = 0; tries < 2; tries += 1)
      await expect(open().enter()).rejects.toMatchObject({ name: 'PromoServiceError' })
    // Now the lookup finds the production, and it is taken over without a second key ever having
    // been used.
    answers['GET /by-operation/*'] = [{ body: creation() }]
    expect(await open().enter()).toMatchObject({ id: 'creation' })
    expect(new Set(sentTo('POST ').map(({ operation_key: key }) => key)).size).toBe(1)
  },
)

// Browsers repeat a call whose connection breaks, and its second half may be refused while the server is at work on the first.
it.each([409, 429])('asks once more under a key whose refusal may not be meant: %i', async (status) => {
  const refusal = { status, code: 'unheard_of' }
  answers = {
    'GET ': [{ body: { items: [] } }],
    'POST ': [refusal, refusal, refusal, { body: creation() }],
    'GET /by-operation/*': [{ status: 404, code: 'promo_review_not_found' }],
  }
  const client = open()
  for (let tries = 0; tries < 3; tries += 1) await expect(client.enter()).rejects.toMatchObject({ status })
  expect(await client.enter()).toMatchObject({ id: 'creation' })
  const [first, second, third, fourth] = sentTo('POST ').map(({ operation_key: key }) => key)
  // The keys run A, A, B, B. A first refusal with 409 or 429 keeps the key for one more try, the
  // second one drops it, and the count begins again for B.
  expect([second === first, third === first, fourth === third]).toEqual([true, false, true])
})

it('looks at the list after a refusal, and begins the next production under a new key', async () => {
  // The first look at the list finds nothing, so a creation is sent and refused. The second look
  // finds a production, which is entered instead of sending another request.
  answers = {
    'GET ': [{ body: { items: [] } }, { body: { items: [creation()] } }, { body: { items: [] } }],
    'POST ': [{ status: 409, code: 'unheard_of' }, { body: creation({ id: 'next' }) }],
    'GET /by-operation/*': [{ status: 404, code: 'promo_review_not_found' }],
    'GET /creation': [{ body: creation() }, { body: creation({ revision: 2, state: 'abandoned' }) }],
  }
  const client = open()
  await expect(client.enter()).rejects.toMatchObject({ status: 409 })
  expect(await client.enter()).toMatchObject({ id: 'creation' })
  // With the cache emptied, the production is read again and turns out to be abandoned. The third
  // list is empty, so a new creation follows, and it must not reuse the refused key.
  getPromoCache('owner').clear()
  expect(await client.enter()).toMatchObject({ id: 'next' })
  const [first, second] = sentTo('POST ')
  expect(second?.operation_key).not.toBe(first?.operation_key)
})

it('creates a production once, though two windows ask for it', async () => {
  answers = { 'GET ': [{ body: { items: [] } }], 'POST ': ['lost'] }
  // Both clients exist before either has sent anything, so the second must pick up the first one's
  // key when it enters, not when it is made.
  const windows = [open(), open()]
  for (const client of windows) await client.enter().catch(() => undefined)
  const [first, second] = sentTo('POST ')
  expect(second?.operation_key).toBe(first?.operation_key)
})

it('begins nothing in the place of notes that it cannot read', async () => {
  await enterOpen()
  // A bare string is neither empty nor an object, so reading any of these records throws. Treating
  // it as absent could begin a second production beside the one it named.
  for (const key of storage.keys()) storage.set(key, 'torn')
  await expect(open().enter()).rejects.toThrow('本机制作恢复信息暂不可读')
  expect(sentTo('POST ')).toEqual([])
})

it('starts anew when the last production has ended, unless that very one is wanted', async () => {
  answers = { 'GET ': [{ body: { items: [creation()] } }], 'GET /creation': [{ body: creation() }] }
  await open().enter()
  answers = {
    'GET /creation': [{ body: creation({ revision: 2, state: 'abandoned' }) }],
    'GET ': [{ body: { items: [] } }],
    'POST ': [{ body: creation({ id: 'next' }) }],
  }
  getPromoCache('owner').clear()
  // A production asked for by its id is shown even though it has ended. Without an id the ended
  // one is passed over and the list decides.
  expect(await open({ productionId: 'creation' }).enter()).toMatchObject({ state: 'abandoned' })
  expect(await open().enter()).toMatchObject({ id: 'next' })
})

// A 404 may also come from a wrong address. Only the code promo_review_not_found is taken to mean
// that no production exists under the key.
it('takes only the right answer for "there is none"', async () => {
  answers = { 'GET /by-operation/key': [{ status: 404, code: 'not_found' }] }
  await expect(open({ createKey: 'key' }).enter(false)).rejects.toMatchObject({ status: 404 })
  answers = { 'GET /by-operation/key': [{ status: 404, code: 'promo_review_not_found' }] }
  expect(await open({ createKey: 'key' }).enter(false)).toBeNull()
})

async function enterOpen(more: object = {}) {
  // The same fields go into the list and the single production, so both reads agree on what the
  // server holds.
  answers['GET '] = [{ body: { items: [creation(more)] } }]
  answers['GET /creation'] = [{ body: creation(more) }]
  const client = open()
  await client.enter()
  return client
}

it('keeps a comment until the server has it, and lets go of one that it refuses', async () => {
  const client = await enterOpen()
  answers['PUT /creation/draft'] = ['lost']
  await expect(client.save(null, '再旧一点')).rejects.toThrow('请求结果暂未确认')
  const saved = creation({ revision: 2, draft: { item_ref: null, comment: '再旧一点', pending: null } })
  const restarted = open()
  // The restarted client has the comment from storage, together with revision 1, the one that it
  // was written against.
  expect(restarted.pendingDraft()).toMatchObject({ comment: '再旧一点', expected_revision: 1 })
  // The server did get the comment: revision 2 holds the same text. The client sees this by
  // reading and drops its note, so the count of PUT calls stays at 1.
  answers['GET /creation'] = [{ body: saved }]
  await restarted.enter()
  await restarted.refresh()
  expect([restarted.pending(), sentTo('PUT /creation/draft').length]).toEqual([false, 1])
  // These refusals are final for the draft. Keeping it would send the same refused text again and
  // block later steps.
  for (const status of [403, 410, 422]) {
    answers['PUT /creation/draft'] = [{ status, code: 'unheard_of' }]
    await expect(restarted.save(null, '太长')).rejects.toMatchObject({ status })
    expect(restarted.pending()).toBe(false)
  }
})

it('saves a lost comment at the next look, so that it holds nothing up', async () => {
  const client = await enterOpen()
  // save uses up the first loss and the first refresh the second, which still returns revision 1.
  // The second refresh gets the draft through and returns revision 2.
  answers['PUT /creation/draft'] = ['lost', 'lost', { body: creation({ revision: 2 }) }]
  await client.save(null, '再旧一点').catch(() => undefined)
  expect(await client.refresh()).toMatchObject({ revision: 1 })
  expect(client.pending()).toBe(true)
  expect(await client.refresh()).toMatchObject({ revision: 2 })
  expect(client.pending()).toBe(false)
})

it('finds out that a refused draft is there already', async () => {
  const client = await enterOpen()
  answers['PUT /creation/draft'] = [{ status: 409, code: 'version_conflict' }]
  // The conflict arises because the draft is already there: revision 2 has the very comment being
  // saved. That counts as success, while a different comment against the same answer is a real
  // conflict and is let go.
  answers['GET /creation'] = [
    { body: creation({ revision: 2, draft: { item_ref: null, comment: '好', pending: null } }) },
  ]
  expect(await client.save(null, '好')).toMatchObject({ revision: 2 })
  await expect(client.save(null, '别的')).rejects.toMatchObject({ kind: 'conflict' })
  expect(client.pending()).toBe(false)
})

const ACCEPTED = { item_ref: 'umbrella', comment: '', pending: null }

/** An item was accepted. The server has heard of it in a draft, and waits for the event itself. */
async function acceptLost() {
  // The draft's answer is lost, so accept stops before the event is sent. The helper hands back
  // the client in that state, with the event it still owes.
  const client = await enterOpen({ items: [item] })
  answers['PUT /creation/draft'] = ['lost']
  await expect(client.accept(item)).rejects.toThrow('请求结果暂未确认')
  // The client makes the event's operation key itself, so the test has to read it from the waiting
  // draft before it can script the answers that contain it.
  const event = client.pendingDraft()?.pending
  const waiting = creation({ items: [item], revision: 2, draft: { ...ACCEPTED, pending: event } })
  // The first PUT finds the event waiting in the draft at revision 2. Later ones get revision 3,
  // where the draft no longer has an event.
  answers['PUT /creation/draft'] = [{ body: waiting }, { body: creation({ revision: 3, draft: ACCEPTED }) }]
  // applied is false, which tells the client that the event itself was never carried out and still
  // has to be posted.
  answers[`GET /creation/operations/${event?.operation_key}`] = [{ body: { applied: false, production: waiting } }]
  return { client, event }
}

it('accepts an item under one key, whatever is lost on the way', async () => {
  const { client, event } = await acceptLost()
  answers['POST /creation/events'] = [{ body: { production: creation({ revision: 3 }) } }]
  expect(await client.recover()).toMatchObject({ revision: 3 })
  // Exactly one event was posted, and it equals the one noted before the loss, key included.
  expect(sentTo('POST /creation/events')).toEqual([event])
})

it('holds nothing up with what the server has refused', async () => {
  const { client } = await acceptLost()
  answers['POST /creation/events'] = [{ status: 410, code: 'unheard_of' }]
  await expect(client.recover()).rejects.toMatchObject({ status: 410 })
  // The refused event is also taken out of the server's draft: the last PUT carries pending null.
  // Otherwise the next read would bring it back as something to finish.
  expect([client.pending(), sentTo('PUT /creation/draft').at(-1)?.pending]).toEqual([false, null])
})

it('asks for the preparation again only when the first request never arrived', async () => {
  const able = { can_request_admission: true }
  const client = await enterOpen(able)
  answers['POST /creation/admission'] = ['lost', { body: creation({ revision: 2, admission_recorded: true }) }]
  await expect(client.requestAdmission()).rejects.toThrow('请求结果暂未确认')
  // Straight after the loss the request may still have arrived, so it is unresolved and may not be
  // repeated yet.
  expect([client.admissionUnresolved(), client.admissionRetryAllowed()]).toEqual([true, false])
  // Reading the production shows that the server has not recorded the request. Only then is a
  // second one allowed, which makes two calls in all.
  await client.refresh()
  expect(client.admissionRetryAllowed()).toBe(true)
  await client.retryAdmission()
  expect([client.admissionUnresolved(), sentTo('POST /creation/admission').length]).toEqual([false, 2])
})

it('takes one step at a time, and none for somebody else', async () => {
  const onInvalidated = vi.fn()
  answers = { 'GET ': [{ body: { items: [creation()] } }], 'GET /creation': [{ body: creation() }] }
  const client = open({ onInvalidated })
  // This is deliberately not awaited, so that refresh meets a step that is still running.
  const entering = client.enter()
  await expect(client.refresh()).rejects.toThrow('操作正在进行，请稍候')
  // The user changes while the answers are under way. What arrives belongs to the former user, so
  // it is thrown away, the snapshot stays null and the owner is told once.
  getConsumerSession().setSession({ accessToken: token('somebody') })
  await expect(entering).rejects.toMatchObject({ message: '登录状态已变化，请重新进入', kind: 'forbidden' })
  expect([onInvalidated.mock.calls.length, client.snapshot()]).toEqual([1, null])
})

it('never mixes up two drafts that wait on this phone', async () => {
  const draft = (comment: string) => ({ item_ref: null, comment, pending: null, expected_revision: 1 })
  const record = (comment: string) => ({ source, createKey: null, productionId: 'creation', draft: draft(comment) })
  await enterOpen()
  // The pointer's key is the beginning of the production's own key, so it comes first when sorted.
  const [pointer = '', own = ''] = storage
    .keys()
    .filter((key) => key.startsWith('lumo-promo'))
    .sort()
  storage.set(pointer, record('旧的'))
  // Only the pointer has a draft now, as it did before productions had their own records, and that
  // draft must still be found.
  storage.remove(own)
  expect(open().pendingDraft()).toMatchObject({ comment: '旧的' })
  // Written without canonicalVersion, the own record doesn't outrank the pointer. Two different
  // drafts now stand side by side, and neither may silently win.
  storage.set(own, record('新的'))
  await expect(open().enter()).rejects.toMatchObject({ kind: 'conflict' })
})
