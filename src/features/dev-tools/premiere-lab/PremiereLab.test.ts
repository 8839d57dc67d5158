/*
 * Walks the mounted premiere lab through its scenes by the names of its buttons and reads the text
 * that it shows. Fake timers replace the waits, so a change of scene can be checked to the
 * millisecond. One test runs usePremiereLab without the component, because it has to set the
 * carpet's state directly.
 */
import { mount } from '@vue/test-utils'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { defineComponent, effectScope, h, shallowRef } from 'vue'
import { pageEvents } from '@/platform/page-host/host'
import { providePage } from '@/platform/page-host/use-page'
import PremiereLab from './PremiereLab.vue'
import { usePremiereLab } from './use-premiere-lab'

const route = 'pages/debug/premiere-v3-lab'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

function openLab(query: Record<string, string> = {}) {
  const page = { id: 1, route, fullPath: route, options: {} }
  const active = shallowRef(true)
  const lab = mount(
    defineComponent(() => {
      providePage(page)
      return () => h(PremiereLab, { query, active: active.value })
    }),
  )
  const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms)
  return {
    active,
    pass,
    text: () => lab.text(),
    async press(name: string) {
      // An aria-label takes precedence over the button's text, so a button that has one is found
      // by that label only.
      const isIt = (button: { attributes(key: string): string | undefined; text(): string }) =>
        (button.attributes('aria-label') ?? button.text()) === name
      await lab.findAll('button').find(isIt)?.trigger('click')
      // Even zero milliseconds let due timers and promises run, so the text is read after the
      // change.
      await pass(0)
    },
    /** The phone's own button. False: the lab is left. */
    async takesBack() {
      const takes = pageEvents.wantsToStay(page, 'user')
      await pass(0)
      return takes
    },
  }
}

// An unknown scene falls back to the hall, and carpetView counts only when the scene is the
// carpet.
it.each([
  [{}, '等待检票'],
  [{ scene: 'balcony', carpetView: 'finale' }, '等待检票'],
  [{ scene: 'ticket' }, '正在检票'],
  [{ scene: 'carpet' }, '选择人像'],
  [{ scene: 'carpet', carpetView: 'styling' }, '确认人像'],
  [{ scene: 'carpet', carpetView: 'finale' }, '所有镜头，都在看你'],
  [{ scene: 'theater' }, '本人入座'],
  [{ scene: 'opening-stage' }, '灯光渐暗'],
  [{ scene: 'opening-stage', stagePhase: 'speech' }, '听主创说'],
])('begins with %o where that leads: %s', (query, words) => {
  expect(openLab(query).text()).toContain(words)
})

it('leads from the hall to the carpet, and keeps the time that was left when nobody looked', async () => {
  const { active, pass, text, press } = openLab()
  await press('签到进入首映礼放映厅')
  // The torn invitation takes 1100 ms. 600 of them pass here, which leaves 500 for the 499 and the
  // 1 below.
  await pass(3500 + 600)
  expect(text()).toContain('检票成功')
  active.value = false
  // The scheduler is paused while the lab is inactive, so this minute uses up none of the 500 ms.
  await pass(60_000)
  active.value = true
  await pass(499)
  expect(text()).toContain('检票成功')
  await pass(1)
  expect(text()).toContain('第 2/5 步')
})

it('closes an enlarged photo with the way back, and is left by the next one', async () => {
  const { text, press, takesBack } = openLab({ scene: 'carpet', carpetView: 'finale' })
  await press('查看第3张红毯照片大图')
  expect(text()).toContain('3 / 3')
  // Evaluated in order: the first way back closes the photo, the second is not taken and leaves
  // the lab.
  expect([await takesBack(), text().includes('3 / 3'), await takesBack()]).toEqual([true, false, false])
})

it('begins the carpet anew for whoever has left it with a photo of their own', async () => {
  const lab = effectScope().run(() => usePremiereLab({ scene: 'carpet', carpetView: 'finale' }, () => true))
  if (!lab) throw new Error('closed')
  const { carpet, enter } = lab
  const comeBack = () => (enter('theater'), enter('carpet'), carpet.value.view)
  expect(comeBack()).toBe('finale')
  // This id marks a guest's own photo, which makes enter replace the carpet's state on the return.
  carpet.value = { ...carpet.value, portraitId: 'local-photo' }
  expect(comeBack()).toBe('intro')
})

it('opens the premiere while its guest is on the carpet', async () => {
  const { pass, text, press } = openLab({ scene: 'carpet-opening' })
  await vi.dynamicImportSettled()
  // One millisecond short of the 5000 after which the premiere opens.
  await pass(4999)
  expect([text().includes('选择人像'), text().includes('首映礼已开场')]).toEqual([true, false])
  await pass(1)
  await press('进入直播')
  await pass(900)
  expect(text()).toContain('第 5/5 步')
})
