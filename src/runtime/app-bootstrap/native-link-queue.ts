import { normalizeLaunchLink } from './link-intake'

/** The phone reports one tap on a link up to three times: at launch, on show and as a new link. */
const REPEAT_WINDOW_MS = 750

export interface LinkQueuePlatform {
  /** The phone's latest link text, "" when there is none. */
  read(): string
  /** Begins the hand-over of an invitation, when the link is one; a sign-in waits until the result is called. */
  received(link: string): (() => void) | undefined
  dispatch(link: string, isLatest: () => boolean, receivedAt: number): Promise<void>
  failed(): void
}

interface QueuedLink {
  url: string
  id: number
  receivedAt: number
  finish: (() => void) | undefined
}

export interface NativeLinkQueue {
  /** The link that started the app. */
  cold(): string | null
  resume(): void
  newIntent(): void
  receive(raw: string): void
  /** The app has started: links are opened from now on. */
  ready(): void
}

/** Links that reach the app while it runs, opened one at a time. Only the newest one moves the user. */
export function createNativeLinkQueue(platform: LinkQueuePlatform, now: () => number = Date.now): NativeLinkQueue {
  const queue: QueuedLink[] = []
  let isReady = false
  let isPumping = false
  let lastRaw = ''
  let lastUrl = ''
  let lastAcceptedAt = -Infinity
  let latestId = 0

  function accept(raw: string, isForced: boolean): void {
    if (!isForced && raw === lastRaw) return
    lastRaw = raw
    const url = normalizeLaunchLink(raw, now())
    const receivedAt = now()
    if (!url || (url === lastUrl && receivedAt - lastAcceptedAt < REPEAT_WINDOW_MS)) return
    lastUrl = url
    lastAcceptedAt = receivedAt
    if (queue.length > 0 && !queue.at(-1)?.finish) queue.pop()
    latestId += 1
    queue.push({ url, id: latestId, receivedAt, finish: platform.received(url) })
    void pump()
  }

  async function pump(): Promise<void> {
    if (!isReady || isPumping) return
    isPumping = true
    for (let link = queue.shift(); link; link = queue.shift()) {
      if (link.finish || link.id === latestId) await open(link)
    }
    isPumping = false
  }

  async function open({ url, id, receivedAt, finish }: QueuedLink): Promise<void> {
    try {
      await platform.dispatch(url, () => id === latestId, receivedAt)
    } catch {
      platform.failed()
    } finally {
      finish?.()
    }
  }

  return {
    cold() {
      lastRaw = platform.read()
      const url = normalizeLaunchLink(lastRaw, now())
      if (!url) return null
      lastUrl = url
      lastAcceptedAt = now()
      latestId += 1
      // The first show may have queued the same link already.
      const index = queue.findIndex((link) => link.url === url)
      if (index >= 0) queue.splice(index, 1)[0]?.finish?.()
      return url
    },
    resume: () => accept(platform.read(), false),
    newIntent: () => accept(platform.read(), true),
    receive: (raw) => accept(raw, true),
    ready() {
      isReady = true
      accept(platform.read(), false)
      void pump()
    },
  }
}
