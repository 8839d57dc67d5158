/*
 * Runs the page of one drama against a test server and a fake clock, from the first reading to the
 * moment its user leaves. Each test sets the server's replies, opens the page through `open`, and
 * lets time pass so that answers can arrive. It then compares what stands on the screen, the
 * toasts, the opened pages and the number of requests. The engagement cache, the remembered drama
 * and the messages live outside the page, so several tests close the page and open it again to see
 * what outlasts it.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { captureSessionCurrency } from '@/features/account/session-currency'
import { messages } from '@/platform/messages/message-state'
import { sampleEntry } from '../../../../tests/support/home-feed'
import { AS_OF, openFeedApp, type FeedApp, type FeedReply } from '../../../../tests/support/home-page'
import { closePageSetups, openPageSetup } from '../../../../tests/support/page-setup'
import { dramaPlayQualifiedListeners } from '../content/consumption-qualification'
import { engagementCache } from '../content/engagement-cache'
import { useDramaDetailPage } from './use-drama-detail-page'

const card = sampleEntry('rain').publicContentCard
const release = {
  publicContentCard: card,
  consumptionCapability: {
    kind: 'drama',
    state: 'ready',
    reasonCode: null,
    componentIds: ['e1', 'e2', 'e3'],
    episodeCount: 3,
  },
  likeCount: 5,
  playCount: 100,
  originalStory: { state: 'unbound' },
  publishedAt: AS_OF,
}
const reviewPage = { items: [], nextCursor: null, asOf: AS_OF, total: 0 }

const RELEASE = 'GET /api/v1/releases/rain'
let app: FeedApp
let answer: FeedReply

beforeEach(() => {
  vi.useFakeTimers()
  app = openFeedApp()
  answer = { data: release }
  // The reply is looked up when the server is asked, so a test changes it by assigning `answer`
  // and needs no new route.
  app.server.answers[RELEASE] = () => answer
  app.server.answers['GET /api/v1/comments'] = () => ({ data: reviewPage })
})
// Pages are closed first, so that their cleanup still finds the app and the fake clock in place.
afterEach(() => {
  closePageSetups()
  app.close()
  vi.useRealTimers()
})

const pass = (ms = 1000) => vi.advanceTimersByTimeAsync(ms)
const timesAsked = (name: string) => app.server.calls.filter(({ method, path }) => `${method} ${path}` === name).length

/**
 * The blanks around the id are on purpose: the page trims it, and requests must still go to
 * `/releases/rain`.
 */
function open(options: Record<string, string> = { releaseId: ' rain ' }) {
  const { result: page, ...visit } = openPageSetup(useDramaDetailPage, options)
  const { drama, phase, message } = page.detail
  return {
    page,
    ...visit,
    /** What stands on the screen. */
    shown: () => ({
      phase: phase.value,
      message: message.value,
      plays: drama.value.playCount,
      can: drama.value.canPlay,
    }),
  }
}

it('reads the counts once more when the viewer comes back from the player', async () => {
  const { shown, hide, show } = open()
  await pass()
  expect(shown()).toEqual({ phase: 'ready', message: '', plays: 100, can: true })
  hide()
  answer = { data: { ...release, playCount: 101 } }
  await pass()
  // Hiding only notes that a reading is owed. As long as the page is hidden, the count of requests
  // stays at one.
  expect(timesAsked(RELEASE)).toBe(1)
  show()
  await pass()
  // The quiet reading fetches the release a second time but leaves the reviews alone, hence 2 and
  // 1.
  expect([shown().plays, timesAsked(RELEASE), timesAsked('GET /api/v1/comments')]).toEqual([101, 2, 1])

  // Nobody sees a quiet reading fail.
  hide()
  answer = { status: 503, error: 'busy' }
  show()
  await pass()
  expect([timesAsked(RELEASE), shown()]).toEqual([3, { phase: 'ready', message: '', plays: 101, can: true }])
})

it('reads the counts once more for all that changes them while an answer is on its way', async () => {
  app.signIn('ana')
  open()
  await pass()
  // `begin` opens a change of the favourite and hands back a function that settles it, here with
  // `true`.
  const keep = (releaseId: string) => engagementCache.begin(releaseId, 'favorite', captureSessionCurrency())?.(true)
  // Another drama's favourite owes nothing here, because the page compares the changed id with its
  // own.
  keep('snow')
  await pass()
  expect(timesAsked(RELEASE)).toBe(1)
  keep('rain')
  for (const tell of dramaPlayQualifiedListeners) tell('rain')
  for (const tell of dramaPlayQualifiedListeners) tell('rain')
  await pass()
  // One first reading, one that the favourite starts at once, and a single further one for both
  // qualified plays that came while it ran: 1 + 1 + 1.
  expect(timesAsked(RELEASE)).toBe(3)
})

it('shows a drama that was seen before without a connection, and says so', async () => {
  open()
  await pass()
  closePageSetups()
  answer = { status: 503, error: 'busy' }
  // The second query name, `id`, has to lead to the same drama.
  const { shown } = open({ id: 'rain' })
  await pass(50)
  // After 50 ms the server hasn't answered yet, so these values come from what was remembered.
  expect(shown()).toEqual({ phase: 'ready', message: '', plays: 100, can: true })
  await pass()
  // The failed answer leaves the remembered drama on the screen, but adds the message and takes
  // away playing.
  expect(shown()).toEqual({ phase: 'ready', message: '视频详情暂时无法加载，请重试', plays: 100, can: false })
})

it('takes a drama away that was taken down, also from what is remembered', async () => {
  const { page, shown, hide, show } = open()
  await pass()
  page.openVideoBrowser()
  expect(page.authorVideos.value.visible).toBe(true)
  answer = { status: 404, error: 'release_delisted' }
  // Going away and coming back is what starts the new reading that meets the 404.
  hide()
  show()
  await pass()
  expect(shown()).toEqual({ phase: 'empty', message: '作品已下架或暂不可访问', plays: null, can: false })
  expect(page.authorVideos.value.visible).toBe(false)

  answer = { status: 503, error: 'busy' }
  closePageSetups()
  const again = open()
  await pass(50)
  // Had the drama still been remembered, the phase would be "ready" at this point, as in the test
  // before.
  expect(again.shown().phase).toBe('loading')
})

it('remembers no drama that not everybody may see', async () => {
  answer = { data: { ...release, publicContentCard: { ...card, accessPolicy: 'private' } } }
  open()
  await pass()
  closePageSetups()
  answer = { status: 503, error: 'busy' }
  const { shown, page } = open()
  await pass(50)
  // A public drama would be on the screen by now. This one was never remembered, so the page has
  // to wait for the server.
  expect(shown().phase).toBe('loading')
  await pass()
  // With nothing to fall back on, the failure becomes the phase itself, and the original story is
  // marked as failed too.
  expect([shown().phase, page.detail.drama.value.originalStory]).toEqual(['error', { state: 'error' }])
})

it('leaves a guest who becomes known what they have open, and keeps nothing of somebody who leaves', async () => {
  const { shown, page } = open()
  await pass()
  page.reviews.isWriting.value = true
  page.openVideoBrowser()
  const whatIsOpen = () => [page.reviews.isWriting.value, page.authorVideos.value.visible, shown().phase]
  answer = { data: { ...release, playCount: 7 } }
  app.signIn('ana')
  // Signing in starts a new reading but clears nothing: the old count of 100 stays until the new
  // answer brings 7.
  expect([whatIsOpen(), shown().plays]).toEqual([[true, true, 'ready'], 100])
  await pass()
  expect([whatIsOpen(), shown().plays]).toEqual([[true, true, 'ready'], 7])

  // The review is still on its way when the restart comes, so its answer belongs to somebody who
  // has left.
  page.submitReview({ rating: 5, body: '好看' })
  app.restart()
  // Clearing happens at once and without a wait: the form and the browser are closed, and the
  // sending no longer counts.
  expect([whatIsOpen(), page.reviews.isSubmitting.value]).toEqual([[false, false, 'empty'], false])
  await pass()
  // The page then reads the drama anew, and no toast tells of the dropped review.
  expect([shown().phase, app.toast()]).toEqual(['ready', undefined])
})

it('drops what was on its way when a guest becomes known', async () => {
  const { shown } = open()
  await pass(50)
  answer = { data: { ...release, playCount: 7 } }
  app.signIn('ana')
  await pass(70)
  // This is 120 ms after the opening and 70 ms after signing in. The guest's reading has filled in
  // nothing, and the 7 below comes from the reading that signing in started.
  expect(shown()).toMatchObject({ phase: 'loading', plays: null })
  await pass()
  expect(shown()).toMatchObject({ phase: 'ready', plays: 7 })
})

it('settles a favourite that nobody knew the end of', async () => {
  app.signIn('ana')
  // Settling with `null` means that the end of the change is unknown. The release's
  // `viewerFavorited` then decides it.
  engagementCache.begin('rain', 'favorite', captureSessionCurrency())?.(null)
  answer = { data: { ...release, viewerFavorited: true } }
  open()
  await pass()
  expect(engagementCache.get('rain', 'favorite')).toBe(true)
})

it('keeps a review that the server refused, and sends it once', async () => {
  app.signIn('ana')
  const { page } = open()
  await pass()
  const post = 'POST /api/v1/comments'
  const review = { rating: null, body: '好看' }
  app.server.answers[post] = () => ({ status: 403, error: 'watch_eligibility_required' })
  page.reviews.isWriting.value = true
  page.submitReview(review)
  // The second call comes before the first is answered and must not send another review.
  page.submitReview(review)
  // Closing is ignored while a review is being sent, so the form is still open when the refusal
  // arrives.
  page.closeReviewPanel()
  await pass()
  expect([timesAsked(post), page.reviews.isWriting.value, app.toast()]).toEqual([1, true, '看满5分钟才能写剧评'])

  app.server.answers[post] = () => ({ data: { commentId: 'c1', state: 'visible' } })
  page.submitReview(review)
  await pass()
  expect([page.reviews.isWriting.value, app.toast()]).toEqual([false, '剧评已发布'])
  // A review without stars leaves the rating out of the body and doesn't send `null`.
  expect(app.server.calls.filter(({ method }) => method === 'POST').at(-1)?.body).toEqual({
    release_id: 'rain',
    kind: 'drama_review',
    body: '好看',
  })
  // One reading of the reviews came with the page, and the published review caused the second. The
  // refused one caused none.
  expect(timesAsked('GET /api/v1/comments')).toBe(2)
})

it('finds a review whose answer was lost before it is sent again, also with other stars', async () => {
  app.signIn('ana')
  const { page } = open()
  await pass()
  const mine = 'GET /api/v1/comments/mine'
  app.server.answers['POST /api/v1/comments'] = () => ({ status: 503, error: 'busy' })
  // The look at one's own comments fails as well, so the page can't tell whether the review
  // arrived and keeps the form open.
  app.server.answers[mine] = () => ({ status: 503, error: 'busy' })
  page.reviews.isWriting.value = true
  page.reviews.draft.value = { rating: 4, body: '好看' }
  page.submitReview(page.reviews.draft.value)
  await pass()
  expect([page.reviews.isWriting.value, app.toast()]).toEqual([true, '还不知道评论有没有发出，请重试'])

  const createdAt = new Date().toISOString()
  const items = [{ commentId: 'c2', releaseId: 'rain', state: 'visible', body: '好看', rating: 4, createdAt }]
  app.server.answers[mine] = () => ({ data: { asOf: createdAt, items } })
  // The text is the same, but the stars are now 5. The review is found by its text, so the toast
  // names the 4 stars that the server holds.
  page.submitReview({ rating: 5, body: '好看' })
  await pass()
  expect([page.reviews.isWriting.value, app.toast()]).toEqual([false, '剧评此前已发布，评分是 4 星'])
  // The one request is the lost one: finding the review replaces sending it again.
  expect(timesAsked('POST /api/v1/comments')).toBe(1)
})

it('asks for the episode when there are several', async () => {
  // From here on the question waits in `messages.state.modals`, where the test can read and answer
  // it.
  messages.setDrawn(true)
  const { page } = open()
  await pass()
  void page.play()
  const [list] = messages.state.modals
  expect(list?.title).toBe('选集')
  expect(list?.choices.map(({ label }) => label)).toEqual(['第 1 集', '第 2 集', '第 3 集'])
  // The second choice stands for the second of `componentIds`, so the player must open with `e2`.
  list?.choices[1]?.choose()
  list?.answer('confirmed')
  await pass()
  expect(app.opened).toEqual(['/pages/consume/player?releaseId=rain&episodeId=e2'])
  // The messages are shared by all tests in this file, so the setting is put back.
  messages.setDrawn(false)
})

it("leaves the author's videos before itself, and opens another drama in its own place", async () => {
  app.server.answers['GET /api/v1/profiles/u1'] = () => ({
    data: {
      userId: 'u1',
      publicUserId: '123456789',
      displayName: '林晚',
      releases: [{ publicContentCard: sampleEntry('snow').publicContentCard, publishedAt: AS_OF }],
    },
  })
  const { page } = open()
  await pass()
  page.openVideoBrowser()
  await pass()
  // The first back is used up by closing the browser. The second finds nothing to close and
  // returns false, which leaves it to the page.
  expect([page.onBack('user'), page.authorVideos.value.visible, page.onBack('user')]).toEqual([true, false, false])

  page.openVideoBrowser()
  await pass()
  // Choosing the drama that is already on the page opens nothing.
  page.selectAuthorVideo('rain')
  expect(app.opened).toEqual([])
  page.openVideoBrowser()
  await pass()
  page.selectAuthorVideo('snow')
  expect(app.opened).toEqual(['/pages/consume/drama-detail?releaseId=snow'])
})

it('says what is missing when no drama is named', () => {
  // Nothing has to pass here: without an id the page decides in `onLoad` itself, before any
  // request.
  expect(open({}).shown()).toMatchObject({ phase: 'empty', message: '缺少作品标识' })
  expect(open({ visualSeed: '1' }).shown()).toMatchObject({ phase: 'ready', can: true })
  expect(app.server.calls).toEqual([])
})

it('leads from a story to the page of stories', async () => {
  answer = { data: { ...release, publicContentCard: { ...card, contentKind: 'novel' } } }
  // The page is hidden before the answer arrives, so it learns of the novel while another page is
  // on top.
  const { hide, show } = open({ id: 'rain' })
  // Another page was opened meanwhile, and keeps its place.
  hide()
  await pass()
  expect(app.opened).toEqual([])
  show()
  await pass()
  // Showing the page is enough to lead on; the kind of the card was known before.
  expect(app.opened).toEqual(['/pages/consume/novel-detail?releaseId=rain'])
})
