/*
 * Opens the two pages for inviting friends against a server made of plain replies, and follows
 * what is signed, shared, opened and shown. The replies read variables that are set afresh before
 * each test, so a test can change the server's mind halfway. Time is faked: nothing that waits for
 * a timer goes on until a test moves the clock. Pages are hidden and shown by hand, and people
 * change by signing in.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { getAccountState } from '@/features/account/account-state'
import { openAccountApp, signInAs, type AccountApp } from '../../../../../tests/support/account-app'
import { closePageSetups, openPageSetup } from '../../../../../tests/support/page-setup'
import { useSupportInvitePage } from './use-support-invite-page'
import { useWatchInvitePage } from './use-watch-invite-page'

const PUBLIC_DETAIL = {
  premiereId: 'rain',
  dramaId: 'rain-drama',
  title: '雨夜',
  coverUrl: '/covers/rain.jpg',
  coverMediaId: null,
  summary: null,
  startsAt: '2026-12-27T12:00:00Z',
  state: 'scheduled',
  publicStatusText: '预约中',
  viewerEntryAction: 'reserve',
  viewerEntryLabel: '预约观礼',
  replayReleaseId: null,
}

type Reply = { data?: unknown; status?: number; error?: string }
const P = '/api/v1/premieres/rain'
/**
 * What the server answers about the premiere. It is read at each request, so a new value counts
 * from the next one on.
 */
let premiere: Reply
let signs: boolean
/**
 * Counts the requests for a signature, refused ones too, and numbers the tokens: the first is t1,
 * the second t2.
 */
let signatures: number
let app: AccountApp

beforeEach(() => {
  vi.useFakeTimers()
  premiere = {
    data: {
      premiereId: 'rain',
      state: 'scheduled',
      dramaTitle: '雨夜',
      assistCount: 61,
      threshold: 60,
      revision: 2,
      slotLabel: '2026-12-27T12:00:00Z',
    },
  }
  signs = true
  signatures = 0
  const link = { slotLabel: '12月27日 20:00', deadlineAt: '12月26日 20:00', expiresAt: '2099-01-01T00:00:00Z' }
  app = openAccountApp({
    [P]: () => premiere,
    [`${P}/support-link`]: () => ({
      data: { ...link, premiereId: 'rain', inviterName: '林晚', dramaTitle: '《雨》和《夜》', threshold: 60 },
    }),
    [`${P}/signatures`]: ({ body: { purpose } }) => {
      signatures += 1
      const signature = { token: `t${signatures}`, premiereId: 'rain', purpose, expiresAt: '2099-01-01T00:00:00Z' }
      return signs ? { data: signature } : { status: 403, error: 'forbidden' }
    },
  })
  signIn('linwan')
})
afterEach(() => {
  closePageSetups()
  app.close()
  vi.useRealTimers()
})

function signIn(person: string): void {
  signInAs(person)
  getAccountState().login(person)
}
/**
 * Long enough for the replies here, even for the cover that takes 5 seconds.
 */
const pass = () => vi.advanceTimersByTimeAsync(20_000)

/**
 * Moves the clock before it returns, so the premiere has been read: share and preview do nothing
 * until then.
 */
async function openWatchInvite() {
  const opened = openPageSetup(useWatchInvitePage, { premiereId: 'rain' })
  await pass()
  return { ...opened, page: opened.result }
}

it('sends one invitation with a signature of its own, however often somebody taps', async () => {
  const { page } = await openWatchInvite()
  // The first tap marks the page as busy before it waits for anything, so the two calls after it
  // return without asking for a signature.
  void page.share()
  void page.share()
  void page.preview()
  await pass()
  expect(page.sharing.payload.value).toMatchObject({
    title: '《雨夜》邀请你来看',
    subtitle: page.card.value.message,
    shareUrl: 'https://share.tavlo.example/pages/launch/launch-watch-reserve-h5?premiereId=rain&sig=t1',
  })
  // The preview takes the signature of the last share, t1. Sharing again asks for a second one.
  await page.preview()
  expect(app.opened.at(-1)).toBe('navigate /pages/launch/launch-watch-reserve-h5?premiereId=rain&sig=t1')
  await page.share()
  expect(signatures).toBe(2)
})

it('opens nothing for somebody who has left while the server was signing', async () => {
  const { page, hide, show } = await openWatchInvite()
  void page.share()
  // Showing the page again doesn't revive the request. Its signature belongs to the visit that
  // hiding has ended, so no panel opens, and the page isn't left busy.
  hide()
  show()
  await pass()
  expect([page.sharing.payload.value, page.isBusy.value]).toEqual([null, false])
})

it('says that nothing was signed, until the next try', async () => {
  const { page } = await openWatchInvite()
  // Turned off only now, when the page is ready, so that the refusal comes from signing and not
  // from reading the premiere.
  signs = false
  await page.share()
  expect(page.problem.value).toBe('签名邀请签发未确认，请稍后重试')
  signs = true
  await page.share()
  expect([page.problem.value, page.sharing.payload.value?.premiereId]).toEqual(['', 'rain'])
})

it('keeps what is typed as it is typed, and gives an emptied field the usual words', async () => {
  const { page, show } = await openWatchInvite()
  const usual = page.message.value
  expect(usual).toContain('想在 2026-12-27 20:00 办一场线上首映礼')
  // The field keeps the blanks, or nobody could type a space between two words. The card, which
  // friends get, has them trimmed.
  page.setMessage(' 来吧 \n')
  show()
  await pass()
  expect([page.message.value, page.card.value.message]).toEqual([' 来吧 \n', '来吧'])
  // The moon is two UTF-16 units, so 199 + 2 = 201 goes beyond the 200 allowed. It is dropped
  // whole, not cut in half.
  page.setMessage('长'.repeat(199) + '🌙')
  expect(page.message.value).toBe('长'.repeat(199))
  page.setMessage('')
  expect(page.message.value).toBe(usual)
})

// Both pages get the cover from the code they share, so they run through the same steps.
it.each<() => Pick<ReturnType<typeof useWatchInvitePage>, 'share' | 'sharing'>>([
  useWatchInvitePage,
  useSupportInvitePage,
])('puts the cover of the drama on what friends get, and waits for none', async (setUp) => {
  const answered = globalThis.fetch
  vi.stubGlobal('fetch', async (url: string, init: RequestInit) => {
    // Delays only the public detail and passes other requests on. After 100 ms the page can share,
    // while the cover needs 5 seconds.
    if (!url.endsWith('/public-detail')) return answered(url, init)
    await new Promise((resolve) => setTimeout(resolve, 5000))
    return Response.json(PUBLIC_DETAIL)
  })
  const { result: page } = openPageSetup(setUp, { premiereId: 'rain' })
  await vi.advanceTimersByTimeAsync(100)
  await page.share()
  expect(page.sharing.payload.value).toMatchObject({ premiereId: 'rain', shareCover: undefined })
  await pass()
  await page.share()
  expect(page.sharing.payload.value?.shareCover?.coverUrl).toBe('/covers/rain.jpg')
})

it('goes on without network with what it knows, but not against the word of the server', async () => {
  const { page, show } = await openWatchInvite()
  const [answered, refused] = [globalThis.fetch, { status: 403, error: 'forbidden' }]
  // A lost network is a passing failure: the page stays ready with the 61 supporters it has read.
  // The 403 that follows is an answer, and takes the readiness away.
  vi.stubGlobal('fetch', () => Promise.reject(new TypeError('no network')))
  show()
  await pass()
  expect([page.isReady.value, page.problem.value, page.card.value.counters.supportCount]).toEqual([true, '', 61])
  vi.stubGlobal('fetch', answered)
  premiere = refused
  show()
  await pass()
  expect([page.isReady.value, page.problem.value]).toEqual([false, '邀请信息暂不可用，请返回后重试'])
})

it('shows the next person nothing of what the last one has written', async () => {
  const { page, hide, show } = await openWatchInvite()
  page.setMessage('只给小满')
  hide()
  // The person changes while the page is hidden. It forgets at once but doesn't load, which is why
  // it still says loading until it is shown.
  signIn('chenmo')
  expect([page.isLoading.value, page.message.value.includes('小满')]).toEqual([true, false])
  show()
  await pass()
  expect([page.isLoading.value, page.isReady.value]).toEqual([false, true])
})

it('asks friends for support with a new signature each time, and reads how it stands once for each person', async () => {
  const { result: page, show } = openPageSetup(useSupportInvitePage, { premiereId: 'rain' })
  await pass()
  show()
  await page.preview()
  await page.preview()
  await page.share()
  // Each preview here signs anew, so the second opens with t2, and the share after it uses a
  // third.
  expect(app.opened.at(-1)).toBe('navigate /pages/launch/support-h5?premiereId=rain&sig=t2')
  expect(page.sharing.payload.value).toMatchObject({ title: '《雨》和《夜》邀请你参与', subtitle: '一起见证首映礼' })
  // The page was shown twice for the same person, but the link was already there the second time.
  // A change of person clears it, and since the page is on show, it is read again right away.
  expect(app.sent.filter(({ path }) => path.endsWith('/support-link'))).toHaveLength(1)
  signIn('chenmo')
  await pass()
  expect(app.sent.filter(({ path }) => path.endsWith('/support-link'))).toHaveLength(2)
})

it('says so when the address names no premiere', () => {
  const watch = openPageSetup(useWatchInvitePage).result
  const support = openPageSetup(useSupportInvitePage).result
  // A page opened as a sample has no premiere either, but doesn't complain about it.
  const sample = openPageSetup(useWatchInvitePage, { visualSeed: '1' }).result
  const told = [watch, support, sample].map(({ problem, isLoading }) => [problem.value, isLoading.value])
  expect(told).toEqual([
    ['缺少服务端首映礼标识', false],
    ['缺少合法首映 ID', false],
    ['', false],
  ])
})
