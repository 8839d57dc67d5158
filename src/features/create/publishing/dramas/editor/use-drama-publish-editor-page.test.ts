/*
 * Drives the editor page's setup with fake timers and a fake server, and checks saving, handing
 * in, kept words, covers and steps. The server's answers read and change one `drama`, so a test
 * alters it to play a change made elsewhere. `open` mounts the setup and waits for the first read;
 * then the requests in `sent`, the toast and the editor's view tell the outcome. To leave the
 * editor a test closes the setups and opens another, while the app and what it has kept stay.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { approvedVersion, sampleOwnedDrama, samplePublication } from '../../../../../../tests/support/owned-drama'
import { openFeedApp, type FeedApp, type FeedReply } from '../../../../../../tests/support/home-page'
import { closePageSetups, openPageSetup } from '../../../../../../tests/support/page-setup'
import { parseQuery } from '@/lib/query'
import { pageNavigator } from '@/platform/page-host/host'
import { coverPendingKey, saveCoverPending } from '../../covers/cover-pending'
import { clearPendingDramaOperation } from '../pending-drama-operation'
import { keptDramaChanges } from './kept-drama-changes'
import { useDramaPublishEditorPage } from './use-drama-publish-editor-page'

const DRAMA = '/api/v1/dramas/d1'
const publication = samplePublication('draft', { may: ['canEdit', 'canSubmit'] })
const [title, description] = ['红灯笼', '三十年后，女儿提着灯笼，一家一家去问那笔人情。']

const front = {
  id: 7,
  route: 'pages/me/drama-publish-editor',
  fullPath: '',
  options: { dramaId: 'd1' },
  isTabRoot: false,
  component: {},
  entryNumber: 0,
}

let app: FeedApp
let drama: ReturnType<typeof sampleOwnedDrama>
beforeEach(() => {
  vi.useFakeTimers()
  app = openFeedApp()
  // Toasts belong to the editor in front.
  vi.spyOn(pageNavigator, 'stack').mockReturnValue([front])
  app.signIn('lin')
  drama = sampleOwnedDrama({ publication })
  // Looks up `drama` at each call, since `change` puts a new object there and one captured earlier
  // would go stale.
  app.server.answers[`GET ${DRAMA}`] = () => ({ data: drama })
  app.server.answers[`PATCH ${DRAMA}/metadata`] = ({ body }) => {
    const { patch } = body as { patch: { title: string; summary: string } }
    change({ title: patch.title, summary: patch.summary })
    return { data: { revision: drama.metadataRevision } }
  }
  app.server.answers[`POST ${DRAMA}/submit`] = () => {
    const candidate = { versionId: 'v2', submissionId: 's1', state: 'queued', reasonCode: null, reasonText: null }
    // Later reads must show the review, or the editor would go on as if nothing had been handed
    // in.
    Object.assign(drama, { publication: samplePublication('reviewing', { candidate }) })
    return { data: { moderationRequired: true, state: 'queued', submissionId: 's1' } }
  }
})
afterEach(() => {
  closePageSetups()
  app.close()
  vi.useRealTimers()
  vi.restoreAllMocks()
})

/**
 * The async form also runs the promises between timers, which requests and watchers need.
 */
const pass = (ms = 1000) => vi.advanceTimersByTimeAsync(ms)
/**
 * Raises the revision even for an empty object, so `change({})` plays a change that leaves title
 * and summary as they were.
 */
const change = (metadata: object) =>
  (drama = { ...drama, metadata: { ...drama.metadata, ...metadata }, metadataRevision: drama.metadataRevision + 1 })
/**
 * Leaves out reads and cuts the drama's path off, so a save shows as `/metadata`. Requests outside
 * that path would be cut at the wrong place.
 */
const sent = () => app.server.calls.filter(({ method }) => method !== 'GET').map(({ path }) => path.slice(DRAMA.length))

async function open(query: Record<string, string> = { dramaId: 'd1' }) {
  const { result } = openPageSetup(useDramaPublishEditorPage, query)
  await pass()
  const { editor } = result
  return {
    result,
    editor,
    seen: () => {
      const { conflict, resultUnconfirmed, saveDisabled } = editor.view.value
      return { conflict, resultUnconfirmed, saveDisabled }
    },
    run: async (work: () => Promise<unknown>) => {
      // Not awaited, since the work may wait for timers that move only in the next line; awaiting
      // it here would hang.
      void work()
      await pass(3000)
    },
  }
}
const FREE = { conflict: false, resultUnconfirmed: false, saveDisabled: false }

it('saves and hands in what was typed', async () => {
  const { editor, run } = await open()
  // The spaces around the title must be gone when it reaches the server, which the comparison with
  // the plain `title` checks.
  editor.type({ title: ` ${title} `, description })
  void editor.saving.submit()
  await pass(700)
  expect(sent()).toEqual(['/metadata', '/submit'])
  expect([drama.metadata.title, app.toast()]).toEqual([title, '已提交审核'])
  expect(editor.view.value).toMatchObject({ reviewLocked: true, saveDisabled: true, title })
  // The drama is under review by now, so this save must send nothing and the count stays at two.
  await run(editor.saving.save)
  expect(sent()).toHaveLength(2)
})

it.each<[string, FeedReply | undefined, string | undefined]>([
  ['hands in what was typed', undefined, undefined],
  ['tells', { status: 422, error: 'media_not_ready' }, `《${title}》：提交审核没有完成，请重新进入查看`],
])('%s when its creator goes to another drama at once', async (_case, refusal, toast) => {
  // Without a refusal the answer from `beforeEach` stays, and the submission succeeds.
  if (refusal) app.server.answers[`POST ${DRAMA}/submit`] = () => refusal
  const { editor } = await open()
  editor.type({ title, description })
  void editor.saving.submit()
  // Closed before any time has passed, so the save has only begun and the submission has yet to
  // follow. Both must still go out without their page.
  closePageSetups()
  // Another drama is in front now. A failure is therefore told with the title of the drama it
  // concerns, and a success is not told at all.
  vi.mocked(pageNavigator.stack).mockReturnValue([{ ...front, id: 8, options: { dramaId: 'd2' } }])
  await pass(700)
  expect([sent(), drama.metadata.title, app.toast()]).toEqual([['/metadata', '/submit'], title, toast])
})

it('shows what became of a drama to its creator who comes back while it is handed in', async () => {
  const { editor } = await open()
  editor.type({ title, description })
  // Slow enough that the work is still under way when the editor is opened again. A read made too
  // early would show the drama as it was before the submission.
  app.server.latencyMs = 2000
  void editor.saving.submit()
  closePageSetups()
  await pass(100)
  app.server.latencyMs = 100
  const again = await open()
  await pass(2000)
  expect(again.editor.view.value).toMatchObject({ title, reviewLocked: true, resultUnconfirmed: false })
})

// Each row gives the answer to the save, the state that the editor must end in, and the toast.
// Where the answer leaves the outcome open, the drama itself has to tell it.
it.each<[string, () => FeedReply, object, string | undefined]>([
  [
    'finds out that it was saved',
    () => {
      // The save takes effect but its answer is lost. The drama then holds exactly the typed
      // words, which proves that it was saved.
      change({ title, summary: description })
      return { status: 504, error: 'gone' }
    },
    FREE,
    '已保存',
  ],
  [
    'finds out that it was saved, when the phone itself has sent it twice',
    () => {
      // The first copy of the request has already raised the revision, so the second meets a
      // conflict with its own words. That must not pass for a change by somebody else.
      change({ title, summary: description })
      return { status: 409, error: 'version_conflict' }
    },
    FREE,
    '已保存',
  ],
  [
    'says that it was not saved when only something else has changed',
    () => {
      // The revision grows but the words are still the old ones, so the growth can't come from
      // this save, and the owner may try again.
      change({})
      return { status: 504, error: 'gone' }
    },
    FREE,
    '操作暂未完成，请稍后重试',
  ],
  [
    'stops when nobody knows',
    () => ({ status: 504, error: 'gone' }),
    { conflict: false, resultUnconfirmed: true, saveDisabled: true },
    undefined,
  ],
  [
    'stops when the drama was changed elsewhere',
    () => {
      // The same change as in the row with the lost answer, but here the server refuses the save
      // outright. That is a real conflict, and saving stays closed.
      change({})
      return { status: 409, error: 'version_conflict' }
    },
    { conflict: true, resultUnconfirmed: false, saveDisabled: true },
    undefined,
  ],
  ['goes on after a refusal', () => ({ status: 422, error: 'odd' }), FREE, '保存失败，请稍后重试'],
])('%s', async (_case, reply, seen, toast) => {
  app.server.answers[`PATCH ${DRAMA}/metadata`] = reply
  const page = await open()
  page.editor.type({ title, description })
  void page.editor.saving.save()
  await pass(700)
  expect([page.seen(), app.toast()]).toEqual([seen, toast])
  // Whatever the outcome, the typed title stays in the field.
  expect(page.editor.view.value.title).toBe(title)
})

it('has the words again of a save that never arrived, until they are saved', async () => {
  app.server.answers[`PATCH ${DRAMA}/metadata`] = () => ({ status: 504, error: 'gone' })
  const page = await open()
  page.editor.type({ title })
  await page.run(page.editor.saving.save)
  closePageSetups()
  // Takes away the note of the unanswered save, which would otherwise keep the drama locked for
  // the next editor.
  clearPendingDramaOperation({ accountId: 'lin', assetId: 'd1' })
  expect((await open()).editor.view.value).toMatchObject({ title, saveDisabled: false })
  closePageSetups()
  // Somebody else changes just the summary, which was not typed here. The new summary and the
  // typed title fit together, so no toast is needed.
  change({ summary: description })
  expect((await open()).editor.view.value).toMatchObject({ title, description })
  expect(app.toast()).toBeUndefined()
  closePageSetups()
  // Now the title itself has changed elsewhere. The typed one stays in the field, and the toast
  // asks the owner to compare before saving.
  change({ title: '绿伞' })
  const last = await open()
  expect([last.editor.view.value.title, app.toast()]).toEqual([
    title,
    '视频资料已在其他位置更新，你的修改已保留，请核对后保存',
  ])
  app.server.answers[`PATCH ${DRAMA}/metadata`] = () => {
    change({ title })
    return { data: { revision: drama.metadataRevision } }
  }
  await last.run(last.editor.saving.save)
  closePageSetups()
  // After the successful save nothing is kept any more, so a later change from elsewhere shows as
  // it is.
  change({ title: '绿伞' })
  expect((await open()).editor.view.value.title).toBe('绿伞')
})

it('says why a submission was refused, and locks nothing', async () => {
  app.server.answers[`POST ${DRAMA}/submit`] = () => ({ status: 422, error: 'media_not_ready' })
  const page = await open()
  page.editor.type({ description })
  void page.editor.saving.submit()
  await pass(700)
  // The words were saved before the submission was refused, so there is neither a conflict nor an
  // open outcome, and the editor stays usable.
  expect([page.seen(), app.toast()]).toEqual([FREE, '分集视频仍在处理中，请稍后重试'])
})

it('hands in nothing that is only for its owner, or that is not ready', async () => {
  const page = await open()
  // One character is below the minimum of two, so the check stops the work before even the save is
  // sent.
  page.editor.type({ title: '灯' })
  void page.editor.saving.submit()
  await pass(100)
  expect([sent(), app.toast()]).toEqual([[], '视频名需 2-16 字'])
  // For its owner alone a drama needs no review: the words and the choice are saved, and no
  // submission follows.
  page.editor.type({ title, description, releasePreset: 'private' })
  void page.editor.saving.submit()
  await pass(500)
  expect([sent(), app.toast()]).toEqual([['/metadata'], '已设为仅自己可见'])
  const patch = app.server.calls.find(({ method }) => method === 'PATCH')?.body.patch
  expect(patch).toMatchObject({ visibility: 'private_draft', release_preset: 'private' })
})

it('saves a title and leaves the drama to readers whom only newer versions know', async () => {
  // This value is none of the presets the editor knows, so it shows as `other`. The save must
  // leave the readers out of its patch, or it would overwrite a choice that it can't express.
  Object.assign(drama, { releasePreset: 'followers' })
  const { editor, run } = await open()
  expect(editor.view.value.releasePreset).toBe('other')
  editor.type({ title })
  await run(editor.saving.save)
  const patch = app.server.calls.find(({ method }) => method === 'PATCH')?.body.patch
  expect(patch).toEqual({ title, summary: drama.metadata.summary })
})

// Each row gives what the server holds, what was chosen without saving, and what the next editor
// shows. A narrower choice comes back, as `private` after `public`; a wider one does not, so
// `public` after `friends` shows `friends` again.
it.each([
  ['public', 'private', 'private'],
  ['public', 'friends', 'friends'],
  ['friends', 'private', 'private'],
  ['friends', 'public', 'friends'],
  ['private', 'friends', 'private'],
  ['followers', 'public', 'other'],
] as const)(
  'has a choice of readers again that was not saved, unless it might let others in: %s, then %s',
  async (received, chosen, shown) => {
    Object.assign(drama, { releasePreset: received })
    const { editor } = await open()
    editor.type({ title, releasePreset: chosen })
    // The watcher that keeps the changes runs a little after the typing, and closing the page
    // would stop it before it has kept anything.
    await pass(100)
    closePageSetups()
    expect((await open()).editor.view.value).toMatchObject({ title, releasePreset: shown })
  },
)

// The unsaved choice `public` is wider than the `private` that the server holds later, so it is
// dropped. With a typed title something is still kept and the toast says so; without one nothing
// is left to tell.
it.each([
  [{ title }, '视频资料已在其他位置更新，你的修改已保留，请核对后保存'],
  [{}, undefined],
])('says that changes were kept only where there are any: %j', async (typed, toast) => {
  Object.assign(drama, { releasePreset: 'friends' })
  const { editor } = await open()
  editor.type({ ...typed, releasePreset: 'public' })
  await pass(100)
  closePageSetups()
  Object.assign(drama, { releasePreset: 'private' })
  expect((await open()).editor.view.value).toMatchObject({ ...typed, releasePreset: 'private' })
  expect(app.toast()).toBe(toast)
})

it('has the words again that an older version has kept without a choice of readers', async () => {
  Object.assign(drama, { releasePreset: 'friends' })
  // Written directly, without `releasePreset`, which the schema allows. The words must come back,
  // and the readers are taken from the drama.
  keptDramaChanges.keep({ title, description }, { title: drama.metadata.title, description }, 'd1')
  expect((await open()).editor.view.value).toMatchObject({ title, releasePreset: 'friends' })
})

it('says with each save who may see a drama that was never published, as older ones don’t tell it', async () => {
  // With neither field known, the drama counts as private, and the save states this although the
  // owner has chosen nothing.
  Object.assign(drama, { releasePreset: undefined, visibility: undefined })
  const { editor, run } = await open()
  editor.type({ title })
  await run(editor.saving.save)
  const patch = app.server.calls.find(({ method }) => method === 'PATCH')?.body.patch
  expect(patch).toMatchObject({ title, visibility: 'private_draft', release_preset: 'private' })
})

it('leaves alone who may see a drama that was published', async () => {
  const online = { online: approvedVersion, currentApproved: approvedVersion, may: ['canEdit', 'canSubmit'] as const }
  Object.assign(drama, { publication: samplePublication('published', { ...online, may: [...online.may] }) })
  const { editor, run } = await open()
  // The choice is typed all the same, to show that it stays out of the patch: `toEqual` would fail
  // on any further field with a value.
  editor.type({ title, releasePreset: 'private' })
  await run(editor.saving.save)
  const patch = app.server.calls.find(({ method }) => method === 'PATCH')?.body.patch
  expect(patch).toEqual({ title, summary: drama.metadata.summary })
})

it('hands in the draft that the save of a published drama has begun', async () => {
  const online = { online: approvedVersion, currentApproved: approvedVersion }
  Object.assign(drama, { publication: samplePublication('published', { ...online, may: ['canEdit', 'canSubmit'] }) })
  // Holds the usual answer, so that the new one can add a draft to what it does.
  const save = app.server.answers[`PATCH ${DRAMA}/metadata`]!
  app.server.answers[`PATCH ${DRAMA}/metadata`] = (call) => {
    const reply = save(call)
    // Follows the usual answer, which replaces `drama`. The number 3 appears during the save, so
    // the submission can name it only if the editor learns the drama's state after saving.
    drama = { ...drama, draftSequence: 3 }
    return reply
  }
  const { editor, run } = await open()
  editor.type({ title, description })
  await run(editor.saving.submit)
  const submission = app.server.calls.find(({ path }) => path === `${DRAMA}/submit`)
  expect(submission?.body).toEqual({ expected_draft_sequence: 3 })
})

it('does not store a stand-in for a name that is missing', async () => {
  Object.assign(drama, { metadata: { title: '', summary: '', tags: [] } })
  const { editor } = await open()
  // In the field, the name that toasts give to a nameless drama would be stored as its title with
  // the next save.
  expect(editor.view.value).toMatchObject({ title: '', description: '' })
})

const coverScope = { accountId: 'lin', realm: 'drama', assetId: 'd1' } as const
const note = { idempotencyKey: 'k1', baselineCandidateId: '', baselineMediaId: '' }
// Each row gives the state of the earlier cover request, what is sent, and the toast. Only an
// unknown request lets the save go on at once; with a finished or running one the owner has to tap
// again.
it.each<[string, string[], string]>([
  ['not_found', ['/metadata'], '已保存'],
  ['succeeded', [], '原请求已完成，封面结果已恢复，请核对后再次点击保存'],
  ['processing', [], '原请求仍在处理中；请稍后再次点击操作按钮核对'],
])('looks for a cover whose answer was lost before it saves: %s', async (state, requests, toast) => {
  app.server.answers[`GET ${DRAMA}/cover-generation-status`] = () => ({ data: { requestKey: 'k1', state } })
  const { editor } = await open()
  // Noted after opening, so that it is the save that comes upon it. The tests of a reopened editor
  // note it before.
  saveCoverPending(coverScope, note)
  if (state === 'succeeded') Object.assign(drama, { coverCandidateMediaId: 'm2' })
  editor.type({ title })
  void editor.saving.save()
  await pass(700)
  expect([sent(), app.toast()]).toEqual([requests, toast])
})

it('says that a cover is still being drawn when the editor is opened again, and shows it when it is there', async () => {
  // The answer reads this variable at each call, so the cover can be finished while the editor is
  // open.
  let cover = 'processing'
  app.server.answers[`GET ${DRAMA}/cover-generation-status`] = () => ({ data: { requestKey: 'k1', state: cover } })
  saveCoverPending(coverScope, note)
  const { editor } = await open()
  expect(editor.view.value).toMatchObject({ coverAwaited: true, saveDisabled: false })
  cover = 'succeeded'
  Object.assign(drama, { coverCandidateMediaId: 'm2', coverCandidateUrl: 'https://media.test/m2.jpg' })
  // Leaves time for another look at the status and for reading the drama with its new cover.
  await pass(5000)
  expect(editor.view.value).toMatchObject({ coverAwaited: false, coverCandidateUrl: 'https://media.test/m2.jpg' })
})

it('saves while a cover that has arrived is being read, and then shows that cover', async () => {
  let cover = 'processing'
  app.server.answers[`GET ${DRAMA}/cover-generation-status`] = () => ({ data: { requestKey: 'k1', state: cover } })
  saveCoverPending(coverScope, note)
  const { editor, seen } = await open()
  cover = 'succeeded'
  const candidate = { coverCandidateMediaId: 'm2', coverCandidateUrl: 'https://media.test/m2.jpg' }
  Object.assign(drama, candidate)
  // The drama is read more slowly than it is saved.
  app.server.latencyMs = 1000
  // Waits until reading the drama is the latest request, and so is on its way. The lower latency
  // that follows lets the save overtake it.
  while (app.server.calls.at(-1)?.path !== DRAMA) await pass(100)
  app.server.latencyMs = 50
  editor.type({ title, description })
  void editor.saving.save()
  await pass(300)
  expect([sent(), app.toast()]).toEqual([['/metadata'], '已保存'])
  // The slow read comes in after the save. It must bring the cover without undoing the typed title
  // or passing for a conflict.
  await pass(4000)
  expect(seen()).toEqual(FREE)
  expect(editor.view.value).toMatchObject({ title, coverCandidateUrl: candidate.coverCandidateUrl })
})

it.each([
  ['succeeded', '封面结果已更新'],
  ['processing', '原请求仍在处理中，请稍后查看'],
])('asks nobody to pay again for a cover whose answer was lost: %s', async (state, text) => {
  // Sends back the key it is asked about, since the editor makes that key itself and the test
  // can't know it.
  app.server.answers[`GET ${DRAMA}/cover-generation-status`] = ({ query }) => ({
    data: { requestKey: query.requestKey, state },
  })
  await drawCover(() => ({ status: 500, error: 'lost' }))
  Object.assign(drama, { coverCandidateMediaId: 'm2' })
  // While the cover is still in the works the editor takes longer to give up and tell its owner,
  // so this case waits longer.
  await pass(state === 'processing' ? 2200 : 700)
  expect(app.toast()).toBe(text)
})

/** What the server says to a cover by AI that the owner has agreed to. */
async function drawCover(reply: () => FeedReply) {
  const acknowledgement = { policyVersion: 3, reservedPoints: 30, generationScene: 'drama.cover' }
  const quote = { executable: true, reservedPoints: 30, acknowledgement }
  app.server.answers['POST /api/v1/points/model-quote'] = () => ({ data: quote })
  app.server.answers[`POST ${DRAMA}/cover:generate`] = reply
  const { editor } = await open()
  // Not awaited, because drawing waits for the owner's consent to the points, which `finish(true)`
  // gives further down.
  void editor.cover.draw()
  await pass(300)
  editor.points.finish(true)
  await pass(300)
}

it('says why a cover was refused, and that a lost request can not be repeated', async () => {
  await drawCover(() => ({ status: 422, error: 'insufficient_available' }))
  expect(app.toast()).toBe('可用积分不足，本次未生成封面，请补充积分后重试')
  // The note has the key of the request but not what was asked for. As the server doesn't know the
  // key, the request can't be sent again as it was.
  saveCoverPending(coverScope, note)
  app.server.answers[`GET ${DRAMA}/cover-generation-status`] = () => ({
    data: { requestKey: 'k1', state: 'not_found' },
  })
  const { editor } = await open()
  void editor.cover.draw()
  await pass(700)
  expect(app.toast()).toBe('原请求参数不完整，暂时无法安全重试，请稍后再次点击 AI 封面核对')
})

it.each([
  ['the me tab', { route: 'pages/me/mine-home' }],
  ['a new editor of the same drama', {}],
])('tells a creator who has gone on to %s that a cover was refused, also of a nameless drama', async (_, page) => {
  Object.assign(drama, { metadata: { title: '', summary: '', tags: [] } })
  await drawCover(() => {
    // The page goes while the server is answering, so the refusal finds another page in front.
    // Even a new editor of the same drama has another id and gets the message with a name.
    closePageSetups()
    vi.mocked(pageNavigator.stack).mockReturnValue([{ ...front, id: 8, ...page }])
    return { status: 422, error: 'insufficient_available' }
  })
  expect(app.toast()).toBe('《未命名作品》：可用积分不足，本次未生成封面，请补充积分后重试')
})

it('saves also when the note about a cover can not be read', async () => {
  const { editor, run } = await open()
  // Valid JSON, but no note of a cover. It must not stand in the way of saving.
  window.localStorage.setItem(coverPendingKey(coverScope), '{"odd":1}')
  await run(editor.saving.save)
  expect(sent()).toEqual(['/metadata'])
})

it('works on one text in all steps, until somebody else signs in', async () => {
  const first = await open()
  first.result.steps.choose(2)
  await pass()
  // Takes the ticket from the address that the first step has opened. The first page stays open
  // meanwhile, as its tickets go with it.
  const second = await open(parseQuery(app.opened[0]?.split('?')[1]))
  expect(second.result.step).toBe(2)
  second.editor.type({ title })
  expect(first.editor.view.value.title).toBe(title)
  // Both steps share one editor, so the change of account ends the editing in each of them.
  app.signIn('ana')
  expect(second.editor.view.value).toMatchObject({
    drama: null,
    title: '',
    message: '登录状态已变化，请从我的视频重新进入',
  })
  expect(first.result.retryLabel.value).toBe('返回')
  // No ticket has this id, so the page must say that the editing is over instead of loading the
  // drama anew.
  const late = await open({ dramaId: 'd1', stepTicket: 'old' })
  expect([late.editor.view.value.message, late.result.retryLabel.value]).toEqual([
    '本次编辑已经结束，请返回后重新进入',
    '返回',
  ])
})
