import type { Component } from 'vue'

/** One open page. The same record, by identity, reaches every hook, the page's own components and the page stack. */
export interface PageRecord {
  /** Grows with every page that is opened; two pages of one route differ in it. */
  readonly id: number
  /** Without a leading slash and without a query: "pages/consume/home". */
  readonly route: string
  /** As opened, with its query: "pages/consume/player?releaseId=r1". */
  readonly fullPath: string
  /** The query, decoded exactly once. Pages never decode it again. */
  readonly options: Readonly<Record<string, string>>
}

/**
 * How a page comes in; when it is left, it goes out the same way. "usual" is what people know from their phone,
 * "slide-in-right" comes in from the right edge on every phone.
 */
export type PageMotion = 'usual' | 'slide-in-right' | 'none'

/** What the host itself knows about a page. */
export interface OpenPage extends PageRecord {
  fullPath: string
  options: Readonly<Record<string, string>>
  readonly isTabRoot: boolean
  readonly component: Component
  /** "usual" when nothing is said. */
  readonly motion?: PageMotion
  /** The browser's history entry that shows this page. */
  entryNumber: number
}

/** Gives the call that loads a route's page; nothing for a route that the app doesn't have. */
export type PageLoader = (route: string) => (() => Promise<{ default: Component }>) | undefined

/**
 * "intercepted": an interceptor refused the call or the page wanted to stay; nothing went wrong, nothing needs a retry.
 * "cancelled": a later call, or the user's way back, gave up the page while it was loading.
 */
export type NavigationOutcome = { ok: true } | { ok: false; reason: 'failed' | 'intercepted' | 'cancelled' }

// `isDrawn`: the phone has drawn the change itself, following a finger that swiped from the edge.

export interface OpenCall {
  readonly kind: 'navigate' | 'redirect' | 'relaunch' | 'switchTab'
  readonly url: string
  /** Whose place a "redirect" takes; that of the top page when nothing is said. */
  readonly inPlaceOf?: PageRecord
  /** Only a page that opens on top of another one moves. */
  readonly motion?: PageMotion
  readonly isDrawn?: boolean
}
export interface BackCall {
  readonly kind: 'back'
  readonly count: number
  readonly origin: BackOrigin
  readonly isDrawn?: boolean
}
export type NavigationCall = OpenCall | BackCall

/** Who asked to go back: the person (button, gesture, browser) or the app's own code. */
export type BackOrigin = 'user' | 'code'

export type InterceptorVerdict = 'pass' | 'refuse' | { readonly url: string }
export type NavigationInterceptor = (call: NavigationCall) => InterceptorVerdict

/** Hooks that run for every page, before the page's own. */
export interface PageHooks {
  load?(page: PageRecord): void
  show?(page: PageRecord): void
  ready?(page: PageRecord): void
  hide?(page: PageRecord): void
  unload?(page: PageRecord): void
}

/** The app's own lifecycle. The first `show` comes right after `launch`, which may still be waiting then. */
export interface AppHooks {
  launch?(): void | Promise<void>
  show?(): void
  hide?(): void
}
