import {
  callWithAsyncErrorHandling,
  ErrorCodes,
  getCurrentInstance,
  hasInjectionContext,
  inject,
  onScopeDispose,
  provide,
  type InjectionKey,
} from 'vue'
import { onWindowResize } from '@/platform/system-info'
import { pageEvents } from './host'
import { topPage } from './navigation'
import type { BackOrigin, PageHooks, PageRecord } from './page-types'

const PAGE: InjectionKey<PageRecord> = Symbol('page')

export function providePage(page: PageRecord): void {
  provide(PAGE, page)
}

/** The page around a component or composable; nothing outside a page. */
export function tryUsePage(): PageRecord | undefined {
  return hasInjectionContext() ? inject(PAGE, undefined) : undefined
}

export function usePage(): PageRecord {
  const page = tryUsePage()
  if (!page) throw new Error('usePage() was called outside a page')
  return page
}

// The subscriptions below belong to the component or scope that makes them, and end with it. Outside a page they never
// report. A component that is drawn after the event does its work when it is mounted.

/** Runs once, after the page's setup and before anything is drawn: for the page component and its composables. */
export function onLoad(listener: (options: PageRecord['options']) => unknown): void {
  subscribe('load', (page) => listener(page.options))
}

export const onShow = (listener: () => unknown): void => subscribe('show', listener)
export const onReady = (listener: () => unknown): void => subscribe('ready', listener)
export const onHide = (listener: () => unknown): void => subscribe('hide', listener)
export const onUnload = (listener: () => unknown): void => subscribe('unload', listener)

function subscribe(name: keyof PageHooks, listener: (page: PageRecord) => unknown): void {
  const page = tryUsePage()
  if (!page) return
  const component = getCurrentInstance()
  // The app's error handler hears of faults, also of those that come later.
  const guarded = () => void callWithAsyncErrorHandling(listener, component, ErrorCodes.COMPONENT_EVENT_HANDLER, [page])
  onScopeDispose(pageEvents.on(page, name, guarded))
}

/** The window has changed its size while the page is on top. */
export function onResize(listener: (size: { width: number; height: number }) => void): void {
  const page = tryUsePage()
  if (!page) return
  onScopeDispose(onWindowResize((size) => topPage() === page && listener(size)))
}

/** Asked before the page is left by a way back. True keeps the page. */
export function onBackRequest(handler: (origin: BackOrigin) => boolean): void {
  const page = tryUsePage()
  if (page) onScopeDispose(pageEvents.onBack(page, handler))
}
