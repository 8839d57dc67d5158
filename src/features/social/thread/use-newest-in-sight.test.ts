/*
 * Drives the composable with a plain object as the scroll element and a stubbed `ResizeObserver`,
 * whose callback the test calls by hand in place of a layout.
 */
import { expect, it, vi } from 'vitest'
import { shallowRef } from 'vue'
import { openPageSetup } from '../../../../tests/support/page-setup'
import { useNewestInSight } from './use-newest-in-sight'

it.each([
  ['fits once the keyboard has closed', 600, true],
  ['is longer than the screen', 900, false],
])('sees the newest message of a talk that %s: %i px', async (_name, scrollHeight, isInSight) => {
  let tellSizes = (): void => undefined
  vi.stubGlobal(
    'ResizeObserver',
    class {
      constructor(tell: () => void) {
        tellSizes = tell
      }
      observe = vi.fn<() => void>()
      disconnect = vi.fn<() => void>()
    },
  )
  const stream = { scrollHeight, scrollTop: 0, clientHeight: 300 } as HTMLElement
  const element = shallowRef(stream)
  const { result } = openPageSetup(() => useNewestInSight(element, shallowRef(null), () => undefined))
  // Records the present sizes; without this, `onScroll` would take them for a change and ignore
  // the scrolling.
  tellSizes()
  // Its reader looks for something older while they write.
  stream.scrollTop = 0
  result.onScroll()
  expect(result.isNewestInSight.value).toBe(false)
  // With 650 px to show, 600 - 0 - 650 is below the 24 px limit, while 900 - 0 - 650 leaves 250.
  Object.assign(stream, { clientHeight: 650 })
  tellSizes()
  expect(result.isNewestInSight.value).toBe(isInSight)
})
