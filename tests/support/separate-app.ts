import { mount } from '@vue/test-utils'
import { vi } from 'vitest'
import { defineComponent, h, type Component } from 'vue'
import { keepIn } from './own-storage'

interface SeparateAppOptions {
  /** What the phone keeps while the app is closed. */
  kept: Map<string, string>
  session: { accessToken: string; refreshToken: string }
  /** The pages that can be opened; any other is only left again. The first one stays open below the others. */
  pages: Record<string, () => Promise<{ default: Component }>>
}

export type SeparateApp = Awaited<ReturnType<typeof startSeparateApp>>

/**
 * Starts the app with modules and a memory of its own, so that several phones run side by side, and one can be restarted.
 * Give it two seconds before another one starts: what it loads later would come from the newest one.
 */
export async function startSeparateApp({ kept, session, pages }: SeparateAppOptions) {
  vi.resetModules()
  await keepIn(kept)
  const [{ getConsumerSession }, { restoreLoginIdentity }, { addNavigationInterceptor }, host, { providePage }] =
    await Promise.all([
      import('@/api/consumer-auth'),
      import('@/features/account/session-guard'),
      import('@/platform/page-host'),
      import('@/platform/page-host/host'),
      import('@/platform/page-host/use-page'),
    ])
  const { MessageLayer } = await import('@/platform/messages')
  getConsumerSession().setSession(session)
  restoreLoginIdentity()
  const root = document.body.appendChild(document.createElement('div'))
  const messageLayer = mount(MessageLayer, { attachTo: root })
  const components = new Map<string, Component>()
  for (const [path, load] of Object.entries(pages)) components.set(path, (await load()).default)
  const [basePath = ''] = Object.keys(pages)
  let wanted: string | undefined
  let lastId = 0

  function openPage(url: string) {
    const [path = '', query] = url.split('?')
    const options = Object.fromEntries(new URLSearchParams(query))
    const page = { id: ++lastId, route: path.slice(1), fullPath: url.slice(1), options }
    const Page = defineComponent(() => {
      providePage(page)
      return () => h(components.get(path) ?? 'div')
    })
    const place = root.appendChild(document.createElement('div'))
    const view = mount(Page, { attachTo: place })
    for (const event of ['load', 'show', 'ready'] as const) host.pageEvents.emit(event, page)
    return {
      isBuilt: components.has(path),
      show(): void {
        place.removeAttribute('inert')
        host.pageEvents.emit('show', page)
      },
      hide(): void {
        place.setAttribute('inert', '')
        host.pageEvents.emit('hide', page)
      },
      close(): void {
        host.pageEvents.emit('unload', page)
        view.unmount()
        place.remove()
      },
    }
  }

  const stopWatching = addNavigationInterceptor((call) => {
    wanted = call.kind === 'back' ? basePath : call.url
    return 'refuse'
  })
  const base = openPage(basePath)
  let top: typeof base | undefined

  return {
    root,
    /** Opens a page, as by a link. */
    open(url: string): void {
      wanted = undefined
      if (top) top.close()
      else base.hide()
      top = url.startsWith(basePath) ? undefined : openPage(url)
      if (!top) base.show()
    },
    /** Where the app wanted to go since it was last asked. A page that isn't there leads back. */
    takeWanted(): string | undefined {
      const url = wanted ?? (top?.isBuilt === false ? basePath : undefined)
      wanted = undefined
      return url
    },
    /** The phone ends it. */
    close(): void {
      top?.close()
      base.close()
      messageLayer.unmount()
      stopWatching()
      getConsumerSession().clearSession({ notify: false })
      root.remove()
    },
  }
}

/** Asks by `fetch`, which tests answer. */
export class FetchedRequest {
  responseText = ''
  status = 0
  timeout = 0
  onprogress: (() => void) | null = null
  onload: (() => void) | null = null
  onerror: (() => void) | null = null
  ontimeout: (() => void) | null = null
  onabort: (() => void) | null = null
  private readonly headers = new Headers()
  private address = ''
  private method = 'GET'

  open(method: string, address: string): void {
    Object.assign(this, { method, address })
  }
  setRequestHeader(name: string, value: string): void {
    this.headers.set(name, value)
  }
  async send(body?: string): Promise<void> {
    try {
      const response = await fetch(this.address, { method: this.method, headers: this.headers, body })
      this.responseText = await response.text()
      this.status = response.status
      this.onload?.()
    } catch {
      this.onerror?.()
    }
  }
  abort(): void {
    this.onabort?.()
  }
}
