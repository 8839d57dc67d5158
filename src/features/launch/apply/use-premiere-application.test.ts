/*
 * Runs the whole application page against a posed server, from opening it to leaving it, signing
 * in as somebody else or coming back. The cases steer the server through `slots` and `isKnown`,
 * which are read at each request and so can change while a page is open. Fake time stands in for
 * delayed writes and answers, and many cases look at what a second page finds in the same storage.
 * The last cases cover links with unusable or outdated options.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { getAccountState } from '@/features/account/account-state'
import { messages } from '@/platform/messages/message-state'
import { storage } from '@/platform/storage'
import { openAccountApp, signInAs, type AccountApp } from '../../../../tests/support/account-app'
import { poseCeremonyPhone } from '../../../../tests/support/ceremony-phone'
import { closePageSetups, openPageSetup } from '../../../../tests/support/page-setup'
import { useApplicationEntry } from './use-application-entry'
import { usePremiereApplication } from './use-premiere-application'

const slot = (slotId: string) => ({
  slotId,
  startsAt: '2026-12-31T12:00:00Z',
  capacity: 1,
  reservedCount: 0,
  applicationEligible: true,
  applicationBlockedReason: null,
})
/**
 * Shared by all cases and turned into JSON at each request, so a case that changes it has to put
 * it back.
 */
const eligibility = {
  dramaId: 'rain',
  title: '雨夜',
  eligible: true,
  eligibilityState: 'eligible',
  hasActivePremiere: false,
  directPublishScheduled: false,
}

/**
 * With `billingRequired` and 30 points, sending isn't free, so a price has to be dealt with before
 * an application can go out.
 */
const quote = {
  reservedPoints: 30,
  policyVersion: 2,
  rateCatalogVersion: 'a',
  billingRequired: true,
  providerEnabled: true,
  executable: true,
}

let app: AccountApp
/**
 * Null lets the server fail with status 500, which is different from an empty list of evenings.
 */
let slots: string[] | null
let isKnown: boolean

beforeEach(() => {
  vi.useFakeTimers()
  slots = ['friday', 'saturday']
  isKnown = true
  app = openAccountApp({
    '/api/v1/premiere-slots': () => (slots ? { data: { items: slots.map(slot) } } : { status: 500, error: 'boom' }),
    '/api/v1/premieres/ceremony-voice-quote': () => ({ data: quote }),
    '/api/v1/dramas/rain': () => ({ data: { assetId: 'rain', coverUrl: 'https://covers.test/rain.jpg' } }),
  })
  // This answer isn't wrapped.
  const answerOthers = fetch
  // Laid over the app's own `fetch`, which was read just before. With `isKnown` false, the
  // question for eligibility goes on to the app, where no answer is posed for it.
  vi.stubGlobal('fetch', async (url: string, init: RequestInit) =>
    isKnown && url.includes('premiere-eligibility')
      ? new Response(JSON.stringify(eligibility))
      : answerOthers(url, init),
  )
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
 * Twenty seconds of fake time, enough for what the page has put off or is waiting for in these
 * cases.
 */
const pass = () => vi.advanceTimersByTimeAsync(20_000)
const open = (options: Record<string, string> = { dramaId: 'rain' }) => openPageSetup(usePremiereApplication, options)

it('keeps the last letter, and gives it to nobody else', async () => {
  const { result: page } = open()
  await pass()
  // No time passes between these letters or before the page is closed, so the last one has to be
  // written on leaving.
  for (const text of ['谢', '谢谢', '谢谢你', '谢谢你们']) page.write('creatorWords', text)
  // The emoji takes more than one UTF-16 unit and no longer fits behind 199 characters. It has to
  // be dropped whole: half of it would be a broken character.
  page.write('curtainThanks', `${'谢'.repeat(199)}🌧️`)
  page.selectSlot('saturday')
  closePageSetups()
  await pass()
  signIn('suye')
  const { result: other } = open()
  await pass()
  expect(other.view.value.context.creatorWords).toBe('')
  // The page stays open while the person changes back, and has to show the first one's draft
  // without being opened again.
  signIn('linwan')
  await pass()
  const context = { creatorWords: '谢谢你们', curtainThanks: '谢'.repeat(199) }
  expect(other.view.value).toMatchObject({ context, selectedSlotId: 'saturday' })
})

it('never takes back what is being typed, and gives up an evening that is gone', async () => {
  const { result: page, hide, show } = open()
  await pass()
  page.selectSlot('friday')
  page.write('creatorWords', '旧')
  await pass()
  hide()
  // The chosen evening disappears while the page is hidden, so the page learns of it from its next
  // reading.
  slots = ['saturday']
  show()
  // Typed right after the return, while the page is still reading. The older text, already stored,
  // must not replace it.
  page.write('creatorWords', '旧的和新的')
  expect(page.view.value.context.creatorWords).toBe('旧的和新的')
  await pass()
  expect(page.view.value).toMatchObject({ context: { creatorWords: '旧的和新的' }, selectedSlotId: null })
})

it('tells on return that the app was left in the middle of a recording', async () => {
  poseCeremonyPhone()
  const { result: page, hide, show } = open()
  await pass()
  page.voice.updateVoiceMode('custom')
  page.voice.record()
  // A new draft holds no consent yet, so the question has to be answered before the recording
  // starts.
  page.voice.consent.agree()
  await vi.advanceTimersByTimeAsync(5000)
  expect(page.view.value.voice.recorderState.phase).toBe('recording')
  hide()
  await pass()
  show()
  await pass()
  // The message arose while nobody could see it, so it has to be still there after the return.
  expect(page.view.value.statusMessage).toBe('录音未能保存，请重新录制')
  hide()
  show()
  await pass()
  // It was seen once, and a second return starts with a clean line.
  expect(page.view.value.statusMessage).toBeUndefined()
})

it('asks for an evening only until one is chosen', async () => {
  const { result: page } = open()
  await pass()
  page.submit()
  const asked = page.view.value.statusMessage
  page.selectSlot('friday')
  // Choosing takes the message away at once, as no time passes between the two looks.
  expect([asked, page.view.value.statusMessage]).toEqual(['请先选择首映礼档期', undefined])
})

it('tells an author who leaves before the price is there that they have not applied, and says so at the next visit', async () => {
  const { result: page } = open()
  await pass()
  page.selectSlot('friday')
  page.write('creatorWords', '欢迎')
  page.write('curtainThanks', '谢谢')
  page.submit()
  // Closed in the same moment as it was sent, before the quote can be answered. The author then
  // hears of it in a toast that names the drama.
  closePageSetups()
  await vi.advanceTimersByTimeAsync(1000)
  expect(messages.state.toast?.text).toBe('《雨夜》：积分还没有确认，申请没有提交')
  const { result: reopened } = open()
  await pass()
  // The toast is gone with time, but the reopened page still tells the reason.
  expect(reopened.view.value.statusMessage).toBe('积分还没有确认，申请没有提交')
  // Other requests may have gone out, but no application did.
  expect(app.sent.filter(({ path }) => path === '/api/v1/premieres')).toEqual([])
})

it.each([
  ['with the next letter', '谢谢'],
  ['when their author leaves', ''],
])('says that words could not be kept, and keeps them %s', async (_, next) => {
  const { result: page } = open()
  await pass()
  // Every write fails until the mock is restored, so the words are on the page alone.
  const write = vi.spyOn(storage, 'set').mockImplementation(() => {
    throw new DOMException('full', 'QuotaExceededError')
  })
  page.write('creatorWords', '你好')
  await pass()
  expect(page.view.value).toMatchObject({ statusMessage: '草稿暂未保存，请重试', context: { creatorWords: '你好' } })
  write.mockRestore()
  // In the second case nothing more is typed, and leaving has to try the write again.
  // `useOwnDraft` does so with an empty change as it lets go of a draft.
  if (next) page.write('curtainThanks', next)
  await pass()
  closePageSetups()
  const { result: reopened } = open()
  await pass()
  expect(reopened.view.value.context).toMatchObject({ creatorWords: '你好', curtainThanks: next })
})

it('says at once why a drama can have no premiere now', async () => {
  // Not eligible and with an active premiere: the message has to name the premiere, not a failed
  // approval.
  Object.assign(eligibility, { eligible: false, hasActivePremiere: true })
  const { result: page } = open()
  await pass()
  // Put back before the expectation, so that a failing one doesn't spoil the cases after it.
  Object.assign(eligibility, { eligible: true, hasActivePremiere: false })
  expect(page.view.value).toMatchObject({
    context: { dramaStatus: '暂不可申请' },
    statusMessage: '该视频已有进行中的首映礼，不可重复申请',
  })
})

it('deletes what was filled in only after a yes, and no late letter brings it back', async () => {
  messages.setDrawn(true)
  const { result: page } = open()
  await pass()
  page.write('creatorWords', '谢谢')
  // Goes through both questions: the first modal is the sheet, where its one entry is chosen, and
  // the next is the dialog, which gets `given`.
  const answer = async (given: 'confirmed' | 'cancelled') => {
    void page.deleteDraft()
    messages.state.modals[0]?.choices[0]?.choose()
    messages.state.modals[0]?.answer('confirmed')
    await pass()
    messages.state.modals[0]?.answer(given)
    await pass()
  }
  await answer('cancelled')
  expect(page.view.value.context.creatorWords).toBe('谢谢')
  page.write('creatorWords', '谢谢你')
  await answer('confirmed')
  messages.setDrawn(false)
  // Not just an emptied form: no key of the draft may stay in the storage.
  expect([page.view.value.context.creatorWords, storage.keys().filter((key) => key.includes('ceremony'))]).toEqual([
    '',
    [],
  ])
})

it('shows the form again once the server answers, and the evenings that it knew', async () => {
  isKnown = false
  const { result: page, show } = open()
  // Looked at before any time has passed, hence still loading.
  expect(page.view.value.loading).toBe(true)
  await pass()
  expect(page.view.value).toMatchObject({ loadFailed: true, statusMessage: '首映礼资格读取失败' })
  isKnown = true
  await page.load()
  expect(page.view.value).toMatchObject({ loadFailed: false, context: { dramaStatus: '已具备申请资格' } })
  slots = null
  show()
  await pass()
  // The evenings read earlier stay in the list beside the error. The `{}` stands for a second one,
  // whatever it holds.
  expect(page.view.value).toMatchObject({ slotError: true, context: { slots: [{ slotId: 'friday' }, {}] } })
  slots = ['saturday']
  await page.readSlots()
  expect(page.view.value).toMatchObject({ slotError: false, context: { slots: [{ slotId: 'saturday' }] } })
  isKnown = false
  show()
  await pass()
  // The eligibility is known from before, so a failed reading is a warning with a way to reload,
  // and the form stays.
  expect(page.view.value).toMatchObject({ loadFailed: false, statusKind: 'warning', canReload: true })
})

// No ID at all, a good ID with a `visualSeed`, and an ID with an encoded space in it: each makes
// the page invalid.
it.each<Record<string, string>>([{}, { dramaId: 'rain', visualSeed: '1' }, { dramaId: 'a%20b' }])(
  'asks nothing for %j',
  async (options) => {
    const { result: page } = open(options)
    await pass()
    expect(page.view.value).toMatchObject({ statusMessage: '缺少合法视频 ID', invalid: true })
    expect(app.sent).toEqual([])
  },
)

// An ID with blanks around it is trimmed and led on to the form's own page. The other two stay
// where they are and show a form, without a single request.
it.each<[Record<string, string>, string[], boolean]>([
  [{ dramaId: ' rain ' }, ['redirect /pages/launch/conference-apply?dramaId=rain'], false],
  [{ dramaId: 'a%20b' }, [], true],
  [{ dramaId: 'rain', visualSeed: '1' }, [], true],
])('leads older links on, or shows a form that sends nothing: %j', async (options, opened, isShown) => {
  const { result: entry } = openPageSetup(useApplicationEntry, options)
  await pass()
  expect([app.opened, entry.isShown.value, app.sent]).toEqual([opened, isShown, []])
})
