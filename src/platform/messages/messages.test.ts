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
  withdrawFirst()
  vi.advanceTimersByTime(1500)
  expect(state.toast?.text).toBe('已收藏')
  vi.advanceTimersByTime(500)
  expect(state.toast).toBeUndefined()
})

it('gives everybody the time to read what has failed, also when they were in another app', () => {
  const { state, showToast } = createMessages()
  const seen: (string | undefined)[] = []
  const readFor = (ms: number): void => {
    seen.push(state.toast?.text)
    vi.advanceTimersByTime(ms)
  }
  emitAppVisibility('hidden')
  showToast({ text: '已收藏' })
  showToast({ text: '《月光》：保存失败', isFailure: true })
  const withdraw = showToast({ text: '正在读取' })
  for (let times = 0; times < 3; times += 1) showToast({ text: '登录设备：移除失败', isFailure: true })
  vi.advanceTimersByTime(60_000)
  withdraw()
  emitAppVisibility('visible')
  for (let times = 0; times < 3; times += 1) readFor(2000)
  expect(seen).toEqual(['《月光》：保存失败', '登录设备：移除失败', undefined])
})

it('lets nobody miss a failure for a late word, and answers at once who taps on', () => {
  const { state, showToast } = createMessages()
  showToast({ text: '《月光》：保存失败', isFailure: true })
  vi.advanceTimersByTime(500)
  showToast({ text: '已收藏' })
  expect(state.toast?.text).toBe('《月光》：保存失败')
  vi.advanceTimersByTime(1500)
  expect(state.toast?.text).toBe('已收藏')

  showToast({ text: '关注失败', isFailure: true })
  vi.advanceTimersByTime(500)
  document.dispatchEvent(new MouseEvent('click'))
  showToast({ text: '已关注' })
  expect(state.toast?.text).toBe('已关注')
})

it('keeps the screen locked until the work is done, and not any longer', () => {
  const { state, showToast } = createMessages()
  const showProgress = (percent: number) =>
    showToast({ text: `下载中 ${percent}%`, icon: 'loading', durationMs: 2 ** 31 - 1 })
  showProgress(10)
  emitAppVisibility('hidden')
  showToast({ text: '《月光》：保存失败', isFailure: true })
  showProgress(50)
  const withdraw = showProgress(100)
  emitAppVisibility('visible')
  expect(state.toast?.text).toBe('下载中 100%')
  withdraw()
  expect(state.toast?.text).toBe('《月光》：保存失败')
  vi.advanceTimersByTime(2000)
  expect(state.toast).toBeUndefined()
})

it('takes away what was only said in passing, and nothing that has failed', () => {
  const { state, showToast, hideNotice } = createMessages()
  showToast({ text: '写作需要 20 积分' })
  hideNotice()
  expect(state.toast).toBeUndefined()
  showToast({ text: '《月光》：保存失败', isFailure: true })
  hideNotice()
  expect(state.toast?.text).toBe('《月光》：保存失败')
})

it('asks one question after the other, and says when one could not be shown', async () => {
  const { state, showModal, setDrawn } = createMessages()
  expect(await showModal({ title: '太早' })).toBe('unavailable')
  setDrawn(true)
  const first = showModal({ title: '一' })
  const second = showModal({ title: '二', confirmText: undefined })
  expect(state.modals.map(({ title }) => title)).toEqual(['一', '二'])
  state.modals[0]?.answer('confirmed')
  expect(state.modals[0]).toMatchObject({ title: '二', confirmText: '确定' })
  setDrawn(false)
  expect([await first, await second]).toEqual(['confirmed', 'unavailable'])
})

it('gives the place of what was chosen', async () => {
  const { state, showActionSheet, cancelOpenModal, setDrawn } = createMessages()
  setDrawn(true)
  const first = showActionSheet(['举报', '拉黑用户'])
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
  document.dispatchEvent(new KeyboardEvent('keydown', { key: 'Tab' }))
  expect(document.activeElement?.textContent?.trim()).toBe('确定')

  document.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape' }))
  await nextTick()
  expect(await answer).toBe('cancelled')
  expect(document.activeElement).toBe(pageButton)
  expect(pageButton.hasAttribute('inert')).toBe(false)
  frame.unmount()
})
