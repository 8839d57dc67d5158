import { mount } from '@vue/test-utils'
import { defineComponent, h } from 'vue'
import { vi } from 'vitest'
import { getConsumerSession } from '@/api/consumer-auth'
import { getAccountState } from '@/features/account/account-state'
import type { FeedItem } from '@/features/consume/content/feed-item'
import { useHomeFeedPage, type HomeFeedPageSetup } from '@/features/consume/use-home-feed-page'
import { loadLateParts } from '@/features/consume/home/load-late-parts'
import { getHomeFeedStore } from '@/features/consume/home/feed/home-feed-store'
import { takeHomeTabIntent } from '@/features/consume/home/feed/home-tab-intent'
import type { NetworkType } from '@/platform/network'
import { messages } from '@/platform/messages/message-state'
import { pageEvents, pageNavigator } from '@/platform/page-host/host'
import { providePage } from '@/platform/page-host/use-page'
import type { NavigationOutcome, PageRecord } from '@/platform/page-host'
import { createMinorModeState, minorMode } from '@/features/minor-mode/minor-mode-state'
import { createListeners } from '@/lib/listeners'
import { openAccountApp, signInAs } from './account-app'
import { sampleEntry } from './home-feed'

// Posed time doesn't wait for scripts.
import '@/features/consume/content/release-consumption'
import '@/features/consume/home/feed/demo-feed'
import '@/features/consume/home/sheets'
await loadLateParts()

export interface FeedCall {
  method: string
  path: string
  query: Record<string, string>
  body: Record<string, unknown>
}

export interface FeedReply {
  status?: number
  error?: string
  data?: unknown
}

const LATENCY_MS = 100

export interface FeedPageReply {
  items: unknown[]
  nextCursor: string | null
  asOf: string
  total: number
}

export const AS_OF = '2026-11-02T08:00:00Z'

/** A page of the feed as the server sends it. */
export function feedPage(items: readonly (FeedItem | string)[], nextCursor: string | null = null): FeedPageReply {
  const entries = items.map((item) => (typeof item === 'string' ? sampleEntry(item) : item))
  return { items: entries, nextCursor, asOf: AS_OF, total: 40 }
}

/**
 * The app with a server whose answers take a tenth of a second. `pages` are those of the recommendations by their cursor,
 * the first one under "". Needs fake timers.
 */
export function openFeedApp() {
  const app = openAccountApp()
  const calls: FeedCall[] = []
  const minorModeReply = { enabled: false, roundStartedAtMs: 0, remainingMs: 0, serverTimeMs: Date.now() }
  const server = {
    calls,
    pages: { '': feedPage([]) } as Record<string, FeedPageReply | FeedReply>,
    follows: feedPage([]) as FeedPageReply | FeedReply,
    /** Answers by method and path, before anything else is looked for. */
    answers: {
      'GET /api/v1/minor-mode': () => ({ data: minorModeReply }),
      'POST /api/v1/auth/refresh': () => ({ data: { accessToken: getConsumerSession().getAccessToken() } }),
    } as Record<string, (call: FeedCall) => FeedReply>,
    minorMode: minorModeReply,
    isReachable: true,
    latencyMs: LATENCY_MS,
    /** The pages that were asked for, by their cursors. */
    asked: () => calls.filter(({ path }) => path === '/api/v1/feed').map(({ query }) => query.cursor ?? ''),
  }

  vi.stubGlobal('fetch', async (url: string, init: RequestInit) => {
    const { pathname: path, searchParams } = new URL(url)
    const body = JSON.parse((init.body as string | undefined) ?? '{}') as Record<string, unknown>
    const call = { method: init.method ?? 'GET', path, query: Object.fromEntries(searchParams), body }
    calls.push(call)
    const { isReachable } = server
    const reply = replyTo(call)
    await new Promise((resolve) => setTimeout(resolve, server.latencyMs))
    if (!isReachable) throw new TypeError('offline')
    const { status = 200, error, data } = reply
    const content = error ? { error: { code: error, message: error } } : { data }
    return new Response(JSON.stringify(content), { status })
  })

  function replyTo(call: FeedCall): FeedReply {
    const scripted = server.answers[`${call.method} ${call.path}`]
    if (scripted) return scripted(call)
    if (call.path !== '/api/v1/feed') return { status: 404, error: 'not_found' }
    const page = call.query.feed_type === 'following' ? server.follows : server.pages[call.query.cursor ?? '']
    if (!page) return { status: 404, error: 'not_found' }
    return 'items' in page ? { data: structuredClone(page) } : page
  }

  const opened: string[] = []
  const navigation = { outcome: { ok: true } as NavigationOutcome }
  const networkListeners = createListeners<[type: NetworkType]>()
  const network = {
    current: 'wifi' as NetworkType,
    type: async () => network.current,
    onChange: networkListeners.add,
  }
  Object.assign(window.tavloShell?.modules ?? {}, { network })
  vi.spyOn(pageNavigator, 'run').mockImplementation(async (call) => {
    opened.push('url' in call ? call.url : 'back')
    return navigation.outcome
  })

  return {
    ...app,
    server,
    opened,
    navigation,
    setNetwork(type: NetworkType): void {
      network.current = type
      server.isReachable = type !== 'none'
      networkListeners.tell(type)
    },
    toast: () => messages.state.toast?.text,
    signIn(userId: string): void {
      signInAs(userId)
      getAccountState().login(userId)
    },
    /** As if the app were started anew: nobody is signed in yet, and what is stored is still there. */
    restart(): void {
      getConsumerSession().clearSession({ notify: false })
      getAccountState().logout()
      Object.assign(minorMode.state, createMinorModeState().state)
    },
    close(): void {
      app.close()
      // Other pages take a work's card from what the feed showed last.
      getHomeFeedStore().applyFeedError('')
      Object.assign(minorMode.state, createMinorModeState().state)
      messages.hideToast()
    },
  }
}

export type FeedApp = ReturnType<typeof openFeedApp>

/** Opens the home page on its feed, without drawing anything. `beside` is set up in the same page. */
export function openHomePage(
  options: Record<string, string> = {},
  setup: HomeFeedPageSetup = {},
  beside?: (feed: ReturnType<typeof useHomeFeedPage>) => void,
) {
  const route = 'pages/consume/home'
  const page: PageRecord = { id: 1, route, fullPath: route, options }
  let feed: ReturnType<typeof useHomeFeedPage> | undefined
  const Feed = defineComponent(() => {
    feed = useHomeFeedPage(setup)
    beside?.(feed)
    return () => null
  })
  const view = mount(
    defineComponent(() => {
      providePage(page)
      return () => h(Feed)
    }),
  )
  if (!feed) throw new Error('the feed was not set up')
  const { items } = feed
  pageEvents.emit('load', page)
  pageEvents.emit('show', page)
  return {
    feed,
    page,
    show: () => pageEvents.emit('show', page),
    hide: () => pageEvents.emit('hide', page),
    /** The works in the list. */
    titles: () => items.value.map((item) => item.publicContentCard?.title ?? 'ad').join(' '),
    close(): void {
      pageEvents.emit('unload', page)
      view.unmount()
      takeHomeTabIntent()
    },
  }
}

export type HomePage = ReturnType<typeof openHomePage>
