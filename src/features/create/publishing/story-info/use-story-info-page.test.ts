/*
 * Drives the page for a story's details against a simulated phone and server, from loading through
 * saving, covers and AI texts to submission. `open` mounts the page and waits until it has loaded,
 * `editElsewhere` writes to the same story behind its back, and faults or a stubbed `fetch` lose,
 * delay or change answers. The tests then compare the view, the toast and the requests in
 * `phone.sent`. Page setups are closed before the phone after each test, and some tests close them
 * midway to play a creator who has left.
 */
import { afterEach, beforeEach, expect, it, onTestFinished, vi } from 'vitest'
import { nextTick } from 'vue'
import { getConsumerSession } from '@/api/consumer-auth'
import { messages } from '@/platform/messages/message-state'
import { openCreationPhone, type CreationPhone } from '../../../../../tests/support/creation-phone'
import { closePageSetups, openPageSetup } from '../../../../../tests/support/page-setup'
import { createStoryInboxApi } from '../../stories/inbox/story-inbox-api'
import { readStoryInboxConversation } from '../../stories/inbox/story-inbox-pointer'
import { fetchNovelDraft } from '../../stories/novel/novel-client'
import { getMineResources } from '../../works/mine/mine-resources'
import { useStoryInfoPage } from './use-story-info-page'

let phone: CreationPhone
beforeEach(async () => void (phone = await openCreationPhone('talk', 'heqingshan')))
afterEach(() => {
  closePageSetups()
  phone.close()
  // The toast is shared by the whole module, so one left standing would be read by the next test.
  messages.hideToast()
})

const INFO = '/api/v1/novels/novel-sample-adopted/story-info'
const toast = () => messages.state.toast?.text
/**
 * Resent orders are listed too, so a test can count attempts and not just saves that succeeded.
 */
const savesSent = () => phone.sent.filter(({ path }) => path === INFO).map(({ body }) => body)
/**
 * The request still reaches the server and takes effect; only its answer is lost. `drop-request`,
 * used further down, loses the request itself.
 */
const loseAnswers = (path: string, times: number) => phone.call('/dev/faults', { path, does: 'drop-answer', times })

async function open(name = 'adopted', query: Record<string, string> = {}) {
  const setup = openPageSetup(useStoryInfoPage, { assetId: `novel-sample-${name}`, ...query })
  const page = setup.result
  await vi.waitFor(() => expect(page.view.value.loading).toBe(false))
  // `form` is a function so that each call reads the view as it is now, not as it was on opening.
  return { ...setup, page, form: () => page.view.value }
}

/** The same story on another phone of its teller. */
async function editElsewhere(changes: object, name = 'adopted') {
  // The draft is read afresh, so the expected revision fits and this write goes through. The page
  // under test is then the one that is behind.
  const draft = await fetchNovelDraft(`novel-sample-${name}`)
  if (!draft.ok) throw new Error(draft.message)
  const { title, authorName, tags, intro, assetId, metadataRevision } = draft.data
  const values = { title, authorName, tags, intro, ...changes }
  const saved = await createStoryInboxApi().saveInfo({ assetId, expectedRevision: metadataRevision, values })
  expect(saved.ok).toBe(true)
}

it('keeps what was changed here, takes over what was changed elsewhere, and says so before anything is written over', async () => {
  const { page, form } = await open()
  page.edit({ title: '车票的另一半' })
  await editElsewhere({ title: '缝在棉袄里', intro: '新的简介' })
  // This save meets a conflict. `catchUp` keeps the local title and takes the new intro, but the
  // saved texts have changed, so nothing is sent again and the conflict message is the last one
  // shown.
  await page.save()
  expect(toast()).toBe('资料已在其他位置更新，请刷新后重试')
  expect(form()).toMatchObject({ title: '车票的另一半', intro: '新的简介', authorName: '何老师' })
  // The page now starts from the newer revision, so the second tap may write the creator's title
  // over the other one.
  await page.save()
  expect(toast()).toBe('故事信息已保存')
  expect(savesSent().at(-1)).toMatchObject({ title: '车票的另一半', intro: '新的简介' })
})

// Here no save brings the conflict to light: coming back to the page is enough to rebase the form
// and raise the notice.
it('tells on the way back that the same field was changed elsewhere', async () => {
  const { page, form, hide, show } = await open()
  page.edit({ title: '车票的另一半' })
  hide()
  await editElsewhere({ title: '缝在棉袄里' })
  show()
  await vi.waitFor(() => expect(toast()).toContain('你的修改已保留'))
  expect(form().title).toBe('车票的另一半')
})

it('has changes again after the app was closed, until they are saved', async () => {
  const { page } = await open()
  page.edit({ title: '车票的另一半' })
  await nextTick()
  closePageSetups()
  await editElsewhere({ title: '缝在棉袄里', intro: '新的简介' })
  const { page: again, form } = await open()
  // The title that was never saved is laid over the newest draft, while the untouched intro comes
  // from elsewhere.
  expect(form()).toMatchObject({ title: '车票的另一半', intro: '新的简介' })
  expect(toast()).toContain('你的修改已保留')
  await again.save()
  closePageSetups()
  await editElsewhere({ title: '缝在棉袄里' })
  // After the save no local change is left to lay over the draft, so the server's title shows.
  expect((await open()).form().title).toBe('缝在棉袄里')
})

it('saves at once when elsewhere nothing was written but a newer revision', async () => {
  const { page } = await open()
  page.edit({ title: '车票的另一半' })
  // An empty change still moves the revision. The page's save meets a conflict, finds the same
  // texts after `catchUp`, and goes out once more under the new revision, all within one tap.
  await editElsewhere({})
  await page.save()
  expect(toast()).toBe('故事信息已保存')
})

// The second tap repeats the unconfirmed order with its own old values, so the second name has to
// wait for a third tap. With two answers lost, the first name goes out three times before its
// outcome is known.
it('sends a save again as it was until its outcome is known, and then what was changed meanwhile', async () => {
  const { page, form } = await open()
  page.edit({ title: '第一个名字' })
  await loseAnswers(INFO, 2)
  await page.save()
  expect(toast()).toBe('保存结果暂未确认，请再次点击保存或 AI 推荐核对')
  page.edit({ title: '第二个名字' })
  await page.save()
  expect([toast(), form().title]).toEqual(['上次保存已完成，请再次保存当前修改', '第二个名字'])
  await page.save()
  expect(savesSent().map(({ title }) => title)).toEqual(['第一个名字', '第一个名字', '第一个名字', '第二个名字'])
})

// With title and author both empty, the title is checked first and gives the message. The 151
// characters are one too many, but `findProblem` doesn't look at the intro: that message comes
// with the failed result of the save. Each refusal is a known outcome, so the corrected text makes
// a new order.
it.each([
  [{ title: '名' }, '故事名需为 2-14 个字'],
  [{ title: '', authorName: '' }, '故事名需为 2-14 个字'],
  [{ intro: '长'.repeat(151) }, '简介最多 150 个字'],
])('says why %j is not saved, and saves the corrected text', async (changes, message) => {
  const { page, form } = await open()
  const { title, authorName, intro } = form()
  page.edit(changes)
  await page.save()
  expect(toast()).toBe(message)
  page.edit({ title, authorName, intro })
  await page.save()
  expect(toast()).toBe('故事信息已保存')
})

it('leads from the first save to the chat in which the story goes on, but not from a submission', async () => {
  const { page } = await open('adopted', { storyId: 'sample-adopted', first: '1' })
  // The submission saves the story on its way, and even so no conversation may be noted down for a
  // first save.
  await page.submit()
  expect(readStoryInboxConversation()).toBeNull()
  // The preview that somebody has come from has nothing more to say.
  await page.leave()
  expect(phone.opened.at(-1)).toContain('/pages/create/work-progress?novelId=novel-sample-adopted')
  closePageSetups()
  const { page: later } = await open('rejected', { storyId: 'sample-rejected', first: '1' })
  // The story has no author of its own. Until the nickname has arrived the field is empty, and the
  // save would be refused.
  await vi.waitFor(() => expect(later.view.value.authorName).toBe('贺青山'))
  await later.save()
  expect(readStoryInboxConversation()).toMatchObject({ storyId: 'sample-rejected', reason: 'first-info-saved' })
})

it('submits what stands on the page, and is locked from then on', async () => {
  await phone.call('/dev/interviewer', { pace: 1 })
  const { page, form } = await open()
  page.edit({ title: '车票的另一半' })
  await page.submit()
  expect([toast(), form().reviewState]).toEqual(['已提交审核，通过后自动发布', 'reviewing'])
  await page.save()
  // The one save is the submission's own, for the edited title. The tap after it sends nothing, as
  // the story is in review.
  expect(savesSent()).toHaveLength(1)
})

// With a lost answer, the page learns from its sync that the story is in review, and only then
// passes that on to the card.
it.each(['has come', 'was lost'])(
  'shows a story on its card as it was handed in, although the answer %s',
  async (answer) => {
    await phone.call('/dev/interviewer', { pace: 1 })
    const resources = getMineResources()
    await resources?.ensure('novels')
    const readCard = () =>
      resources?.state('novels').data?.items.find(({ assetId }) => assetId === 'novel-sample-adopted')
    expect(readCard()?.reviewState).toBe('unsubmitted')
    const { page } = await open()
    page.edit({ title: '车票的另一半' })
    if (answer === 'was lost') await loseAnswers('/api/v1/novels/novel-sample-adopted/submit', 1)
    await page.submit()
    expect(readCard()).toMatchObject({ title: '车票的另一半', reviewState: 'reviewing' })
    // Only requests after this point count. The list has to be asked for again, although its card
    // was already changed locally.
    const { length: calls } = phone.sent
    await resources?.ensure('novels')
    expect(phone.sent.slice(calls).map(({ path }) => path)).toContain('/api/v1/creator/mine-stories')
  },
)

it('leaves the cover on the card as it is while nobody knows yet where the new one lies', async () => {
  // The real `fetch` is taken before the stub replaces it; otherwise the stub would call itself.
  const { fetch } = globalThis
  vi.stubGlobal('fetch', async (address: string, init?: RequestInit) => {
    const response = await fetch(address, init)
    if (!address.endsWith('cover-candidates:generate')) return response
    const { data } = (await response.json()) as { data: object }
    return Response.json({ data: { ...data, coverUrl: null } })
  })
  const resources = getMineResources()
  await resources?.ensure('novels')
  const readCover = () => {
    const card = resources?.state('novels').data?.items.find(({ assetId }) => assetId === 'novel-sample-adopted')
    return [card?.coverMediaId, card?.coverUrl]
  }
  const before = readCover()
  const { page } = await open()
  await (
    await beginCover(page)
  ).drawing
  await page.save()
  // Shows that the new cover was in fact saved. Without this check an unchanged card would also
  // pass if no cover had been sent.
  expect(savesSent().at(-1)).toHaveProperty('coverCandidateId')
  expect(readCover()).toEqual(before)
})

it('finds out whether a submission without an answer has arrived', async () => {
  await phone.call('/dev/interviewer', { pace: 1 })
  const { page, form } = await open()
  const path = '/api/v1/novels/novel-sample-adopted/submit'
  // The request never arrives, so the sync finds the story unsubmitted and the creator is told.
  // With the answer lost instead, the same sync finds it in review.
  await phone.call('/dev/faults', { path, does: 'drop-request', times: 1 })
  await page.submit()
  expect([toast(), form().reviewState]).toEqual(['提交暂未确认，请稍后再试', 'unsubmitted'])
  await loseAnswers(path, 1)
  await page.submit()
  expect(form().reviewState).toBe('reviewing')
})

it.each([
  ['submit', '/submit', undefined],
  ['save', '/story-info', '《大哥的半张车票》：保存可能没有完成，请重新进入查看'],
] as const)('calls nothing failed that has arrived when its creator has left: %s', async (deed, call, text) => {
  await phone.call('/dev/interviewer', { pace: 1 })
  const { page } = await open()
  const { fetch } = globalThis
  // The server gets the request before the page closes and the connection breaks. A submission can
  // be looked up afterwards, so nothing is said. A save stays unconfirmed, which puts "可能" into
  // the message. Reads are let through.
  vi.stubGlobal('fetch', async (address: string, init?: RequestInit) => {
    const reply = await fetch(address, init)
    if (!address.endsWith(call) || init?.method === 'GET') return reply
    closePageSetups()
    throw new TypeError('The connection broke')
  })
  await page[deed]()
  expect(toast()).toBe(text)
})

it.each([
  ['is back', undefined],
  ['stays away', '《大哥的半张车票》：提交审核可能没有完成，请重新进入查看'],
])('looks for a submission also when its creator leaves meanwhile, and the connection %s', async (connection, text) => {
  await phone.call('/dev/interviewer', { pace: 1 })
  const { page } = await open()
  const { fetch } = globalThis
  let isLost = false
  vi.stubGlobal('fetch', async (address: string, init?: RequestInit) => {
    // The page closes on the first request after the submission, so its creator leaves during the
    // sync, which then takes over nothing. `lookForReview` has to ask again: it gets an answer
    // when the connection is back, and otherwise the outcome stays open.
    if (isLost) closePageSetups()
    const reply = isLost && connection === 'stays away' ? undefined : await fetch(address, init)
    // Set only after the reply, so that the submission itself still reaches the server in both
    // cases.
    isLost ||= address.endsWith('/submit')
    if (!reply || address.endsWith('/submit')) throw new TypeError('The connection broke')
    return reply
  })
  await page.submit()
  expect(toast()).toBe(text)
})

/** Has a cover drawn. It is under way when this ends. */
async function beginCover(page: Awaited<ReturnType<typeof open>>['page']) {
  // Not awaited, because the drawing halts at the question about points until `finish(true)`
  // answers it.
  const drawing = page.cover.drawCover()
  await vi.waitFor(() => expect(page.points.message.value).toBeDefined())
  page.points.finish(true)
  await vi.waitFor(() => expect(phone.sent.some(({ path }) => path.endsWith('cover-candidates:generate'))).toBe(true))
  // The promise is wrapped in an object: returned bare from an async function, it would be
  // awaited, and the caller would get it only after the drawing had ended.
  return { drawing }
}

it('tells a creator who has left that a cover was refused', async () => {
  const { page } = await open()
  const { fetch } = globalThis
  vi.stubGlobal('fetch', async (address: string, init?: RequestInit) => {
    if (!address.endsWith('cover-candidates:generate')) return fetch(address, init)
    // The page is gone before the refusal arrives, so the toast has to name the story.
    closePageSetups()
    return Response.json({ error: { code: 'insufficient_available' } }, { status: 422 })
  })
  void page.cover.drawCover()
  await vi.waitFor(() => expect(page.points.message.value).toBeDefined())
  page.points.finish(true)
  await vi.waitFor(() => expect(toast()).toMatch(/^《.+》：可用积分不足，本次未生成封面/))
})

it('shows a paid cover also when its creator looked at another app while it was drawn', async () => {
  const { page, form, hide, show } = await open()
  const before = form().coverUrl
  await phone.call('/dev/interviewer', { pace: 0.1 })
  const { drawing } = await beginCover(page)
  hide()
  show()
  // Going away and coming back must not end the wait for a cover under way, unlike a request for
  // texts, which is given up.
  expect(form().candidateBusy).toBe(true)
  await drawing
  const drawn = form().coverUrl
  expect([drawn === before, form().coverSource, form().candidateBusy]).toEqual([false, 'ai', false])
  await page.submit()
  // The submission saves the candidate as the story's cover first, so the picture stays the same
  // while its place changes from proposed to saved.
  expect(form()).toMatchObject({ reviewState: 'reviewing', coverUrl: drawn })
  expect(savesSent().at(-1)).toHaveProperty('coverCandidateId')
})

it('saves again after a save during which its creator was away', async () => {
  const { page, hide, show } = await open()
  await phone.call('/dev/faults', { path: INFO, does: 'answer-late', delayMs: 100, times: 1 })
  page.edit({ title: '车票的另一半' })
  const saving = page.save()
  // Waits until the save is on its way, so that the absence falls between the request and its late
  // answer.
  await vi.waitFor(() => expect(savesSent()).toHaveLength(1))
  hide()
  show()
  await saving
  page.edit({ title: '缝在棉袄里' })
  // This works only if the first answer was taken in despite the absence: a save still marked as
  // running would refuse it, and an unconfirmed one would send the old title again.
  await page.save()
  expect(toast()).toBe('故事信息已保存')
})

it('says that a cover is still being drawn when the story is opened again, and hands nothing in without it', async () => {
  await phone.call('/dev/interviewer', { pace: 0.1 })
  await beginCover((await open()).page)
  closePageSetups()
  const { page, form } = await open()
  await vi.waitFor(() => expect(form()).toMatchObject({ coverAwaited: true, candidateBusy: false }))
  // `settleCover` stops the submission before anything is saved or handed in.
  await page.submit()
  expect([toast(), form().reviewState]).toEqual(['原请求仍在处理中，请稍后查看', 'unsubmitted'])
  await vi.waitFor(() => expect(form()).toMatchObject({ coverAwaited: false, coverSource: 'ai' }))
}, 15_000)

it('offers the nickname as author only where nobody has written one', async () => {
  const { page, form } = await open('rejected')
  // An author field emptied by hand counts as the creator's decision, so the nickname that arrives
  // later must not fill it.
  page.editAuthor('')
  await vi.waitFor(() => expect(phone.sent.some(({ path }) => path.startsWith('/api/v1/profiles/'))).toBe(true))
  // Gives the profile's answer a turn to arrive; the field would otherwise be checked too early to
  // prove anything.
  await new Promise((resolve) => setTimeout(resolve))
  expect(form().authorName).toBe('')
})

it('takes over every author that is written elsewhere in place of the nickname', async () => {
  const { form, hide, show } = await open('rejected')
  await vi.waitFor(() => expect(form().authorName).toBe('贺青山'))
  // Two rounds, because they differ: the first author replaces a mere suggestion, the second
  // replaces one that was itself written elsewhere.
  for (const authorName of ['雪夜', '后山']) {
    hide()
    await editElsewhere({ authorName }, 'rejected')
    show()
    await vi.waitFor(() => expect(form().authorName).toBe(authorName))
  }
})

// A delisted story gives its texts through `delisted`, while the editor's view reports the same
// error as for a story that has nothing to show.
it('shows what has gone offline, and offers no more than another try where there is nothing', async () => {
  const { page, form } = await open('delisted')
  expect(page.delisted.value).toMatchObject({ title: '同桌的口琴', authorName: '何老师' })
  const { form: nothing } = await open('new')
  expect([form().loadError, nothing().loadError]).toEqual(['故事信息暂时不可用', '故事信息暂时不可用'])
})

it('forgets the story when somebody else signs in', async () => {
  const { page, hide, show } = await open()
  hide()
  const { refreshToken } = await phone.call('/dev/sign-in?as=linwan')
  const { accessToken } = await phone.call('/api/v1/auth/refresh', { refreshToken, clientChannel: 'native' })
  // The session changes while the page is hidden, so it has to notice on its return that the story
  // belongs to somebody else.
  getConsumerSession().setSession({ accessToken: String(accessToken), refreshToken: String(refreshToken) })
  show()
  await vi.waitFor(() => expect(page.view.value.loadError).toBe('故事信息暂时不可用'))
})

it('saves the story before names are thought of, and puts none into a story that has changed', async () => {
  const { page, form } = await open()
  const { suggestions } = page
  page.edit({ intro: '新的简介' })
  await suggestions.suggestTitles()
  const [first = '', second = ''] = form().titleSuggestions?.map(({ text }) => text) ?? []
  // The changed intro is unsaved, so asking for titles saves it first. Choosing a title later only
  // edits the form.
  expect(savesSent()).toHaveLength(1)
  await suggestions.chooseTitle(first)
  // Of two quick taps the last one counts.
  await Promise.all([suggestions.chooseTitle(first), suggestions.chooseTitle(second)])
  expect(form().title).toBe(second)
  // Another author changes the fingerprint: the next tap empties the list and leaves the title
  // alone.
  page.editAuthor('老何')
  await suggestions.chooseTitle(first)
  expect([form().title, form().titleSuggestions, toast()]).toEqual([second, [], '故事资料已变化，请重新推荐故事名'])
})

it('hides introductions while the story differs from the one that they were made for', async () => {
  const { page, form } = await open()
  await page.suggestions.suggestIntros()
  expect(form().introSuggestions).toHaveLength(3)
  page.edit({ title: '大哥的半张车票吗' })
  expect(form().introSuggestions).toEqual([])
  // With the old title back the fingerprint matches again, and the same introductions return
  // without a new request.
  page.edit({ title: '大哥的半张车票' })
  const [, second] = form().introSuggestions ?? []
  await page.suggestions.chooseIntro(second?.text ?? '')
  expect(form()).toMatchObject({ intro: second?.text, introSuggestions: { length: 3 } })
  // Introductions are made from the saved story, so neither asking nor choosing writes anything.
  expect(savesSent()).toEqual([])
})

it('says that no texts can be thought of now, and gives up without a word when the page is left', async () => {
  const { page, form, hide, show } = await open()
  const path = '/api/v1/ai/text-suggestions'
  // One refusal for each kind of text; the third request below goes through.
  await phone.call('/dev/faults', { path, does: 'refuse', status: 503, times: 2 })
  await page.suggestions.suggestIntros()
  expect(toast()).toBe('AI 文案生成当前不可用')
  messages.hideToast()
  await page.suggestions.suggestTitles()
  expect(toast()).toBe('AI 文案生成当前不可用')
  messages.hideToast()
  await phone.call('/dev/interviewer', { pace: 0.1 })
  const asking = page.suggestions.suggestTitles()
  // The flag is set before the request first waits, so it can be read at once without awaiting
  // anything.
  expect(form().titleGenerating).toBe(true)
  hide()
  show()
  // Leaving clears the flag itself, although the abandoned request hasn't ended yet.
  expect(form().titleGenerating).toBe(false)
  await asking
  expect([toast(), form().titleSuggestions]).toEqual([undefined, []])
})

it('lets the creator go on when a cover takes long, and shows it when it is there', async () => {
  const { page, form } = await open()
  const path = '/api/v1/novels/novel-sample-adopted/story-info/cover-candidates:generate'
  // Only timeouts are faked, and before the drawing starts, so that the page's long wait runs on
  // the fake clock.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  await phone.call('/dev/faults', { path, does: 'answer-late', delayMs: 600, times: 1 })
  void page.cover.drawCover()
  await vi.waitFor(() => expect(page.points.message.value).toBeTruthy())
  page.points.finish(true)
  // With fake timers `waitFor` moves the clock by its interval at every check. One millisecond at
  // a time uses up little of the page's wait.
  await vi.waitFor(() => expect(phone.sent.some((sent) => sent.path === path)).toBe(true), { interval: 1 })
  expect(form().candidateBusy).toBe(true)
  await vi.advanceTimersByTimeAsync(30_000)
  expect(form().candidateBusy).toBe(false)
  page.edit({ title: '车票的另一半' })
  await page.save()
  expect(toast()).toBe('故事信息已保存')
  vi.useRealTimers()
  // Polls in real time again, which lets the late answer come in. The cover must then join the
  // saved title without undoing it.
  await vi.waitFor(() => expect(toast()).toBe('封面候选已准备'))
  expect(form()).toMatchObject({ title: '车票的另一半', coverSource: 'ai' })
})
