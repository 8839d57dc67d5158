/*
 * Checks how toasts and questions follow each other, under fake timers. The tests of plain rules
 * make a state of their own with createMessages; those that mount MessageLayer use the shared
 * messages, and so have to withdraw or answer what they showed before they end. Every state
 * listens to clicks on the document and to the app's visibility and is not taken off again, so a
 * tap or emitAppVisibility also reaches the states of earlier tests, which does no harm as each
 * test reads its own.
 */
import { mount } from '@vue/test-utils'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { h, nextTick } from 'vue'
import { emitAppVisibility } from '../app-visibility'
import { createMessages, messages } from './message-state'
import MessageLayer from './MessageLayer.vue'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

it('withdraws its own toast only', () => {
  const { state, showToast } = createMessages()
  const withdrawFirst = showToast({ text: '刷新失败' })
  vi.advanceTimersByTime(1500)
  showToast({ text: '已收藏' })
  vi.advanceTimersByTime(1500)
  // The first toast was already replaced, so this must change nothing, not even the timer: the
  // second came at 1500 ms and goes at 3500 ms.
  withdrawFirst()
  expect(state.toast?.text).toBe('已收藏')
  vi.advanceTimersByTime(500)
  expect(state.toast).toBeUndefined()
})

const fail = (text: string) => ({ text, isFailure: true })
/**
 * The state hears clicks on the document and then counts all toasts so far as read.
 */
const tap = () => document.dispatchEvent(new MouseEvent('click'))

it('gives everybody the time to read what has failed, also when they were in another app', () => {
  const { state, showToast } = createMessages()
  const texts = () => state.toasts.map(({ text }) => text)
  showToast({ text: '已收藏' })
  showToast(fail('《月光》：保存失败'))
  vi.advanceTimersByTime(1500)
  emitAppVisibility('hidden')
  const withdraw = showToast({ text: '正在读取' })
  // A toast with the same text is dropped before the new one is added, so three calls leave one
  // line and push nothing out.
  for (let times = 0; times < 3; times += 1) showToast(fail('登录设备：移除失败'))
  vi.advanceTimersByTime(60_000)
  withdraw()
  emitAppVisibility('visible')
  // Two failures of 2000 ms each go together after 4000 ms. The time counts from the return; the
  // 1500 ms before the app was left are not taken off.
  vi.advanceTimersByTime(3999)
  expect(texts()).toEqual(['《月光》：保存失败', '登录设备：移除失败'])
  vi.advanceTimersByTime(1)
  expect(texts()).toEqual([])
})

// Each row holds a name, the steps and the texts left at the end; a step is a toast or a tap. In
// the third row 甲 has number 1 and the tap marks 1 as read. 乙 is a failure itself, so 甲 stays
// beside it, but 已收藏 then keeps only what is above 1, which is 乙.
it.each([
  ['a late word beside what has failed', [fail('甲'), { text: '已收藏' }], ['甲', '已收藏']],
  ['nothing old once a new try has worked', [fail('甲'), fail('乙'), tap, { text: '已收藏' }], ['已收藏']],
  ['what has failed since the tap', [fail('甲'), tap, fail('乙'), { text: '已收藏' }], ['乙', '已收藏']],
  ['the last three', [fail('甲'), fail('乙'), fail('丙'), fail('丁')], ['乙', '丙', '丁']],
  ['the last notice', [{ text: '已收藏' }, { text: '已取消收藏' }], ['已取消收藏']],
])('shows %s', (_, steps, seen) => {
  const { state, showToast } = createMessages()
  for (const step of steps) {
    if (typeof step === 'function') step()
    else showToast(step)
  }
  expect(state.toasts.map(({ text }) => text)).toEqual(seen)
})

it('keeps the screen locked until the work is done, and not any longer', () => {
  const { state, showToast, hideToast, hideNotice } = createMessages()
  const texts = () => state.toasts.map(({ text }) => text)
  const showProgress = (percent: number) =>
    showToast({ text: `下载中 ${percent}%`, icon: 'loading', durationMs: 86_400_000 })
  const withdrawFirst = showProgress(10)
  // The progress takes one of the three places and is never the one to go, so 丙 pushes out 甲.
  for (const name of ['甲', '乙', '丙']) showToast(fail(name))
  const withdraw = showProgress(100)
  // New progress takes over the number of the old but is another object, so the old call no longer
  // finds its toast.
  withdrawFirst()
  expect(texts()).toEqual(['下载中 100%', '乙', '丙'])
  tap()
  showToast({ text: '已收藏' })
  hideNotice()
  hideToast()
  vi.advanceTimersByTime(3_600_000)
  expect(texts()).toEqual(['下载中 100%'])
  showToast(fail('甲'))
  // Taking the progress away starts the reading time anew with what is left: 2000 ms for 甲 instead
  // of a day.
  withdraw()
  expect(texts()).toEqual(['甲'])
  vi.advanceTimersByTime(2000)
  expect(texts()).toEqual([])
})

it('says nothing once more to those who come back, but what they have not read of a failure or what came meanwhile', () => {
  const { state, showToast } = createMessages()
  const texts = () => state.toasts.map(({ text }) => text)
  showToast({ text: '下载中 10%', icon: 'loading' })
  showToast(fail('甲'))
  showToast({ text: '链接已复制' })
  // Leaving drops 链接已复制 only: progress and failures stay. What comes while the app is hidden waits
  // without a timer, and coming back removes nothing.
  emitAppVisibility('hidden')
  showToast({ text: '已分享' })
  emitAppVisibility('visible')
  expect(texts()).toEqual(['下载中 10%', '甲', '已分享'])
})

it('takes away what was only said in passing, and nothing that has failed', () => {
  const { state, showToast, hideNotice } = createMessages()
  showToast({ text: '写作需要 20 积分' })
  hideNotice()
  expect(state.toast).toBeUndefined()
  showToast(fail('《月光》：保存失败'))
  showToast({ text: '写作需要 20 积分' })
  hideNotice()
  expect(state.toasts.map(({ text }) => text)).toEqual(['《月光》：保存失败'])
})

it('reads each line once to people who hear the screen, and keeps the box while any line of it is there', async () => {
  const layer = mount(MessageLayer)
  const lines = () => layer.findAll('[role=status][aria-atomic=false] p').map(({ element }) => element)
  messages.showToast(fail('甲'))
  await nextTick()
  const [first] = lines()
  messages.showToast({ text: '已收藏', position: 'bottom' })
  await nextTick()
  expect([lines().length, lines()[0]]).toEqual([2, first])
  // The old 甲 goes and a new one is added at the end, hence the changed order. The box is expected
  // at the centre, where its newest line belongs, though 已收藏 asked for the bottom.
  messages.showToast(fail('甲'))
  await nextTick()
  expect(layer.get('.toast--center').text()).toBe('已收藏甲')
  messages.hideToast()

  messages.showToast({ text: '下载中 10%', icon: 'loading' })
  await nextTick()
  const box = layer.get('.toast').element
  // The second progress keeps the number of the first, and the layer must keep the same element
  // for it.
  const withdraw = messages.showToast({ text: '下载中 50%', icon: 'loading' })
  await nextTick()
  expect([layer.get('.toast').element, box.textContent]).toEqual([box, '下载中 50%'])
  withdraw()
  layer.unmount()
})

it('keeps what is told in sight when the keyboard makes the screen smaller', async () => {
  let height = 640
  const layer = mount(MessageLayer, { attachTo: document.body })
  const box = () => layer.get<HTMLElement>('.toast')
  // The box is 160 high and centred, so at a height of 640 it begins at 320 - 80 = 240, plus the
  // shift that the layer has set.
  const top = () => height / 2 - 80 + Number.parseFloat(box().element.style.getPropertyValue('--shift'))
  vi.spyOn(layer.element, 'getBoundingClientRect').mockImplementation(() => new DOMRect(0, 0, 360, height))
  // Below 250 every point hits a button, which the box must not cover.
  document.elementsFromPoint = (_x, y) => (y > 250 ? [document.createElement('button')] : [])
  messages.showToast(fail('甲'))
  await nextTick()
  vi.spyOn(box().element, 'getBoundingClientRect').mockImplementation(() => new DOMRect(60, top(), 240, 160))
  await vi.advanceTimersByTimeAsync(500)
  // Unshifted it would reach from 240 to 400, over the button; from 80 it ends at 240.
  expect(top()).toBe(80)
  // Android tells of its keyboard and of its smaller window.
  for (const [nextHeight, nextTop] of [
    [340, 90],
    [640, 80],
  ] as const) {
    height = nextHeight
    // At 340 the box rests at 170 - 80 = 90 and ends at 250, so the old shift of -160 has to go.
    // The second event must not add to the result of the first.
    for (let times = 0; times < 2; times += 1) window.dispatchEvent(new Event('resize'))
    await vi.advanceTimersByTimeAsync(500)
    expect(top()).toBe(nextTop)
  }
  messages.hideToast()
  layer.unmount()
})

it('asks one question after the other, and says when one could not be shown', async () => {
  const { state, showModal, setDrawn } = createMessages()
  expect(await showModal({ title: '太早' })).toBe('unavailable')
  setDrawn(true)
  const first = showModal({ title: '一' })
  // An undefined option must not wipe out the default text 确定.
  const second = showModal({ title: '二', confirmText: undefined })
  expect(state.modals.map(({ title }) => title)).toEqual(['一', '二'])
  state.modals[0]?.answer('confirmed')
  expect(state.modals[0]).toMatchObject({ title: '二', confirmText: '确定' })
  // Only the second question is still open here; the first keeps the answer it got.
  setDrawn(false)
  expect([await first, await second]).toEqual(['confirmed', 'unavailable'])
})

it('gives the place of what was chosen', async () => {
  const { state, showActionSheet, cancelOpenModal, setDrawn } = createMessages()
  setDrawn(true)
  const first = showActionSheet(['举报', '拉黑用户'])
  // Choosing only notes the place; it counts once the answer is "confirmed".
  state.modals[0]?.choices[1]?.choose()
  state.modals[0]?.answer('confirmed')
  expect(await first).toBe(1)
  const second = showActionSheet(['举报'])
  cancelOpenModal()
  expect(await second).toBeUndefined()
})

it('lets the way back close a notice that has one answer', async () => {
  const { showModal, cancelOpenModal, setDrawn } = createMessages()
  setDrawn(true)
  const notice = showModal({ title: '新邀请', showCancel: false })
  expect(cancelOpenModal()).toBe(true)
  expect(await notice).toBe('confirmed')
  // Closing a notice with one button confirms it, but a deed such as a restart must not be set off
  // that way, so it is cancelled.
  const offer = showModal({ title: '更新完成', confirmText: '立即重启', showCancel: false, isDeed: true })
  cancelOpenModal()
  expect(await offer).toBe('cancelled')
  expect(cancelOpenModal()).toBe(false)
})

it('holds the focus while it asks, and gives it back', async () => {
  const frame = mount(() => h('div', [h('button', '页面'), h(MessageLayer)]), { attachTo: document.body })
  const pageButton = frame.get('button').element
  pageButton.focus()

  const answer = messages.showModal({ title: '退出登录？' })
  await nextTick()
  expect(document.activeElement?.textContent?.trim()).toBe('取消')
  expect(pageButton.hasAttribute('inert')).toBe(true)
  // A made-up key event moves no focus by itself, so the layer has to do it.
  document.dispatchEvent(new KeyboardEvent('keydown', { key: 'Tab' }))
  expect(document.activeElement?.textContent?.trim()).toBe('确定')

  document.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape' }))
  await nextTick()
  expect(await answer).toBe('cancelled')
  expect(document.activeElement).toBe(pageButton)
  expect(pageButton.hasAttribute('inert')).toBe(false)
  frame.unmount()
})

it('drops the second tap on an answer, not one on the page right after a tap beside the question', async () => {
  const frame = mount(() => h('div', [h('button', '页面'), h(MessageLayer)]), { attachTo: document.body })
  const pageButton = frame.get('button').element
  let taps = 0
  pageButton.addEventListener('click', () => (taps += 1))
  for (const place of ['.scrim', '.modal']) {
    void messages.showModal({ title: '退出登录？' })
    await nextTick()
    frame.get(place).element.dispatchEvent(new PointerEvent('pointerdown', { bubbles: true }))
    messages.cancelOpenModal()
    await nextTick()
    // A detail of 1 marks a click by pointer; one from the keyboard has 0.
    pageButton.dispatchEvent(new MouseEvent('click', { bubbles: true, detail: 1 }))
    // The tap after the scrim gets through and makes 1; the one after the box is dropped, so the
    // count is still 1 in the second round.
    expect(taps).toBe(1)
  }
  frame.unmount()
})
