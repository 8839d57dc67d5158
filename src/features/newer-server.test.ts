/*
 * Opens a simulated buyer's phone, changes what chosen server paths answer, and checks that the
 * app's own calls, page setups and screens still give something usable. A test first calls `open`,
 * which switches to fake time and fills the shared `phone`; the hook after each test finishes that
 * phone. `renewServer` then takes a handler for a path, where `*` stands for a varying part, and
 * the handler alters the reply in place. Its place in a test matters: what comes before it builds
 * up or measures the usual state, and what comes after meets the changed replies. Since the clock
 * is fake, waiting pages move on when `pass` advances it.
 */
import { mount } from '@vue/test-utils'
import { afterEach, describe, expect, it, vi } from 'vitest'
import { openBuyerPhone } from '../../tests/support/buyer-phone'
import { addEntry, changeFirst, renewServer } from '../../tests/support/newer-server'
import { closePageSetups, openPageSetup } from '../../tests/support/page-setup'
import { fetchSponsorshipPage } from './wallet/orders/sponsorships/sponsorship-calls'
import { getConsumerApiClient } from '@/api/consumer-auth'
import { decodeFeedEnvelope } from './consume/content/feed-envelope'
import { fetchPlaybackDescriptor } from './consume/content/fetch-playback-descriptor'
import { legalDocumentDigest } from './legal/legal-digest'
import { createLegalDocumentStore } from './legal/legal-document-store'
import LegalConsentScreen from './legal/LegalConsentScreen.vue'
import { isOnWebOnly } from './legal/open-legal-page'
import SettingsAboutScreen from './settings/about/SettingsAboutScreen.vue'
import { useLegalConsent } from './legal/use-legal-consent'
import { submitWithdrawal } from './wallet/withdrawals/withdrawal-requests'
import { fetchConversations, fetchMessages } from './social/inbox/inbox-api'
import { notificationText } from './social/inbox/inbox-texts'
import { fetchAllNotifications } from './social/inbox/notification-feed'
import { getAccountState } from './account/account-state'
import { useProfileEditor } from './me/profile/use-profile-editor'
import { createKnownDetails, detailsOf } from './create/publishing/novel-editor/novel-details'
import { writeDetails } from './create/publishing/novel-editor/write-details'
import { parseReleasePreset } from './create/publishing/release-presets'
import { createDraftLines } from './launch/apply/draft-line'
import { createCeremonyDraftStore } from './launch/apply/draft-store'
import { submitPremiereApplication } from './launch/apply/submission'
import { fetchPremiereTicketRecord, submitPremiereCheckIn } from './launch/premiere-entry-api'
import { chooseUpdatePlan, decodeCheckUpdateReply } from './app-update/check-reply'
import { useDramaPublishEditorPage } from './create/publishing/dramas/editor/use-drama-publish-editor-page'
import { useOutlinePage } from './create/stories/outlines/use-outline-page'
import { createWatchParty, fetchWatchPartyEvents, sendWatchPartyCommand } from './social/watch/watch-party-api'
import { createKeyValueStorage, createStorageKeyLister } from '@/platform/storage'
import { fetchDramaEligibility } from './launch/apply/drama-eligibility'
import type { PremiereHub } from './launch/hub/premiere-hub-records'
import { fetchPremiereHub } from './launch/hub/premiere-hub'
import { usePointsOutcome } from './wallet/points/outcome/use-points-outcome'
import { loadApplePackages } from './wallet/app-store/apple-catalog'
import { usePointsPurchase } from './wallet/points/purchase/use-points-purchase'
import { useHotPromoOrder } from './wallet/orders/use-hot-promo-order'
import { useHotPromo } from './wallet/promotion/use-hot-promo'

// Phones keep an app for years, and the platform goes on meanwhile.

const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms)

let phone: Awaited<ReturnType<typeof openBuyerPhone>>
/**
 * Fake timers come first, so that whatever the phone and the pages schedule afterwards runs on the
 * clock that `pass` moves. Without them, the waits of 95 seconds further down would be real ones.
 */
async function open(as?: string): Promise<void> {
  vi.useFakeTimers()
  phone = await openBuyerPhone(as)
}
// The arrow reads `phone` when the hook runs, not when it is registered. It thus finishes the
// phone that the test just opened, and a test that never calls `open` would leave it nothing of
// its own to finish.
afterEach(() => phone.finish())

describe('whoever pays', () => {
  // Where the app was sent last. With nothing opened it gives an empty text, so a test fails in
  // its comparison and not on a missing value.
  const ledTo = (): string => phone.opened.at(-1) ?? ''

  // Buys once on a page of its own: 50 ms for the page to load, a press, 95 s for the payment to
  // run its course. `pay` isn't awaited, because time stands still until `pass` moves it, and a
  // payment that waits on a timer would never end. Closing the page makes the next purchase start
  // from a new one.
  async function buyPoints() {
    const { result, close } = openPageSetup(usePointsPurchase)
    await pass(50)
    void result.pay()
    await pass(95_000)
    close()
  }

  it('pays in the wallets that the app knows where there are more', async () => {
    await open()
    renewServer({
      '/api/v1/finance/provider-capability': addEntry('channels', {
        provider: 'palm',
        clientAction: 'palm_app',
        mode: 'palm',
      }),
    })
    await buyPoints()
    // The purchase brings 60 points on top of 5000, the balance that the next test finds while
    // nothing has been credited.
    expect(await phone.readPoints()).toBe(5060)
  })

  // The first value of each row only completes the test's title. The second is laid over the
  // closed order, so the same steps run once without and once with captured money.
  it.each([
    ['', {}],
    [' for which money was taken', { payment: { captured: true } }],
  ])('sees an order of points in a new state%s first, and buys anew with the next press', async (_name, more) => {
    await open()
    phone.pose.wallet = 'leaves'
    await buyPoints()
    const [first] = (await phone.readBooks()).orders
    const closed = { state: 'closed', paymentState: 'closed', ...more }
    const close = (order: object): void => void Object.assign(order, closed)
    const path = `/api/v1/point-orders/${first?.orderId}`
    // Reading the order and reconciling it are changed alike, so the page learns of the same new
    // state whichever of the two it asks.
    renewServer({ [path]: close, [`${path}/reconcile`]: close })
    phone.pose.wallet = 'pays'
    await buyPoints()
    // The wallet would pay by now, yet the balance must still be 5000 and the last address opened
    // must carry the first order's id. The second press therefore led to the old order and bought
    // nothing.
    expect([ledTo(), await phone.readPoints()]).toEqual([expect.stringContaining(`=${first?.orderId}`), 5000])
    // Seeing the outcome is what frees the next press. The outcome page gets 1.1 s to read the
    // order and is closed again; only then does the third purchase go through and raise 5000 to
    // 5060.
    openPageSetup(usePointsOutcome, { orderId: first?.orderId ?? '' })
    await pass(1100)
    closePageSetups()
    await buyPoints()
    expect(await phone.readPoints()).toBe(5060)
  })

  it('buys points in the phone’s store, which sells other things, too', async () => {
    await open()
    phone.pose.system = 'ios'
    renewServer({ '/api/v1/apple-iap/products': addEntry('items', { productId: 'club', points: null }) })
    // More than one package has to remain beside the product without points. A catalogue that gave
    // up as a whole over that product would fail here.
    expect((await loadApplePackages()).packages.length).toBeGreaterThan(1)
  })

  it('sees a promotion in a new state first, and buys the same with the next press', async () => {
    await open('linwan')
    await phone.call('/dev/finance', { funding: 'alipay_sandbox' })
    // This page stays open through all three presses, unlike in `buyPoints`, so what it remembers
    // of its attempt is tested as well.
    const page = openPageSetup(useHotPromo, { releaseId: 'drama-umbrella' }).result
    await pass(50)
    phone.pose.wallet = 'leaves'
    void page.pay()
    await pass(95_000)
    // Taken before the later presses, since the paths to change and the expected address both need
    // the id of the first order.
    const { orderId } = page.attempt
    const close = (order: object): void => void Object.assign(order, { state: 'closed' })
    const path = `/api/v1/promotion-orders/${orderId}`
    renewServer({ [path]: close, [`${path}/reconcile`]: close })
    phone.pose.wallet = 'pays'
    void page.pay()
    await pass(95_000)
    page.inspectOrder()
    await pass(50)
    expect(ledTo()).toContain(`hot-promo-order-detail?id=${orderId}`)
    openPageSetup(useHotPromoOrder, { id: orderId })
    await pass(1100)
    void page.pay()
    await pass(95_000)
    // Three presses, but just two payments: the first was left without being captured, the third
    // was captured. A payment made by the second press, which met the order in its new state,
    // would show up as a further entry.
    expect((await phone.readPaymentsFor('promotion_order')).map(({ captured }) => captured)).toEqual([false, true])
  })
  it('is told that a withdrawal in a new state is under way', async () => {
    await open('linwan')
    // `&&=` replaces a state only where the reply has one, so an answer of another shape on the
    // same path gains no stray field. `void` drops the assigned value, and the handler returns
    // nothing.
    renewServer({ '/api/v1/withdrawals': (one) => void (one.state &&= 'with_the_bank') })
    expect(await submitWithdrawal(500, 'wechat')).toMatchObject({ kind: 'confirmed', record: { status: 'processing' } })
  })
})

it('shows all sponsorships but the one that can’t be read', async () => {
  await open('linwan')
  renewServer({ '/api/v1/promo-sponsorships': addEntry('items', { orderId: null }) })
  expect((await fetchSponsorshipPage(null)).items.length).toBeGreaterThan(1)
})

it('shows the same feed', async () => {
  await open()
  const read = async () => decodeFeedEnvelope((await getConsumerApiClient().request('/api/v1/feed')).data).items.length
  const before = await read()
  renewServer()
  // The first half guards the second: with an empty feed, 0 would equal 0 and the test would prove
  // nothing.
  expect([before > 0, await read()]).toEqual([true, before])
})

it('plays a film of which one quality is new', async () => {
  await open()
  renewServer({ '/api/v1/releases/*/episodes/*/playback-descriptor': addEntry('sources', { protocol: 'quic' }) })
  const film = await fetchPlaybackDescriptor('drama-seventh-key', 'drama-seventh-key-e1')
  // If the film can't be read, `film.ok && …` gives `false`, which isn't a number, and the matcher
  // fails. The check thus covers both that the reply was read and that a playable source is left.
  expect(film.ok && film.data.sources.length).toBeGreaterThan(0)
})

it('lets people agree to texts that only newer versions can show', async () => {
  await open()
  vi.setSystemTime('2026-12-24T12:00:00Z')
  await phone.call('/dev/new-agreement', {})
  const folder = '/media/legal/mobile/'
  const text = `${folder}documents/user_agreement/2026.12.01.json`
  // The handlers below close over this variable and read it when a request comes in. That lets
  // them be registered before the digest is known, which they must be, as it is computed from the
  // text that one of them changes.
  let digest = ''
  renewServer({
    [text]: addEntry('blocks', { type: 'film' }),
    // Gives the agreement the digest of its changed text, and adds an entry that has nothing but
    // an unfamiliar kind. The manifest has to remain readable despite that entry.
    [`${folder}manifest.json`]({ documents }) {
      const entries = documents as Record<string, unknown>[]
      for (const entry of entries) if (entry.kind === 'user_agreement') entry.sha256 = digest
      entries.push({ kind: 'cookies' })
    },
    '/api/v1/auth/legal-consent': ({ documentHashes }) =>
      void Object.assign(documentHashes as object, { user_agreement: digest }),
  })
  // Has to run after `renewServer` and before `load`. Fetched earlier, the text would lack the new
  // block; computed later, the manifest and the consent reply would name a digest that doesn't fit
  // the text.
  digest = legalDocumentDigest(await (await fetch(text)).json())
  const store = createLegalDocumentStore({ manifestUrl: `https://texts.example${folder}manifest.json` })
  const { load, kind, isReady, documentState } = useLegalConsent({ leave: vi.fn(), findStore: () => store })
  kind.value = 'user_agreement'
  await load()
  // Both must hold at once: people can go on to agree, although the text itself can only be read
  // on the web.
  expect([isReady.value, isOnWebOnly(documentState.value)]).toEqual([true, true])
  const shown = { documentState: documentState.value, kind: kind.value, isReady: true }
  const consent = mount(LegalConsentScreen, { props: { ...shown, isRecording: false, isDeclining: false } })
  expect(consent.text()).toContain('请在网页中阅读用户协议')
  const about = { versionLabel: '', userAgreementState: documentState.value, checkUpdateStatus: 'idle' } as const
  expect(mount(SettingsAboutScreen, { props: about }).text()).not.toContain('暂不可用')
})

it('shows in its place what people have said and received of a new kind', async () => {
  await open('linwan')
  renewServer({
    '/api/v1/conversations': changeFirst('items', { latestMessage: { kind: 'sticker', stickerId: 's1' } }),
    '/api/v1/conversations/*/messages': changeFirst('items', { kind: 'sticker', text: null }),
    '/api/v1/notifications'({ items }) {
      // The defaults keep the handler from throwing when there are fewer than two notifications.
      // The changes then go to throwaway objects, and the expectations at the end fail instead.
      const [one = {}, other = {}] = items as object[]
      Object.assign(one, { kind: 'birthday', deepLinkKind: 'cake', payload: { title: '生日快乐' } })
      Object.assign(other, { kind: 'interaction', deepLinkKind: 'cake' })
    },
  })
  const text = '当前版本暂不支持查看'
  const talks = await fetchConversations()
  const [talk, ...others] = talks.ok ? talks.data.items : []
  // Besides the substitute text for the first conversation, at least one other must be left, so
  // the list wasn't cut down to the changed entry.
  expect([talk?.latestMessage?.text, others.length > 0]).toEqual([text, true])
  const said = await fetchMessages({ conversationId: talk?.conversationId ?? '' })
  // The message of a new kind keeps sequence 1 and its successor keeps 2. Were it dropped instead,
  // the message after it would move to the front and the comparison would fail.
  expect(said.ok && said.data.items.slice(0, 2)).toMatchObject([{ sequence: 1, text }, { sequence: 2 }])
  const told = await fetchAllNotifications()
  const [first, second] = told.ok ? told.data.items : []
  // The unfamiliar notification keeps the title from its payload and gets the substitute text as
  // detail. The other has a familiar kind, so only its link falls back to `none`.
  expect([first && notificationText(first), second]).toMatchObject([
    { title: '生日快乐', detail: text },
    { kind: 'interaction', deepLinkKind: 'none' },
  ])
})

it('saves a name and leaves the rest of the profile as newer versions have written it', async () => {
  await open('linwan')
  const path = `/api/v1/profiles/${getAccountState().getAccountId()}`
  const details = {
    gender: 'non_binary',
    birthday: null,
    region: '海外',
    regionCodes: ['SG'],
    education: [{ stage: 'phd', schoolName: '江城大学', since: '2025' }],
    tags: [],
  }
  // Written straight to the server and not through the editor, so the profile holds these details
  // before the app first sees them.
  await phone.call(path, { displayName: '林晚', bio: '', details }, 'PUT')
  const editor = openPageSetup(useProfileEditor).result
  await pass(50)
  // Changes the name alone and hands back the rest of the draft as it was loaded, which needs the
  // 50 ms above. Whatever the editor lost while loading would be missing from what it saves.
  editor.edit({ ...editor.draft.value, displayName: '晚晚' })
  await editor.save()
  // `birthday` is the one detail that isn't compared. The others, down to the education entry,
  // must come back as they were written.
  const { birthday: _birthday, ...kept } = details
  expect(await phone.call(path)).toMatchObject({ displayName: '晚晚', ...kept })
})

it('saves a story’s title and leaves it to readers whom only newer versions know', async () => {
  await open()
  const releasePreset = parseReleasePreset('followers')
  const details = detailsOf({
    title: '雨',
    authorName: '陈默',
    tags: [],
    releasePreset,
    visibility: 'public_candidate',
  })
  const known = createKnownDetails()
  known.settle(details)
  await writeDetails({ novelId: 'n1', revision: 1, details: { ...details, title: '雨夜' } }, known)
  const { body } = phone.sent.find(({ path }) => path.endsWith('/n1/metadata')) ?? {}
  // `toEqual` allows no further keys, so a patch that also named a visibility or a release preset
  // would fail. Leaving both out is how the story stays with its readers.
  expect(body?.patch).toEqual({ title: '雨夜', authorName: '陈默', tags: [] })
  // The counterpart: once the choice is one that the app knows, here `private`, the patch has to
  // name both the visibility and the preset.
  const isPrivate = { ...details, releasePreset: 'private' } as const
  await writeDetails({ novelId: 'n2', revision: 1, details: isPrivate }, known)
  expect(phone.sent.find(({ path }) => path.endsWith('/n2/metadata'))?.body.patch).toMatchObject({
    visibility: 'private_draft',
    release_preset: 'private',
  })
})

it('says whom a story is for with each save, as older servers ask, where the app knows them', async () => {
  await open()
  const known = createKnownDetails()
  const details = { title: '雨', authorName: '陈默', tags: [], releasePreset: 'friends' } as const
  known.settle(details)
  await writeDetails({ novelId: 'n1', revision: 1, details: { ...details, title: '雨夜' } }, known)
  const { body } = phone.sent.find(({ path }) => path.endsWith('/n1/metadata')) ?? {}
  // Only the title differs from what was settled, yet both fields are sent. `friends` goes with
  // `public_candidate`, whereas `private` went with `private_draft` in the test above.
  expect(body?.patch).toMatchObject({ visibility: 'public_candidate', release_preset: 'friends' })
})

it('saves a drama’s title and leaves it to readers whom only newer versions know', async () => {
  await open('heqingshan')
  const dramaId = 'finished-red-lantern-asset'
  const path = `/api/v1/dramas/${dramaId}`
  renewServer({ [path]: (drama) => void (drama.releasePreset = 'followers') })
  const { editor } = openPageSetup(useDramaPublishEditorPage, { dramaId }).result
  await pass(50)
  expect(editor.view.value.releasePreset).toBe('other')
  editor.type({ title: '井水' })
  void editor.saving.save()
  await pass(1000)
  expect(phone.sent.find((one) => one.path === `${path}/metadata`)?.body.patch).toEqual({
    title: '井水',
    summary: expect.any(String),
  })
})

it('opens an outline where another one can’t be read', async () => {
  await open('guyun')
  const { storyCards } = await phone.call('/api/v1/creation/story-meta')
  const [{ storyId = '' } = {}] = storyCards as { storyId?: string }[]
  renewServer({ '/api/v1/creation/story-meta': addEntry('storyCards', { storyId: 'new', createdAt: 7 }) })
  const { view, open: openOutline } = openPageSetup(useOutlinePage).result
  openOutline({ storyId })
  await pass(50)
  // The first half makes sure that there was an outline to open; without any card, `storyId` falls
  // back to an empty text.
  expect([storyId !== '', view.value.loadState]).toEqual([true, 'ready'])
})

it('follows a watch room in which something new happens', async () => {
  await open('linwan')
  const party = await createWatchParty('drama-umbrella')
  const partyId = (party.ok && party.data.partyId) || ''
  await sendWatchPartyCommand({ partyId, clientSequence: 1, kind: 'chat', text: '来了' })
  await sendWatchPartyCommand({ partyId, clientSequence: 2, kind: 'chat', text: '开始吧' })
  renewServer({ '/api/v1/watch-parties/*/events': changeFirst('items', { kind: 'confetti', payload: null }) })
  // An array in `toMatchObject` must match in length, too. The unfamiliar event is therefore kept
  // as `new` in its place before the chat message, neither dropped nor allowed to spoil the whole
  // reply.
  expect(await fetchWatchPartyEvents(partyId, 0)).toMatchObject({ data: [{ kind: 'new' }, { kind: 'chat' }] })
})

it('offers an update that is told in a new form, and lays no package over the app that it can’t judge', async () => {
  await open()
  await phone.call('/dev/app-update', { package: 140 })
  // Asks as an app of version 139 while the server offers 140. A reply that can't be decoded is
  // passed on as it is and so matches neither of the expected plans.
  const ask = async () => {
    const reply = decodeCheckUpdateReply(await (await fetch('/api/v1/app/check-update?versionCode=139')).json())
    return reply && chooseUpdatePlan(reply, 139, 100).kind
  }
  renewServer({ '/api/v1/app/check-update': (offer) => void Object.assign(offer, { fileSize: 12, title: {} }) })
  expect(await ask()).toBe('wgt')
  // The version is given as the text `'90'`. The plan must then be `incompatible`, even though 90
  // as a number lies below the 100 that `ask` passes.
  renewServer({ '/api/v1/app/check-update': (offer) => void (offer.nativeMinVersionCode = '90') })
  expect(await ask()).toBe('incompatible')
})

describe('whoever goes to premieres', () => {
  it('is let in with a ticket that is in a new state', async () => {
    await open('linwan')
    await phone.call('/dev/premieres', { tickets: 'issued', inSeconds: 60 })
    const hub = await fetchPremiereHub()
    const tickets = hub.ok ? hub.data.sections.tickets.items : []
    const { premiereId = '', ticketId = '' } = tickets.find(({ entryAction }) => entryAction === 'check_in') ?? {}
    // The server says `lent` before and after the check-in. The app still has to tell `issued`
    // from `checked_in`, so it can't go by this field alone.
    const change = (ticket: object): void => void Object.assign(ticket, { state: 'lent' })
    renewServer({
      '/api/v1/premieres/*/ticket': change,
      '/api/v1/premieres/*/ticket/check-in': ({ ticket }) => change(ticket as object),
    })
    const visit = { premiereId, ticketId }
    expect(await fetchPremiereTicketRecord(visit)).toMatchObject({ ok: true, data: { state: 'issued' } })
    const idempotencyKey = 'premiere-1'
    expect(await submitPremiereCheckIn({ ...visit, idempotencyKey })).toMatchObject({
      data: { ticket: { state: 'checked_in' } },
    })
    expect(await fetchPremiereTicketRecord(visit)).toMatchObject({ data: { state: 'checked_in' } })
  })

  it('has applied for one also where applications are reviewed first', async () => {
    await open('heqingshan')
    const dramaId = 'finished-well-water-asset'
    const { items } = await phone.call('/api/v1/premiere-slots')
    const slots = items as { slotId: string; available?: boolean }[]
    const accountId = getAccountState().getAccountId() ?? ''
    const store = createCeremonyDraftStore({
      accountId,
      storage: createStorageKeyLister(createKeyValueStorage(() => localStorage)),
      fileStore: { deleteRecording: async () => undefined },
    })
    const line = createDraftLines(() => store)(accountId, dramaId)
    await line.load()
    renewServer({ '/api/v1/premieres': (answer) => void (answer.state &&= 'in_review') })
    const selectedSlotId = slots.at(-1)?.slotId ?? ''
    const fields = { creatorWords: '欢迎', curtainThanks: '谢谢', selectedSlotId, voiceMode: 'standard' } as const
    expect(await submitPremiereApplication({ line, fields, isSeen: () => true })).toMatchObject({ kind: 'success' })
  })

  it('finds all of them where one is in a new state, and another can’t be read', async () => {
    await open('linwan')
    const before = await fetchPremiereHub()
    renewServer({
      '/api/v1/premiere-hub'({ sections }) {
        // The helpers that elsewhere serve as handlers are called directly here, each on one
        // section, because a single reply carries both lists.
        const { tickets = {}, eligible = {} } = sections as Record<string, Record<string, unknown>>
        changeFirst('items', { premiereState: 'paused', ticketState: 'lent', entryAction: 'wait' })(tickets)
        addEntry('items', { dramaId: null })(eligible)
      },
    })
    const hub = await fetchPremiereHub()
    // Gives `false` for a hub that couldn't be read. Two failures would compare as equal, but the
    // check after it also needs `hub.ok`, so they can't pass.
    const sizes = ({ ok, data }: { ok: boolean; data?: PremiereHub }): unknown =>
      ok && [data?.sections.tickets.items.length, data?.sections.eligible.items.length]
    expect(sizes(hub)).toEqual(sizes(before))
    expect(hub.ok && hub.data.sections.tickets.items[0]).toMatchObject({ entryAction: 'detail' })
  })

  it('may still apply for one', async () => {
    await open('linwan')
    renewServer()
    const hub = await fetchPremiereHub()
    const { dramaId = '' } = (hub.ok && hub.data.sections.eligible.items[0]) || {}
    expect(await fetchDramaEligibility(dramaId)).toMatchObject({ ok: true, data: { eligible: true } })
  })
})
