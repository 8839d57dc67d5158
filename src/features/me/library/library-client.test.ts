/*
 * Checks that the library client carries a write out once, whatever gets lost on the way. It notes
 * a write in storage before sending it, keeps it pending while the result is unknown, and settles
 * it through recover. The tests lose requests or answers, refuse or hold writes, and then open
 * another client for the same owner, which finds the same note as after a restart. Counting the
 * assets on the server afterwards shows whether something was made twice. The last test is about
 * replies to reads.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { storage } from '@/platform/storage'
import { openLibraryPhone, type LibraryPhone } from '../../../../tests/support/library-phone'
import { createPersonalLibraryClient, type PersonalLibraryClient } from './library-client'

let phone: LibraryPhone
/**
 * Collected so that each one can be disposed of before the phone closes, however many a test
 * opens.
 */
let clients: PersonalLibraryClient[]

beforeEach(async () => {
  clients = []
  phone = await openLibraryPhone()
})
afterEach(() => {
  for (const client of clients) client.dispose()
  phone.close()
})

/** As after a restart of the app. */
function openLibrary(): PersonalLibraryClient {
  // The same owner each time, so a new client finds what an earlier one has noted.
  const client = createPersonalLibraryClient(phone.ownerId)
  clients.push(client)
  return client
}
const NAME = '修过三次的船票'
/**
 * Turns a rejection into a value and a success into null, so a write that succeeds against
 * expectation fails the match.
 */
const failure = (work: Promise<unknown>) =>
  work.then(
    () => null,
    (error: unknown) => error,
  )
const createTicket = (library: PersonalLibraryClient) =>
  library.mutate('/assets', 'POST', { display_name: NAME, tag_ids: [], kind: 'prop' })

// Once the request never arrives, once it is carried out and the answer is lost. The client can't
// tell these apart, so the same steps have to end well in both.
it.each(['drop-request', 'drop-answer'] as const)(
  'makes, changes and archives once when it meets "%s" and the app is closed',
  async (does) => {
    const [first] = await phone.readKind('scene')
    const id = first?.id ?? ''
    // Functions, so that each write is sent by a client of its own. The change expects revision
    // '1' and the archiving '2', so they have to run in this order.
    const writes = [
      createTicket,
      (library: PersonalLibraryClient) =>
        library.mutate(`/assets/${id}`, 'PATCH', { display_name: NAME, tag_ids: [] }, '1'),
      (library: PersonalLibraryClient) => library.mutate(`/assets/${id}/retire`, 'POST', { reason: '用户归档' }, '2'),
    ]
    for (const write of writes) {
      // Only the first request is hit. What comes after it reaches the server again.
      await phone.fail({ path: '/assets*', does, times: 1 })
      const library = openLibrary()
      expect(await failure(write(library))).toMatchObject({ message: '操作未完成，请重试' })
      // The second attempt is turned down because the first is still pending, not because of the
      // network.
      expect(await failure(write(library))).toMatchObject({ message: '请先核对上一项操作结果' })

      const later = openLibrary()
      expect(later.pending()).toEqual(library.pending())
      expect(await later.recover()).toMatchObject({ state: 'completed' })
      // Both the client that recovered and a new one are asked, so the note is gone from memory
      // and from storage.
      expect([later.pending(), openLibrary().pending()]).toEqual([null, null])
    }
    expect((await phone.readKind('prop')).filter(({ display_name: name }) => name === NAME)).toHaveLength(1)
    const scenes = (await phone.readKind('scene')).filter(({ display_name: name }) => name === NAME)
    // Revision 1 became 2 by the change and 3 by the archiving. A write carried out twice would
    // not end at '3'.
    expect(scenes).toMatchObject([{ id, revision: '3', status: { archived: true } }])
  },
)

it('tells later that a write was refused whose answer was lost, and is free again', async () => {
  const [first] = await phone.readKind('scene')
  const library = openLibrary()
  await phone.fail({ path: '/assets*', does: 'drop-answer', times: 1 })
  // The scene is not at revision '7', so the server refuses, but that answer is lost and the write
  // stays pending.
  await failure(library.mutate(`/assets/${first?.id}`, 'PATCH', { display_name: NAME, tag_ids: [] }, '7'))
  const refusal = { message: '资产已更新，请先核对最新内容', status: 412 }
  expect(await failure(openLibrary().recover())).toMatchObject(refusal)
  // A refusal is a known result too, so the note goes.
  expect(openLibrary().pending()).toBeNull()

  // Well formed, but no such tag exists: the refusal is about the content and arrives at once.
  const unknownTag = '00000000-0000-4000-8000-000000000000'
  const wrong = { display_name: NAME, tag_ids: [unknownTag], kind: 'prop' }
  expect(await failure(openLibrary().mutate('/assets', 'POST', wrong))).toMatchObject({ status: 422 })
  // The refused write left no note, or this one would be turned down.
  expect(await createTicket(openLibrary())).toMatchObject({ state: 'completed' })
})

it.each([403, 410, 423])('is free again after a write was refused for good: %i', async (status) => {
  const refusal = { path: '/assets', method: 'POST', does: 'refuse', status, isFinal: true, times: 1 } as const
  await phone.fail(refusal)
  // The refusal is met twice, first by a new write and then by one that recover sends again.
  const library = openLibrary()
  expect(await failure(createTicket(library))).toMatchObject({ status })
  // This request never arrives, so the write is open when the next refusal is set up.
  await phone.fail({ path: '/assets', method: 'POST', does: 'drop-request', times: 1 })
  await failure(library.mutate('/assets', 'POST', { display_name: '伞', tag_ids: [], kind: 'prop' }))
  await phone.fail(refusal)
  expect(await failure(library.recover())).toMatchObject({ status })
  const other = { display_name: '灯', tag_ids: [], kind: 'prop' }
  // The same client may write again, which it could not do with a pending note.
  expect(await library.mutate('/assets', 'POST', other)).toMatchObject({ state: 'completed' })
})

it('keeps a write open that the server has taken but not carried out', async () => {
  const library = openLibrary()
  // The server accepts writes but leaves them undone, so there is an answer without a result.
  await phone.hold(true)
  const open = { message: '操作结果待确认，请核对原操作' }
  expect(await failure(createTicket(library))).toMatchObject(open)
  // Asking again settles nothing while the server holds the write, and the note has to outlast
  // that.
  expect(await failure(library.recover())).toMatchObject(open)
  await phone.hold(false)
  await library.recover()
  expect((await phone.readKind('prop')).filter(({ display_name: name }) => name === NAME)).toHaveLength(1)
})

it('writes one thing at a time, also beside another window', async () => {
  // Two clients of one owner stand for two windows: they share the storage but not their memory.
  const [library, other] = [openLibrary(), openLibrary()]
  await phone.fail({ path: '/assets', method: 'POST', does: 'drop-answer', times: 1 })
  // Not awaited, so the next write meets one that is still being sent.
  const first = failure(createTicket(library))
  expect(await failure(createTicket(library))).toMatchObject({ message: '操作正在核对，请稍候' })
  await first
  // The other window finds the lost write in storage, hence a different message from the one for a
  // write under way.
  expect(await failure(createTicket(other))).toMatchObject({ message: '请先核对上一项操作结果' })
  // Whichever window recovers it, the asset is made once.
  await other.recover()
  expect((await phone.readKind('prop')).filter(({ display_name: name }) => name === NAME)).toHaveLength(1)
})

it('sends nothing that it could not note', async () => {
  // A full storage: each attempt to note something throws.
  const refusing = vi.spyOn(storage, 'set').mockImplementation(() => {
    throw new Error('full')
  })
  const library = openLibrary()
  expect(await failure(createTicket(library))).toMatchObject({ message: '无法保存操作恢复信息，请检查存储后重试' })
  // The note comes before the request. Sent the other way round, a write could be lost with
  // nothing to recover it by.
  expect(phone.asked('/assets')).toBe(0)
  refusing.mockRestore()
  expect(await createTicket(library)).toMatchObject({ state: 'completed' })
})

it('writes nothing while an old note can not be read, but still reads', async () => {
  // Only listens, and the real set still runs. That gives the test the key and the record without
  // knowing how they are built.
  const noted = vi.spyOn(storage, 'set')
  await phone.fail({ path: '/assets', method: 'POST', does: 'drop-request', times: 1 })
  await failure(createTicket(openLibrary()))
  const [key = '', record] = noted.mock.lastCall ?? []
  // The same record with a time that can't be read as one, so the whole note counts as unreadable.
  storage.set(key, { ...(record as object), savedAt: 'today' })
  const sent = phone.asked('/assets')

  const library = openLibrary()
  // Blocked, yet with nothing pending to show: an unreadable note is not taken for the absence of
  // one.
  expect([library.recoveryBlocked(), library.pending()]).toEqual([true, null])
  const blocked = { message: '操作恢复信息暂不可读，请重新进入后重试' }
  expect(await failure(createTicket(library))).toMatchObject(blocked)
  expect(await failure(library.recover())).toMatchObject(blocked)
  // Neither the write nor the recovery sent anything, while the list below is still read.
  expect(phone.asked('/assets')).toBe(sent)
  expect((await library.list('prop')).items).not.toEqual([])
  // The blocked client doesn't clear this note by itself.
  storage.remove(key)
})

it('leaves an open write to its owner', async () => {
  const library = openLibrary()
  await phone.fail({ path: '/assets', method: 'POST', does: 'drop-answer', times: 1 })
  await failure(createTicket(library))
  // Another person signs in while the write of the first is open.
  await phone.signInAs('chenmo')
  expect(await failure(library.recover())).toMatchObject({ message: '登录状态已变更，请重新进入', status: 401 })
  await phone.signInAs('linwan')
  // The failed attempt has not used up the note: its owner finds it again with the content it was
  // made with.
  expect(openLibrary().pending()).toMatchObject({ body: { display_name: NAME } })
  await openLibrary().recover()
})

it('takes no reply that breaks a rule, and tells failures in words for people', async () => {
  const library = openLibrary()
  // Asked while fetch still works, as the loop below puts one prepared answer in its place for
  // each request.
  await library.context()
  const [asset, other] = (await library.list('scene')).items
  const [id, version] = [asset?.id ?? '', asset?.current_version_id ?? '']
  const picture = { asset_id: id, version_id: version, data_uri: 'data:image/jpeg;base64,/9j/' }
  // The pattern for the list answers: it is accepted as it stands, and the ones after it change a
  // detail each or leave fields out.
  const page = { items: [asset], next_cursor: '', catalog_revision: null }
  const list = () => library.list('scene')
  const answers: [ask: () => Promise<unknown>, body: object, status?: number][] = [
    [list, page],
    [list, { ...page, items: [{ ...asset, kind: 'prop' }] }],
    [list, { ...page, items: [{ ...asset, status: { ...asset?.status, can_create_new_use: true } }] }],
    [list, { items: [] }],
    [() => library.counts(false), { counts: { prop: 1 }, catalog_revision: '1' }],
    [() => library.detail(id), { ...other }],
    [() => library.thumbnail(id, version), picture],
    [() => library.thumbnail(id, version), { ...picture, data_uri: 'data:image/jpeg;base64,/9j/4' }],
    [() => library.thumbnail(id, version), { ...picture, version_id: id }],
    [() => library.thumbnail(id, version), {}, 404],
    [list, {}, 409],
    [list, {}, 503],
    [list, {}, 500],
  ]
  const told: unknown[] = []
  // One after another, since the fetch they replace is shared by all of them.
  for (const [ask, body, status] of answers) {
    // Without a status Response.json answers 200, so those replies can be turned down only for
    // their content.
    vi.stubGlobal('fetch', async () => Response.json(body, { status }))
    told.push(await ask().catch((error: Error) => error.message))
  }
  const broken = '资产数据暂不可用，请重试'
  // In the order of the answers. A picture that is not there (404) gives null instead of an error,
  // and 409, 503 and 500 each have their own words.
  expect(told).toEqual([
    { items: [asset], next: '', catalogRevision: null },
    broken,
    broken,
    broken,
    broken,
    broken,
    picture.data_uri,
    broken,
    broken,
    null,
    '资产状态已变化，请刷新后重试',
    '资产库服务暂不可用，请稍后重试',
    '操作未完成，请重试',
  ])
})
