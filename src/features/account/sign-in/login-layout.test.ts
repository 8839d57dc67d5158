/*
 * Checks the login layout with plain numbers: a tall phone at rest, a low browser window, an open
 * keyboard and a very short screen. The variants spread from two base sets of measures.
 */
import { expect, it } from 'vitest'
import { layoutLogin, type LoginMeasures } from './login-layout'

const phone: LoginMeasures = {
  isKeyboardOpen: false,
  keyboardHeight: 0,
  viewportHeight: 844,
  baselineHeight: 844,
  rootHeight: 844,
  contentBottom: 330,
  windowWidth: 390,
  fontScale: 1,
  safeBottom: 34,
  statusBarHeight: 54,
}
const small = {
  ...phone,
  viewportHeight: 640,
  baselineHeight: 640,
  rootHeight: 640,
  windowWidth: 360,
  statusBarHeight: 32,
}

it('stands below the brand while there is room', () => {
  const { isCompact, frameTop, frameHeight } = layoutLogin(phone)
  expect(isCompact).toBe(false)
  expect(frameTop + frameHeight).toBe(844)
  expect(frameTop).toBeGreaterThan(200)
})

it('keeps its words clear of the people in the picture in the low window of a browser', () => {
  expect(layoutLogin({ ...phone, contentBottom: 270 }).sceneryDrop).toBe(0)
  const browser = { ...phone, viewportHeight: 664, baselineHeight: 664, rootHeight: 664, contentBottom: 270 }
  const { sceneryDrop, frameTop } = layoutLogin(browser)
  // The people begin at about 416 px and the form ends at about 450, so they have to sink by some
  // 35 px.
  const firstHead = 664 - 390 * (1560 / 720) * 0.294 + sceneryDrop
  expect(firstHead).toBeGreaterThanOrEqual(frameTop + 270)
  // An open keyboard must not move the picture, as its place follows the frozen height.
  expect(layoutLogin({ ...browser, viewportHeight: 364, frozenHeight: 664 }).sceneryDrop).toBe(sceneryDrop)
})

it.each([
  ['Android, whose window shrinks', { viewportHeight: 340, frozenHeight: 640 }],
  ['iOS, whose window does not', { frozenHeight: 640 }],
])('ends above the keyboard and begins below the back button on %s', (_name, changes) => {
  // Both rows leave 340 px: either the window has already lost the 300, or the keyboard's 300 is
  // taken off 640.
  const typing = { ...small, isKeyboardOpen: true, keyboardHeight: 300, ...changes }
  const { isCompact, frameTop, frameHeight } = layoutLogin(typing)
  expect(isCompact).toBe(true)
  expect(frameTop).toBe(32 + 56)
  expect(frameTop + frameHeight).toBe(340)
})

it('leaves room for a finger on the shortest of screens', () => {
  const { frameTop, frameHeight } = layoutLogin({
    ...small,
    viewportHeight: 90,
    isKeyboardOpen: true,
    frozenHeight: 390,
  })
  expect(frameHeight).toBe(44)
  // The header would end at 88, but 90 less 44 for a finger leaves 46.
  expect(frameTop).toBe(46)
})
