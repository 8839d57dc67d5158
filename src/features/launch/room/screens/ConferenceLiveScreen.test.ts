/*
 * Mounts the live screen in the document and uses it as a viewer does, by pressing buttons that
 * are found by name. The tests cover the claps, the arrival of flowers, the view without overlays,
 * the last moments of a clip and the title. Revisions and permissions come in as props, and the
 * emitted events show what is handed on to the parent.
 */
import { mount } from '@vue/test-utils'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { nextTick } from 'vue'
import type { PremiereDanmakuState } from '../../live/live-controller-types'
import ConferenceLiveScreen from './ConferenceLiveScreen.vue'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

/**
 * An open composer with a draft, so that a test can see whether clearing the view loses it.
 */
const danmaku: PremiereDanmakuState = {
  available: true,
  enabled: true,
  hydrated: true,
  composerOpen: true,
  draft: '再看一遍',
  sending: false,
  clockAdvancing: true,
  items: [],
}

function watch(props: InstanceType<typeof ConferenceLiveScreen>['$props'] = {}) {
  const screen = mount(ConferenceLiveScreen, {
    props: { connected: true, ...props },
    attachTo: document.body,
    // It wants a page with a keyboard.
    global: { stubs: { DanmakuComposer: true } },
  })
  // Looked up anew at each call, since buttons come and go with the overlays.
  const buttons = () => screen.findAll('button')
  const press = async (name: string): Promise<void> => {
    // A button goes by its aria-label, or by its text when it has none. The start of the name is
    // enough, and a name that fits no button presses nothing.
    await buttons()
      .find((button) => (button.attributes('aria-label') ?? button.text()).startsWith(name))
      ?.trigger('click')
  }
  return { screen, buttons, press }
}

it('counts quick claps, and lets six hands rise at most', async () => {
  const { screen, press } = watch()
  const seen = (): unknown[] => [screen.findAll('.rail__burst').length, screen.find('.rail__claps').exists()]
  // Seven quick claps: the count reaches 7, while only six hands are on the screen.
  for (let tap = 0; tap < 7; tap += 1) await press('鼓掌')
  expect([...seen(), screen.get('.rail__claps').text()]).toEqual([6, true, '+7'])
  // The 1200 ms run from the last clap, so hands and count are still there at 1199 and go together
  // one millisecond later.
  vi.advanceTimersByTime(1199)
  await nextTick()
  expect(seen()).toEqual([6, true])
  vi.advanceTimersByTime(1)
  await nextTick()
  expect(seen()).toEqual([0, false])
  await screen.setProps({ canWriteInteractions: false })
  await press('鼓掌')
  // The eighth press is still emitted as an action, though without permission it shows neither a
  // hand nor a count.
  expect([...seen(), screen.emitted('action')?.length]).toEqual([0, false, 8])
  screen.unmount()
})

it('shows a flower when it has arrived, but not over a film that is watched without anything else', async () => {
  const { screen, press } = watch({ danmaku, playbackFeedback: 'failed' })
  await screen.setProps({ flowerEffectRevision: 1 })
  expect(screen.text()).toContain('我送出鲜花 ×1')
  await press('清屏观看')
  expect(screen.emitted('danmaku-close')).toHaveLength(1)
  // This flower arrives while the overlays are away. It must not appear now, nor be made up for
  // when they return; only the next revision shows one again.
  await screen.setProps({ flowerEffectRevision: 2 })
  expect(screen.find('.video-rail, .flower, .moved').exists()).toBe(false)
  // What is being written, and the way to a film that failed, stay.
  expect(screen.get('danmaku-composer-stub').attributes()).toMatchObject({ active: 'true', draft: '再看一遍' })
  await press('重试播放')
  expect(screen.emitted('retry-playback')).toHaveLength(1)
  await press('恢复观看浮层')
  expect(screen.find('.flower').exists()).toBe(false)
  await screen.setProps({ flowerEffectRevision: 3 })
  expect(screen.find('.flower').exists()).toBe(true)
  screen.unmount()
})

it('lets nothing be sent while the last clip ends, and says when somebody was moved', async () => {
  const screening = { title: '末班轮渡', movedCount: 44, hasMoved: true, canMove: true }
  const { screen, buttons } = watch({ screening, finishing: true, phase: 'drama' })
  // Buttons within an inert part aren't disabled themselves, so both have to be ruled out.
  const usable = buttons().filter(({ element }) => !element.disabled && !element.closest('[inert]'))
  expect(usable.map((button) => button.attributes('aria-label'))).toEqual(['切换到主创视角', '清屏观看', '退出首映礼'])
  // 44 people who are moved make level 2; 43 would still be level 1.
  expect(screen.get('[role=meter]').attributes('aria-valuenow')).toBe('2')
  await screen.setProps({ finishing: false, phase: 'interactive' })
  // Whoever was moved already sees the button pressed and can't press it again, even with canMove
  // set.
  expect(screen.get('.moved__button').attributes()).toMatchObject({ 'aria-pressed': 'true', disabled: '' })
  screen.unmount()
})

it.each([
  ['雨夜', '《雨夜》首映礼'],
  ['《雨》和《夜》', '《雨》和《夜》首映礼'],
])('names the film in one pair of marks: %s', (dramaTitle, text) => {
  // A title that brings its own marks gets no second pair around it.
  expect(watch({ dramaTitle }).screen.get('h2').text()).toBe(text)
})
