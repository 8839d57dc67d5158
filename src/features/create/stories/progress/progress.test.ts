/*
 * Runs the progress page and the manuscript page against an account app with canned answers, and
 * checks what they request, open and show. The `answers` table is shared: `beforeEach` empties it,
 * sets the progress answer, opens the app and signs in, and a case then adds or replaces entries
 * before it opens its page. Hiding and showing a page plays somebody who leaves and comes back,
 * which is what makes late answers void and starts new reads.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { openAccountApp, signInAs, type AccountApp } from '../../../../../tests/support/account-app'
import { closePageSetups, openPageSetup } from '../../../../../tests/support/page-setup'
import { messages } from '@/platform/messages/message-state'
import { workProgressSteps } from './progress-steps'
import { useManuscriptPage } from './use-manuscript-page'
import { useWorkProgressPage } from './use-work-progress-page'

let app: AccountApp
const answers: NonNullable<Parameters<typeof openAccountApp>[0]> = {}
const PROGRESS = '/api/v1/novels/n1/progress'
const CONFIRMATION = '/api/v1/novels/n1/confirmation'

beforeEach(() => {
  // Emptied in place, because the app is opened with this very object and the cases go on changing
  // it afterwards.
  for (const path of Object.keys(answers)) delete answers[path]
  answers[PROGRESS] = () => ({ data: { novelId: 'n1', title: '红伞', chapters: 3 } })
  app = openAccountApp(answers)
  signInAs('lin')
})
afterEach(() => {
  closePageSetups()
  messages.hideToast()
  app.close()
})

/**
 * Real time, long enough for the canned answers and the promises behind them to come through.
 */
const settle = () => new Promise((resolve) => setTimeout(resolve, 10))
const requests = (path: string): number => app.sent.filter((request) => request.path === path).length

async function openProgress() {
  const page = openPageSetup(() => {
    const progress = useWorkProgressPage(() => true)
    // The id has to be there before the page is shown, since showing it starts the load.
    progress.begin({ novelId: 'n1' })
    return progress
  })
  await settle()
  return page
}

/**
 * A listed work that is still a draft; a case spreads it and overrides what makes it published.
 */
const work = { assetId: 'n1', draftSequence: 1, chapterIds: [], workStatus: 'draft' }

it.each<[what: string, confirmation: object, works: object[], opened: string[], toast: string | undefined]>([
  [
    'the version that can be produced',
    { productionVersionId: ' v1 ' },
    [],
    ['navigate /pages/me/pro-production-purchase?sourceVersionId=v1'],
    undefined,
  ],
  ['none', { productionVersionId: null }, [], [], '当前没有可制作的视频原著版本'],
  [
    'an adopted version',
    { state: 'confirmed', metadataRevision: 1, versionId: 'v2' },
    [],
    ['navigate /pages/me/pro-production-purchase?sourceVersionId=v2'],
    undefined,
  ],
  [
    'a version that only the list names',
    { state: 'unconfirmed', metadataRevision: 1 },
    [{ ...work, workStatus: 'published', publishedReleaseId: 'r3', publishedVersionId: 'v3' }],
    ['navigate /pages/me/pro-production-purchase?sourceVersionId=v3'],
    undefined,
  ],
  ['a story that nobody has adopted', { state: 'unconfirmed', metadataRevision: 1 }, [work], [], '请先采用故事文稿'],
  ['another story', { assetId: 'n2', productionVersionId: 'v1' }, [], [], '暂时无法读取故事，请重试'],
])('has %s produced', async (_what, confirmation, works, opened, toast) => {
  // The case's fields come last, so the row with `assetId: 'n2'` replaces 'n1' and plays an answer
  // about the wrong story.
  answers[CONFIRMATION] = () => ({ data: { assetId: 'n1', ...confirmation } })
  answers['/api/v1/novels'] = () => ({ data: { items: works } })
  const { result: page } = await openProgress()
  // Opening the page has already read the confirmation once for the review state, so only the
  // difference counts. Two taps at once must add 1, not 2.
  const before = requests(CONFIRMATION)
  await Promise.all([page.openProduction(), page.openProduction()])
  // The page doesn't wait for the navigation it starts, so the result has to be polled for.
  await vi.waitFor(() => expect([app.opened, messages.state.toast?.text]).toEqual([opened, toast]))
  expect([requests(CONFIRMATION) - before, page.resolving.value]).toEqual([1, null])
})

it('opens nothing for whoever has left the page meanwhile', async () => {
  answers[CONFIRMATION] = () => ({ data: { assetId: 'n1', productionVersionId: 'v1' } })
  const page = await openProgress()
  const opening = page.result.openTrailer()
  // Hidden while the version is still being resolved: the answer then belongs to a visit that is
  // over and must not navigate. The same tap after `show` works again.
  page.hide()
  await opening
  expect(app.opened).toEqual([])
  page.show()
  await page.result.openTrailer()
  // The creation key differs from run to run, so only its 36 characters are matched.
  expect(app.opened[0]).toMatch(
    /^navigate \/pages\/trailer\/promo-creation\?workId=n1&novelVersionId=v1&source=create&newCreationKey=[\w-]{36}$/,
  )
})

it('tells how the review of a story stands whenever somebody comes back', async () => {
  // Read anew by each answer, so changing it later changes what the next read tells.
  let reviewState = 'rejected'
  let letAnswer = (): void => undefined
  // Holds back the first confirmation until `letAnswer` is called. Once resolved it stays so, and
  // the read after coming back isn't held.
  const isAnswered = new Promise<void>((resolve) => (letAnswer = resolve))
  answers[CONFIRMATION] = async () => {
    await isAnswered
    return { data: { assetId: 'n1', state: 'confirmed', metadataRevision: 1, reviewState } }
  }
  const { result, hide, show } = await openProgress()
  const readCaption = () => {
    const { value: view } = result.view
    return view.kind === 'ready' && workProgressSteps(view.progress, null, result.reviewState.value)[1]?.caption
  }
  // Nobody is asked to submit it before that is known.
  expect(readCaption()).toBe('\u00a0')
  letAnswer()
  await vi.waitFor(() => expect(readCaption()).toBe('审核未通过，修改资料后可重新提交'))
  hide()
  reviewState = 'reviewing'
  show()
  await vi.waitFor(() => expect(readCaption()).toBe('审核中，通过后自动上线'))
})

it('reads the progress again only while there is none', async () => {
  const page = await openProgress()
  page.hide()
  page.show()
  await settle()
  // A page that is ready reads just the review again when it is shown.
  expect(requests(PROGRESS)).toBe(1)
  // The second request. Hiding the page voids its answer, so the view stays at 'loading', and the
  // next show sends the third.
  void page.result.load()
  page.hide()
  await settle()
  expect(page.result.view.value.kind).toBe('loading')
  page.show()
  await settle()
  expect([page.result.view.value.kind, requests(PROGRESS)]).toEqual(['ready', 3])
})

// An answer that can't be decoded gives 'error', a refusal gives 'unknown'. The server's
// 'forbidden' isn't shown; the Chinese fallback takes its place.
it.each<[answer: object, view: object]>([
  [{ data: {} }, { kind: 'error', message: '作品进度未知' }],
  [
    { status: 403, error: 'forbidden' },
    { kind: 'unknown', message: '作品进度未知' },
  ],
])('says why there is no progress: %j', async (answer, view) => {
  answers[PROGRESS] = () => answer
  expect((await openProgress()).result.view.value).toEqual(view)
})

it('asks nobody for a story that has no release, and says when one can not be read', async () => {
  const open = async (releaseId: string) => {
    const { result } = openPageSetup(() => {
      const page = useManuscriptPage(() => true)
      page.begin({ releaseId })
      return page
    })
    await settle()
    return result
  }
  expect((await open('')).view.value.phase).toBe('empty')
  // An empty id ends the load before any request. 'r1' below has no canned answer, which makes its
  // request fail.
  expect(app.sent).toEqual([])
  const page = await open('r1')
  expect([page.view.value.phase, page.message.value]).toEqual(['error', '暂时无法读取作品，请重试。'])
})
