/*
 * Mounts the sponsorship history panel against a simulated buyer's phone and checks what it lists,
 * what it asks the server, and what it says after a refusal. Every test gets a phone of its own,
 * signed in as the same buyer, and then mounts the panel itself. The clock is real, so each step
 * is followed by a short pause.
 */
import { mount, type VueWrapper } from '@vue/test-utils'
import { afterEach, beforeEach, expect, it } from 'vitest'
import { messages } from '@/platform/messages/message-state'
import type { FaultOrder } from '../../../../../service/fault-orders'
import { openBuyerPhone } from '../../../../../tests/support/buyer-phone'
import SponsorshipHistoryPanel from './SponsorshipHistoryPanel.vue'

let phone: Awaited<ReturnType<typeof openBuyerPhone>>
let panel: VueWrapper
beforeEach(async () => void (phone = await openBuyerPhone('linwan')))
// The toast is state shared by the whole module, so one test's toast would otherwise still be
// there in the next.
afterEach(() => {
  panel.unmount()
  messages.hideToast()
  phone.close()
})

const pause = () => new Promise((resolve) => setTimeout(resolve, 30))
async function open(): Promise<void> {
  panel = mount(SponsorshipHistoryPanel, { props: { active: true, refreshVersion: 1 } })
  await pause()
}
/**
 * A label that no button bears presses nothing and raises no error; only the expectation after it
 * would notice.
 */
async function press(label: string): Promise<void> {
  await panel
    .findAll('button')
    .find((button) => button.text() === label)
    ?.trigger('click')
  await pause()
}
/**
 * Counts on across the tests and is raised before use, so each return brings a version above the 1
 * that `open` mounts with.
 */
let visits = 1
async function comeBack(): Promise<void> {
  await panel.setProps({ active: false })
  await panel.setProps({ active: true, refreshVersion: (visits += 1) })
  await pause()
}
const count = (): string => panel.find('header span').text()
const reads = (): number => phone.sent.filter(({ path }) => path.endsWith('/promo-sponsorships')).length
const refuse = (status: number, times = 1): Promise<object> =>
  phone.fail({ path: '/api/v1/promo-sponsorships', does: 'refuse', status, times } as FaultOrder)

it('keeps what was loaded when its page is shown again', async () => {
  await open()
  expect(count()).toBe('已加载 20 笔')
  await press('加载更多')
  expect([count(), panel.text().includes('加载更多')]).toEqual(['24 笔', false])
  await panel.setProps({ active: false })
  await panel.setProps({ active: true })
  await pause()
  // Still two reads, one for each page: the same version asks for nothing. The new version then
  // reads both pages again, which makes four and keeps the 24 rows.
  expect(reads()).toBe(2)
  await comeBack()
  expect([count(), reads()]).toEqual(['24 笔', 4])
  await panel.get('button').trigger('click')
  expect(panel.emitted('detail')).toEqual([['sponsorship-pending']])
})

it('tells of each order what it is, how it stands, when, and how much', async () => {
  await open()
  const text = panel.findAll('button')[2]?.text()
  expect(text).toMatch(/^赞助《.+》已赞助宣发视频赞助 · 用于作品承制费抵扣\d{4}\/.+ · SP\d{18}¥66\.00$/)
})

it('begins anew when the server no longer knows where the list ended', async () => {
  await open()
  await refuse(422)
  await press('加载更多')
  // The four reads are the first page, the refused one, and both pages from the top.
  expect([count(), reads()]).toEqual(['24 笔', 4])
})

it('says why there is nothing, and nothing of a refresh that nobody has asked for', async () => {
  await refuse(500)
  await open()
  expect(panel.text()).toContain('赞助记录暂时无法加载，请重试。')
  await press('重新加载')
  await refuse(500)
  await comeBack()
  // A refresh that fails leaves the rows alone and raises no toast, unlike the 403 below, which
  // empties the list.
  expect([count(), messages.state.toast]).toEqual(['已加载 20 笔', undefined])
  await refuse(500)
  await press('加载更多')
  expect(panel.text()).toContain('加载更多赞助记录失败，请重试。')
  await refuse(403)
  await comeBack()
  expect(panel.text()).toContain('暂时无法访问赞助记录，请重试。')
  expect(panel.text()).not.toContain('SP')
})

it('shows nobody what somebody else has given', async () => {
  await open()
  await phone.signInAs('xiaoman')
  await pause()
  expect([panel.text().includes('暂无赞助记录'), count()]).toEqual([true, '0 笔'])
})
