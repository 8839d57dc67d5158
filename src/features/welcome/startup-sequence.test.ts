/*
 * Walks the welcome screen through its whole course on fake timers, from the reels to the button
 * that ends it. Each stage is checked one millisecond before it is due and again when it is, so a
 * delay that is slightly off shows. The other tests cover a tap that cuts the reels short and an
 * unmount in mid-course.
 */
import { mount, type VueWrapper } from '@vue/test-utils'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import AppStartupScreen from './AppStartupScreen.vue'

const STORY = '暗忆Tavlo真似梦，梦也需留'
const TRIBUTE = '献给每一个不想被遗忘的人'
let screen: VueWrapper

beforeEach(() => void vi.useFakeTimers())
afterEach(() => {
  // Unmounting comes first, so that the screen clears its timers on the fake clock that made them.
  screen.unmount()
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms)
const prelude = () => screen.find('[aria-label="Tavlo品牌开场，点击进入欢迎页"]')
const action = () => screen.findAll('button').find((button) => button.text() === '开启人生故事之旅')

function failToAsk(): never {
  throw new Error('no media queries here')
}

// The last two numbers are spans between stages: 2700 and 2700 add up to the 5400 ms after which
// the button shows.
it.each([
  ['in full', () => ({ matches: false }), 5200, 2700, 2700],
  ['quickly when motion is reduced', () => ({ matches: true }), 1200, 400, 400],
  ["in full when the phone can't be asked", failToAsk, 5200, 2700, 2700],
])(
  'leads from the reels to the story, the tribute and the way in, %s',
  async (_, matchMedia, reels, story, tribute) => {
    vi.stubGlobal('matchMedia', matchMedia)
    screen = mount(AppStartupScreen)
    await pass(reels - 1)
    expect([prelude().exists(), screen.emitted('phase-change')]).toEqual([true, undefined])
    await pass(1)
    expect([prelude().exists(), screen.emitted('phase-change')]).toEqual([false, [['onboarding']]])
    await pass(story - 1)
    expect(screen.text()).toContain(STORY)
    await pass(1)
    expect(screen.text()).toContain(TRIBUTE)
    expect(screen.text()).not.toContain(STORY)
    await pass(tribute - 1)
    expect(action()).toBeUndefined()
    await pass(1)
    await action()?.trigger('click')
    expect(screen.emitted('complete')).toHaveLength(1)
  },
)

it('greets at once whoever taps the reels, and only once', async () => {
  screen = mount(AppStartupScreen)
  await pass(1000)
  const reels = prelude()
  await reels.trigger('click')
  // The second tap must neither report the phase again nor start the wait anew.
  await reels.trigger('click')
  // The reels would have ended by themselves in the meantime.
  await pass(5399)
  expect(action()).toBeUndefined()
  await pass(1)
  expect(action()).toBeDefined()
  expect(screen.emitted('phase-change')).toHaveLength(1)
})

it('leaves nothing running behind', async () => {
  screen = mount(AppStartupScreen)
  await prelude().trigger('click')
  screen.unmount()
  expect(vi.getTimerCount()).toBe(0)
})
