/*
 * Tests the scroll logic without a real layout, which the test's DOM doesn't compute. `openScreen`
 * fakes the few measurements that `useMineScroll` reads, all derived from one `page` object, and
 * catches the callback given to `ResizeObserver`. A test can then change the page's size and
 * report it by calling `layOut`.
 */
import { mount } from '@vue/test-utils'
import { expect, it, vi } from 'vitest'
import { h, shallowRef } from 'vue'
import { useMineScroll } from './use-mine-scroll'

/** A screen of 800 px whose rows come later. */
function openScreen(startAt: number) {
  const page = { height: 900, top: 0, isShown: true }
  const scroller = Object.defineProperties(document.createElement('div'), {
    clientHeight: { get: () => (page.isShown ? 800 : 0) },
    scrollTop: {
      get: () => page.top,
      set(top: number) {
        // Stops at the end of the content as a browser does. At first the page is 900 px high, so
        // a wish for 2000 ends at 100.
        page.top = Math.min(top, page.height - 800)
      },
    },
  })
  const surface = document.createElement('div')
  // The surface moves up as the page scrolls. Adding the offset again gives the same place each
  // time: 334 - 100 + 100 is 334.
  surface.getBoundingClientRect = () => new DOMRect(0, page.isShown ? 334 - page.top : 0)

  let layOut = (): void => undefined
  const observer = { observe: () => undefined, disconnect: () => undefined }
  // It must be a plain function, because an arrow function can't be called with `new`. The object
  // that it returns takes the place of the new instance.
  vi.stubGlobal('ResizeObserver', function (this: unknown, report: () => void) {
    layOut = report
    return observer
  })
  const onMove = vi.fn()
  const parts = { scroller: shallowRef(scroller), surface: shallowRef(surface) }
  let scroll = {} as ReturnType<typeof useMineScroll>
  mount({
    setup() {
      scroll = useMineScroll({ ...parts, startAt, onMove })
      return () => h('div')
    },
  })
  return {
    page,
    scroll,
    onMove,
    layOut(height: number, isShown = true) {
      Object.assign(page, { height, isShown })
      layOut()
    },
  }
}

it('returns to where somebody was once the rows are there, and never forgets the place before', () => {
  const { page, scroll, onMove, layOut } = openScreen(2000)
  // Mounting has already tried to return and got only as far as 100. Reporting that offset would
  // overwrite the saved 2000.
  scroll.onScroll()
  expect(onMove).not.toHaveBeenCalled()
  // Now 5000 - 800 leaves room down to 4200, so 2000 can be reached. The waiting ends, and the
  // next scroll is reported.
  layOut(5000)
  expect(page.top).toBe(2000)
  page.top = 2100
  scroll.onScroll()
  expect(onMove).toHaveBeenCalledExactlyOnceWith(2100)
})

it('goes nowhere by itself any more once somebody has touched the screen', () => {
  const { page, scroll, onMove, layOut } = openScreen(2000)
  // Gives up the awaited place, so the offset of 40 is reported and the rows that come later don't
  // pull the person down to 2000.
  scroll.takeOver()
  page.top = 40
  scroll.onScroll()
  layOut(5000)
  expect([page.top, onMove.mock.lastCall]).toEqual([40, [40]])
})

it('keeps what it has measured while another page covers the screen', () => {
  const { scroll, layOut } = openScreen(0)
  layOut(5000)
  // Hidden, the scroller has a height of 0 and the surface reports 0 as its top. Had that been
  // taken for a measurement, 334 would be lost.
  layOut(5000, false)
  expect(scroll.surfaceTop.value).toBe(334)
})
