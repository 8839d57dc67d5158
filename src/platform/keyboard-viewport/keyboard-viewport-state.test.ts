/*
 * Runs the viewport state without a phone or a mounted component: openPage plays the device, and
 * the tests send keyboard, window and page events and read the resulting heights and styles. The
 * device's answers and its events come from the same window and keyboard, so a keyboard that the
 * state hides comes back to it as a report. What the state puts off until later needs settle()
 * before it can be checked.
 */
import { describe, expect, it } from 'vitest'
import { nextTick } from 'vue'
import { createKeyboardViewportState } from './keyboard-viewport-state'

const KEYBOARD = 300

/** A page that fills the window of a phone, 390 × 844 unless said otherwise. */
async function openPage({ isIos = false, height = 844, hasFocusedField = false } = {}) {
  const window = { width: 390, height }
  let keyboard = 0
  const setKeyboard = (next: number): void => {
    // The new value is stored before the events go out, so a hideKeyboard() that the state calls
    // while it handles them ends here instead of going round.
    if (next === keyboard) return
    // Android's window gives the keyboard its room: from 0 to 300 it shrinks from 844 to 544, and
    // back to 0 it grows by the same 300.
    if (!isIos) window.height += keyboard - next
    keyboard = next
    if (!isIos) viewport.windowResized({ ...window })
    viewport.keyboardReported(next)
  }
  const viewport = createKeyboardViewportState({
    isIos,
    readWindowSize: () => ({ ...window }),
    readSafeBottom: () => 34,
    hideKeyboard: () => setKeyboard(0),
    hasFocusedField: () => hasFocusedField,
    measureRoot: async () => window.height,
    afterRender: (task) => void nextTick(task),
    // No delay, so that settle(), whose timer is queued later, resolves after this task.
    afterKeyboard: (task) => void setTimeout(task),
  })
  const settle = () => new Promise((resolve) => setTimeout(resolve))
  viewport.mounted()
  await settle()
  return {
    viewport,
    settle,
    setKeyboard,
    keyboard: () => keyboard,
    resize: (size: Partial<typeof window>) => viewport.windowResized({ ...Object.assign(window, size) }),
  }
}

describe('visible height', () => {
  // What a phone does to the window, what it reports, and what is left of 844 px.
  it.each([
    { phone: 'Android shrinks the window and reports', windowHeight: 544, reported: 300, height: 544, isOpen: true },
    { phone: 'iOS only reports', windowHeight: 844, reported: 300, height: 544, isOpen: true },
    {
      phone: 'the window shrinks by a part of the keyboard',
      windowHeight: 744,
      reported: 300,
      height: 544,
      isOpen: true,
    },
    {
      phone: 'a browser shrinks the window and says nothing',
      windowHeight: 763,
      reported: 0,
      height: 763,
      isOpen: true,
    },
    { phone: 'a browser shows its bar', windowHeight: 764, reported: 0, height: 764, isOpen: false },
  ])('$phone', async ({ windowHeight, reported, height, isOpen }) => {
    // The baseline is 844. At 744 the window has given up 100 of the 300, so another 200 come off
    // and 544 are left. Without a report, a loss of 81 counts as a keyboard and one of 80 doesn't.
    const { viewport, resize } = await openPage()
    viewport.lock(Symbol('sheet'))
    resize({ height: windowHeight })
    viewport.keyboardReported(reported)
    expect(viewport.frame.value).toEqual({ width: 390, height, top: 0, keyboardOpen: isOpen })
    expect(viewport.inputSafeStyle.value['--lumo-keyboard-safe-factor']).toBe(isOpen ? 0 : 1)
  })
})

describe.each([{ isIos: true }, { isIos: false }])('a sheet with a text field (iOS: $isIos)', ({ isIos }) => {
  it('ends at the keyboard while the page behind keeps its height', async () => {
    const { viewport, setKeyboard } = await openPage({ isIos })
    const sheet = Symbol('sheet')
    const style = viewport.styleForLayer(sheet)
    viewport.lock(sheet)
    setKeyboard(KEYBOARD)
    expect(viewport.backgroundStyle.value.height).toBe('844px')
    expect(viewport.keyboardHeight.value).toBe(KEYBOARD)
    // Android's window ends at the keyboard already.
    expect(style.value).toMatchObject(isIos ? { top: '0px', height: '544px' } : { top: '0px', bottom: '0px' })
  })

  it('stays where it is under a second sheet, and the last one to close gives the first layout back', async () => {
    const { viewport, setKeyboard, keyboard, settle } = await openPage({ isIos })
    const [first, second] = [Symbol('first'), Symbol('second')]
    const firstStyle = viewport.styleForLayer(first)
    viewport.lock(first)
    setKeyboard(KEYBOARD)
    viewport.lock(second)
    setKeyboard(0)
    // Frozen when the second sheet was locked: 844 - 300 = 544, though the keyboard has gone
    // since.
    expect(firstStyle.value.height).toBe('544px')
    viewport.unlock(second)
    expect(firstStyle.value.height).toBeUndefined()
    setKeyboard(KEYBOARD)
    viewport.unlock(first)
    await settle()
    expect(keyboard()).toBe(0)
    expect([viewport.viewportStyle.value, viewport.backgroundStyle.value]).toEqual([{}, {}])
    expect(viewport.frame.value.height).toBe(844)
  })

  it('follows a phone that is turned', async () => {
    const { viewport, setKeyboard, keyboard, resize, settle } = await openPage({ isIos })
    viewport.lock(Symbol('sheet'))
    setKeyboard(KEYBOARD)
    // Under the keyboard Android's turned window is only 90 high. On iOS the baseline first
    // becomes 390 + 300 = 690, and is set to 390 once the keyboard reports 0.
    resize({ width: 844, height: isIos ? 390 : 390 - KEYBOARD })
    expect(keyboard()).toBe(0)
    await settle()
    expect(viewport.frame.value).toMatchObject({ width: 844, height: 390, keyboardOpen: false })
    expect(viewport.frozenHeight.value).toBe(390)
  })
})

it.each([
  { whose: 'of the page above', hasFocusedField: false, height: 844 },
  { whose: 'of its own field, to which the way back has led', hasFocusedField: true, height: 544 },
])('is shown again as the keyboard $whose asks for', async ({ hasFocusedField, height }) => {
  const { viewport, setKeyboard, settle } = await openPage({ isIos: true, hasFocusedField })
  viewport.hidden()
  setKeyboard(KEYBOARD)
  expect(viewport.frame.value.keyboardOpen).toBe(false)
  viewport.shown()
  // The tick that shown() asked for comes first: a focused field has taken over the report of 300
  // by now, otherwise that waits for the timer.
  await nextTick()
  expect(viewport.frame.value.height).toBe(height)
  // A keyboard that is still there after that stays.
  await settle()
  expect(viewport.frame.value.height).toBe(544)
})

it('holds the page once its height is known when a sheet was there first', async () => {
  const { viewport, resize, settle } = await openPage({ height: 0 })
  // The root still measures 0, so the lock has no height to freeze; the measurement after the
  // resize supplies it.
  viewport.lock(Symbol('sheet'))
  resize({ height: 844 })
  await settle()
  expect(viewport.frozenHeight.value).toBe(844)
})
