/*
 * Searches the raw text of the sources, tests excluded, for what could lie over a page: high
 * stacking numbers, dialog roles, modal attributes and input layers. Each check compares the
 * offending paths with a fixed list, and in three of them a minimum count keeps a pattern that no
 * longer matches from passing unnoticed.
 */
import { expect, it } from 'vitest'

const files = import.meta.glob<string>(['/src/**/*.vue', '/src/**/*.css', '/src/**/*.ts', '!/src/**/*.test.ts'], {
  query: '?raw',
  import: 'default',
  eager: true,
})
/** Questions and notices of the app itself, above all pages. */
const ABOVE_ALL_PAGES = '/src/platform/messages/MessageLayer.vue'

it('lets nothing but `useLayer` lift what lies over a page', () => {
  const lifted = Object.entries(files).flatMap(([path, text]) =>
    [...text.matchAll(/z-?index: *['"]?(\d+)/gi)].map(([, number]) => ({ path, isHigh: Number(number) > 10 })),
  )
  expect(lifted.length).toBeGreaterThan(20)
  // One path is listed per number above 10, so a second high number in the message layer itself
  // would fail too.
  const high = lifted.filter(({ isHigh }) => isHigh).map(({ path }) => path)
  expect(high).toEqual([ABOVE_ALL_PAGES])
})

it('lets nothing but `useLayer` cover a page', () => {
  const covering = Object.entries(files).filter(([, text]) => /\srole="(alert)?dialog"/.test(text))
  expect(covering.length).toBeGreaterThan(10)
  const others = covering.filter(([, text]) => !text.includes('useLayer(')).map(([path]) => path)
  // The form stands in its composer's layer.
  expect(others.sort()).toEqual([
    '/src/features/consume/danmaku/DanmakuPremiereForm.vue',
    '/src/platform/messages/ModalDialog.vue',
  ])
})

it('leaves notices to be heard while a dialog is open: with `aria-modal`, an iPhone reads nothing outside', () => {
  expect(Object.keys(files).filter((path) => files[path]?.includes('aria-modal'))).toEqual([])
})

it('lets nothing take the keyboard from a page that a way back would then leave', () => {
  // The lookbehind skips the declaration of useInputLayer, so only its callers count.
  const typing = Object.entries(files).filter(([, text]) => /(?<!function )useInputLayer\(/.test(text))
  expect(typing.length).toBeGreaterThan(10)
  const others = typing
    .filter(([, text]) => !/useLayer\(|<(BottomSheet|CenterDialog)\b/.test(text))
    .map(([path]) => path)
  // The phone's field for comments lies on their sheet, which has the way back.
  expect(others).toEqual(['/src/features/consume/comments/use-native-comment-input.ts'])
})
