/*
 * Mounts the language screen and checks how drags, taps and keys choose a language and when
 * samples play. The helper feeds each selection back into the language prop, as a parent would, so
 * a later gesture starts from the new language. The clock is faked, so the short guard against
 * taps after a turn lasts until a test moves time on.
 */
import { mount } from '@vue/test-utils'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { ReaderAudioModule } from '@/platform/shell'
import PromoLanguageScreen from './PromoLanguageScreen.vue'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => {
  vi.unstubAllGlobals()
  vi.useRealTimers()
})

function open(props: object = {}) {
  const screen = mount(PromoLanguageScreen, {
    props: {
      language: 'mandarin',
      active: true,
      ...props,
      // Reads the screen from the closure, which works because a selection is emitted only after
      // mounting has returned.
      onSelect: (language: string) => void screen.setProps({ language }),
    },
  })
  const wheel = screen.get('[role=radiogroup]')
  const entry = (name: string) => screen.get(`[role=radio][aria-label^=${name}]`)
  return {
    screen,
    entry,
    // Undefined, not an empty list, when nothing was ever selected.
    chosen: () => screen.emitted('select')?.map(([language]) => language),
    async drag(distance: number) {
      await wheel.trigger('pointerdown', { pointerId: 1, clientY: 300, button: 0 })
      await wheel.trigger('pointermove', { pointerId: 1, clientY: 300 + distance })
      await wheel.trigger('pointerup', { pointerId: 1, clientY: 300 + distance })
    },
  }
}

// An entry is 100 px, and dragging up leads on. From 0, -260 px gives 2.6, rounded to 3, minnan;
// 120 px gives -1.2, rounded to -1 and wrapped to 4, ningbo. 5 px isn't more than the threshold,
// so it never becomes a drag.
it.each([
  [-260, ['minnan']],
  [120, ['ningbo']],
  [5, undefined],
])('turns by %i px to the nearest language, round the end', async (distance, chosen) => {
  const page = open()
  await page.drag(distance)
  expect(page.chosen()).toEqual(chosen)
})

it('takes the end of a turn for no tap', async () => {
  const page = open()
  await page.drag(-100)
  await page.entry('粤语').trigger('click')
  expect(page.chosen()).toEqual(['shanghai'])
  // The guard lasts 300 ms, so the same tap counts now.
  vi.advanceTimersByTime(301)
  await page.entry('粤语').trigger('click')
  expect(page.chosen()).toEqual(['shanghai', 'cantonese'])
})

// A drag, a tap and a key are all tried, since each reaches the wheel by its own way.
it.each([{ busy: true }, { languageLocked: true }])('keeps the language while it is %o', async (lock) => {
  const page = open(lock)
  await page.drag(-200)
  await page.entry('粤语').trigger('click')
  await page.entry('普通话').trigger('keydown', { key: 'ArrowDown' })
  expect(page.chosen()).toBeUndefined()
})

it('turns back when the language is settled while the wheel is in hand', async () => {
  const page = open()
  const wheel = page.screen.get('[role=radiogroup]')
  await wheel.trigger('pointerdown', { pointerId: 1, clientY: 300, button: 0 })
  await wheel.trigger('pointermove', { pointerId: 1, clientY: 100 })
  // The lock comes between moving and letting go. The wheel already stands two entries further, so
  // the release must take it back to the chosen language instead of settling there.
  await page.screen.setProps({ languageLocked: true })
  await wheel.trigger('pointerup', { pointerId: 1, clientY: 100 })
  expect(page.chosen()).toBeUndefined()
  expect(page.screen.get('.promo-language__entry--selected').text()).toContain('普通话')
})

it('plays one sample at a time, until it is tapped again or the page is left', async () => {
  const playing = new Map<string, string>()
  // Reports ready at once and keeps an entry until it is closed, so the map shows which samples
  // are open.
  const player: ReaderAudioModule = {
    prepareReaderAudio(id, path, _, listener) {
      playing.set(id, path)
      listener('ready', 0)
    },
    playReaderAudio: () => undefined,
    pauseReaderAudio: () => undefined,
    closeReaderAudio: (id) => void playing.delete(id),
  }
  vi.stubGlobal('tavloShell', { modules: { lumoPremiereCeremonyNative: player } })
  const page = open()
  await page.entry('粤语').trigger('click')
  expect([...playing.values()]).toEqual(['/static/promo-creation/voice/cantonese.m4a'])
  await page.entry('粤语').trigger('click')
  // The second tap closes the sample but still emits the selection again.
  expect([[...playing.values()], page.chosen()]).toEqual([[], ['cantonese', 'cantonese']])

  await page.entry('普通话').trigger('click')
  // This language has no sample: the tap still stops the one that was playing, and a note appears
  // instead.
  await page.entry('上海话').trigger('click')
  expect([[...playing.values()], page.screen.text().includes('该语言暂未提供试听')]).toEqual([[], true])

  await page.entry('普通话').trigger('click')
  await page.screen.setProps({ active: false })
  expect([...playing.values()]).toEqual([])
})
