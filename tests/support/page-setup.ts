import { mount } from '@vue/test-utils'
import { vi } from 'vitest'
import { defineComponent, h, type VNode } from 'vue'
import { pageEvents, pageNavigator } from '@/platform/page-host/host'
import type { OpenPage } from '@/platform/page-host/page-types'
import { providePage } from '@/platform/page-host/use-page'

const closers: (() => void)[] = []

/** Call it after each test, before anybody is signed out: an open page would load anew. */
export function closePageSetups(): void {
  for (const close of closers.splice(0)) close()
}

/** The pages that were set up, the last one on top. */
const pages: OpenPage[] = []
export function poseOpenPages() {
  // Another test file may have left a page whose code never came.
  vi.spyOn(pageNavigator, 'isLoading').mockReturnValue(false)
  return vi.spyOn(pageNavigator, 'stack').mockReturnValue(pages)
}

/** Runs the setup of a page that is loaded and shown. It draws nothing, unless `draw` says so. */
export function openPageSetup<Result>(
  setup: () => Result,
  options: Record<string, string> = {},
  draw: (result: Result) => VNode | null = () => null,
) {
  const route = 'pages/consume/sample'
  const page = { id: 7, route, fullPath: route, options, isTabRoot: false, component: {}, entryNumber: 0 }
  pages.push(page)
  // Unless the test poses others.
  if (!vi.isMockFunction(pageNavigator.stack)) poseOpenPages()
  const results: Result[] = []
  const Page = defineComponent(() => {
    const result = setup()
    results.push(result)
    return () => draw(result)
  })
  const view = mount(
    defineComponent(() => {
      providePage(page)
      return () => h(Page)
    }),
  )
  const [result] = results
  if (result === undefined) throw new Error('the page was not set up')
  const close = (): void => {
    const index = closers.indexOf(close)
    if (index >= 0) closers.splice(index, 1)
    if (pages.includes(page)) pages.splice(pages.indexOf(page), 1)
    pageEvents.emit('unload', page)
    view.unmount()
  }
  closers.push(close)
  pageEvents.emit('load', page)
  pageEvents.emit('show', page)
  const show = (): void => pageEvents.emit('show', page)
  const hide = (): void => pageEvents.emit('hide', page)
  return {
    record: page,
    result,
    show,
    hide,
    /** This page alone, as when its user goes back. */
    close,
    /** From now on it is hidden and shown together with the app, as when a wallet covers it. */
    followApp(): void {
      const follow = (): void => (document.hidden ? hide() : show())
      document.addEventListener('visibilitychange', follow)
      closers.push(() => document.removeEventListener('visibilitychange', follow))
    },
    /** The user's way back. True when the page has used it for something of its own. */
    takesBack: () => pageEvents.wantsToStay(page, 'user'),
  }
}
