/*
 * Mounts the whole share panel and works it through its buttons, as a user would. Account,
 * session, connections and the friend cache outlive a panel, so each test starts signed in as the
 * same sharer and the hooks undo the rest. The tests cover sending to friends, handing the link to
 * other apps, guests, the back button, and cases in which the panel closes itself.
 */
import { flushPromises, mount } from '@vue/test-utils'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { h, type Component } from 'vue'
import { getConsumerSession } from '@/api/consumer-auth'
import { getAccountState } from '@/features/account/account-state'
import { parseLoginRedirect } from '@/lib/routes/login-redirect'
import { messages } from '@/platform/messages/message-state'
import { addNavigationInterceptor } from '@/platform/page-host'
import { signOut } from '../../../../tests/support/account-app'
import { invalidateFriendListCache } from '../friends/friend-pages'
import { shareConnections } from '../share-connections'
import SharePosterSheet from '../poster/SharePosterSheet.vue'
import NativeSharePanel from './NativeSharePanel.vue'

/**
 * The userId must equal the account that logs in below, or readPublicUserId gives "" and the links
 * carry no number.
 */
const ACCOUNT = { userId: 'ana', publicUserId: '218604913' }

const LINK = 'https://share.tavlo.example/pages/h5/share-page?id=r1'
const names = ['安安', '阿禾', '沈知行']

/** The real one stands in a page. */
const PopupHost: Component = {
  // Draws only its default slot, in place, so the buttons inside can be found and tapped.
  setup:
    (_props, { slots }) =>
    () =>
      h('div', slots.default?.()),
}

/**
 * Each call mounts a new panel with a link, a release and an owner who isn't the sharer. A change
 * given as undefined takes a default away.
 */
async function openPanel(changes: Partial<InstanceType<typeof NativeSharePanel>['$props']> = {}) {
  const props = { visible: true, backRequest: 0, title: '雨夜', shareUrl: LINK, releaseId: 'r1', ownerUserId: 'bo' }
  const panel = mount(NativeSharePanel, {
    props: { ...props, ...changes },
    attachTo: document.body,
    global: { stubs: { transition: false, KeyboardPopupHost: PopupHost } },
  })
  // The sharer's own number is asked for as the panel opens.
  for (let turn = 0; turn < 5; turn += 1) await flushPromises()
  const tap = async (name: string) => {
    // Matches the end of the label, so a friend can be named without the words before the name.
    // The first match is taken.
    const button = panel.findAll('button').find((one) => (one.attributes('aria-label') ?? one.text()).endsWith(name))
    if (!button) throw new Error(`No "${name}" in: ${panel.text()}`)
    await button.trigger('click')
    await flushPromises()
  }
  return { panel, tap }
}

beforeEach(() => {
  // Every request gets the same reply, the sharer's account with the number 218604913.
  vi.stubGlobal('fetch', async () => Response.json({ data: ACCOUNT }))
  getAccountState().login('ana')
  getConsumerSession().setSession({ accessToken: 'a' })
  // The place in the list makes the id: 安安 is u0, 阿禾 is u1 and 沈知行 is u2.
  shareConnections.fetchFriends = async () => ({
    items: names.map((name, place) => ({ userId: `u${place}`, name })),
    page: 1,
    hasMore: false,
  })
})

afterEach(() => {
  // The connections are one object shared by all tests; a function left in it would answer in the
  // next one.
  for (const name of Object.keys(shareConnections) as (keyof typeof shareConnections)[]) delete shareConnections[name]
  invalidateFriendListCache()
  signOut()
  delete window.tavloShell
  document.body.replaceChildren()
})

// Each friend ends differently: u0 gets the message, u1 refuses for good, and u2 stays unconfirmed
// until isOnline turns true.
it('sends a link to three friends, and on retry only to whom it may not have reached', async () => {
  const sent: string[] = []
  let isOnline = false
  shareConnections.directMessages = {
    // The same conversation gives the same id, so a repeated send can be recognised.
    createMessageId: (conversationId) => `msg-${conversationId}`,
    openConversation: async (userId) =>
      userId === 'u1'
        ? { ok: false, message: '对方拒绝了私信', definitive: true }
        : { ok: true, conversationId: `with-${userId}` },
    async send({ clientMessageId, text }) {
      sent.push(clientMessageId)
      // Title, line break, and the link with the sharer's own number.
      expect(text).toBe(`雨夜\n${LINK}&inv=218604913`)
      // Not definitive: the message may have arrived all the same, which is why it is counted as
      // unconfirmed and not as unsent.
      if (clientMessageId === 'msg-with-u2' && !isOnline) return { ok: false, message: '', definitive: false }
      return { ok: true, messageId: clientMessageId }
    },
  }
  const { panel, tap } = await openPanel()
  await tap('分享给安安')
  await tap('阿禾')
  await tap('沈知行')
  await tap('发送')
  expect(panel.text()).toContain('已发送1项，1项未发送，1项结果未确认，可重试未确认项')
  panel.unmount()

  // The panel is gone; the sending is not.
  const again = await openPanel()
  // The new panel finds the open result of the one that was unmounted.
  expect(again.panel.text()).toContain('上次分享待核对，请继续原操作')
  isOnline = true
  await again.tap('重试未确认项')
  // u0 isn't sent to again. u1 never appears because no conversation was opened, and u2 is
  // repeated with its first id.
  expect(sent).toEqual(['msg-with-u0', 'msg-with-u2', 'msg-with-u2'])
  // u0 and u2 make two sent; the one left is the refusal, now shown with its reason.
  expect(again.panel.text()).toContain('已发送2项，1项未发送：对方拒绝了私信，可调整接收人')
  again.panel.unmount()
  // With nothing unconfirmed any more, a third panel starts without the notice.
  expect((await openPanel()).panel.text()).not.toContain('待核对')
})

it("shares the work's own words and the sharer's own invitation", async () => {
  const taken: unknown[] = []
  const system = { read: () => ({ family: 'app', osName: 'Android' }) }
  // The card and the copied text go into one list, which also shows their order.
  const share = { shareWithSystem: async (card: object) => void taken.push(card) }
  window.tavloShell = { ready: Promise.resolve(), modules: { system, share } }
  vi.spyOn(navigator.clipboard, 'writeText').mockImplementation(async (text) => void taken.push(text))
  // Nobody can tell now what the link leads to.
  const { panel, tap } = await openPanel({ shareUrl: `${LINK}&inv=123456789`, trackStoryShares: true })
  await tap('复制链接')
  await tap('系统分享')
  const href = `${LINK}&inv=218604913`
  // The number 123456789 in the page's link gives way to the sharer's 218604913, in the copy and
  // in the card. The summary is the bare title.
  expect(taken).toEqual([href, { type: 'text', summary: '雨夜', href }])
  // Two taps, but one close: handing the link to the system closes the panel.
  expect(panel.emitted('close')).toHaveLength(1)
})

it('asks a guest to sign in first', async () => {
  getConsumerSession().clearSession()
  const { panel, tap } = await openPanel()
  expect(panel.text()).toContain('登录后分享故事')
  // Declining to sign in closes the panel, and the page stays.
  await tap('暂不登录，继续观看')
  expect(panel.emitted('close')).toHaveLength(1)
})

// A guest who signs in keeps the panel. It closes only when one account gives way to another, as a
// later test shows.
it('offers to share as soon as a guest turns out to be somebody', async () => {
  signOut()
  const { panel } = await openPanel()
  getConsumerSession().setSession({ accessToken: 'a' })
  getAccountState().login('ana')
  await flushPromises()
  expect([panel.text().includes('复制链接'), panel.emitted('close')]).toEqual([true, undefined])
})

it('leads a guest of a page that no sign-in opens back to another one', async () => {
  getConsumerSession().clearSession()
  const opened: string[] = []
  // Refusing each navigation keeps the test where it is while the address is noted. Going back has
  // no address to note.
  const stopWatching = addNavigationInterceptor((call) => {
    if (call.kind !== 'back') opened.push(call.url)
    return 'refuse'
  })
  const signInReturn = '/pages/consume/drama-detail?releaseId=r1'
  const { tap } = await openPanel({ signInReturn })
  await tap('立即登录')
  stopWatching()
  // The login address carries signInReturn as the place to come back to, not the page that is
  // open.
  expect(opened.map((url) => parseLoginRedirect(url)?.redirectPath)).toEqual([signInReturn])
})

it('goes back from the list of friends before it closes', async () => {
  shareConnections.directMessages = { createMessageId: String, openConversation: vi.fn(), send: vi.fn() }
  const { panel, tap } = await openPanel()
  await tap('更多好友')
  expect(panel.find('.picker').exists()).toBe(true)
  // backRequest is a counter, so a higher number stands for one more press on back.
  await panel.setProps({ backRequest: 1 })
  // The first press is used up by the list of friends; only the second one closes the panel.
  expect([panel.find('.picker').exists(), panel.emitted('close')]).toEqual([false, undefined])
  await panel.setProps({ backRequest: 2 })
  expect(panel.emitted('close')).toHaveLength(1)
})

it('stays closed and says so when nobody can tell whose work it is', async () => {
  shareConnections.fetchRelease = () => Promise.reject(new Error('offline'))
  // This owner id doesn't settle whose work it is, and the release that could tell can't be read.
  const { panel } = await openPanel({ ownerUserId: 'anon:1' })
  expect(panel.emitted('close')).toHaveLength(1)
  // The message is a toast, as the panel itself is no longer there to show it.
  expect(messages.state.toast?.text).toBe('分享信息暂不可用，请重试')
})

it('closes when somebody else signs in', async () => {
  const { panel } = await openPanel()
  // The panel was opened for ana, and her number is in its links; bo must not go on with it.
  getAccountState().login('bo')
  expect(panel.emitted('close')).toHaveLength(1)
})

it('puts the cover of a premiere on the picture of an invitation that only its guests can read', async () => {
  // The releaseId is taken away, so the link with its premiereId and signature is all that names
  // the work.
  const shareUrl = 'https://share.tavlo.example/pages/launch/launch-watch-reserve-h5?premiereId=p1&sig=secret'
  const { panel, tap } = await openPanel({ shareUrl, releaseId: undefined, shareCover: { coverUrl: '/snow.jpg' } })
  await tap('生成分享图')
  // No content brings a cover here, so the poster falls back to the one the page gave.
  expect(panel.findComponent(SharePosterSheet).props('coverUrl')).toBe('/snow.jpg')
})
