import type { ViewContext, ViewModule } from '@/platform/view-link'

export interface PrependWatched {
  /** The id of the marker inside the list. */
  marker: string
}

export interface PrependCalls {
  onBound: Record<string, never>
  /** Older rows may be put in now. */
  onArmed: { request: number }
}

interface Anchor {
  row: Element
  /** From the top of the scrolled content. */
  offset: number
}

const ATTRIBUTES = ['data-prepend-epoch', 'data-prepend-request', 'data-prepend-revision']

/** Keeps the rows that somebody reads where they are, while older ones are put above them. */
export function prependView({ call, page }: ViewContext<PrependCalls>): ViewModule<PrependWatched> {
  let detach: (() => void) | undefined

  return {
    change(_name, marker) {
      const content = page.find(marker)?.closest<HTMLElement>('.create-chat-stream-content')
      const scroller = findScroller(content)
      if (detach || !content || !scroller || typeof MutationObserver !== 'function') return
      detach = attach(content, scroller, (request) => call('onArmed', { request }))
      call('onBound', {})
    },
    destroy: () => detach?.(),
  }
}

function findScroller(content: HTMLElement | null | undefined): HTMLElement | null {
  let element = content?.parentElement ?? null
  while (element && !/^(auto|scroll)$/.test(getComputedStyle(element).overflowY)) element = element.parentElement
  return element
}

function attach(content: HTMLElement, scroller: HTMLElement, onArmed: (request: number) => void): () => void {
  const rows = content.getElementsByClassName('create-chat-row')
  let anchors: Anchor[] = []
  let last = { epoch: content.dataset.prependEpoch, revision: content.dataset.prependRevision, isRequesting: false }
  let armedRequest = 0
  let knownTop = scroller.scrollTop
  /** Browsers round positions; what they cut off is added the next time. */
  let remainder = 0

  function noticeScroll(): void {
    if (scroller.scrollTop === knownTop) return
    knownTop = scroller.scrollTop
    remainder = 0
    if (last.isRequesting) anchors = captureAnchors(rows, scroller)
  }

  function layOut(): void {
    // A hidden page measures 0 everywhere. It is laid out when it is shown.
    if (scroller.clientHeight === 0) return
    const { prependEpoch: epoch, prependRevision: revision, prependRequest } = content.dataset
    const request = Number(prependRequest) || 0
    const isRequesting = request > 0
    const anchor = anchors.find(({ row }) => content.contains(row))
    const mayHaveGrown = last.isRequesting || isRequesting || last.revision !== revision
    if (anchor && mayHaveGrown && last.epoch === epoch) keepInPlace(anchor)
    if (last.epoch !== epoch || (isRequesting && !last.isRequesting)) remainder = 0
    anchors = isRequesting ? captureAnchors(rows, scroller) : []
    last = { epoch, revision, isRequesting }
    knownTop = scroller.scrollTop
    if (!isRequesting || request === armedRequest) return
    armedRequest = request
    onArmed(request)
  }

  function keepInPlace({ row, offset }: Anchor): void {
    const top = scroller.scrollTop
    const lowest = scroller.scrollHeight - scroller.clientHeight
    // While rows change, the content may be too short for a moment, and the browser moves up by itself.
    const base = Math.abs(lowest - top) <= 1 && knownTop > top ? knownTop : top
    const drift = offsetOf(row, scroller) - offset
    if (drift === 0 && base === top) return
    const target = base + drift + remainder
    scroller.scrollTop = target
    const rest = target - scroller.scrollTop
    remainder = Math.abs(rest) < 1 ? rest : 0
  }

  const ownAnchoring = scroller.style.overflowAnchor
  scroller.style.overflowAnchor = 'none'
  scroller.addEventListener('scroll', noticeScroll, { passive: true })
  const changes = new MutationObserver(layOut)
  changes.observe(content, { childList: true, attributes: true, attributeFilter: ATTRIBUTES })
  const sizes = typeof ResizeObserver === 'function' ? new ResizeObserver(layOut) : undefined
  sizes?.observe(content)
  sizes?.observe(scroller)
  layOut()

  return () => {
    scroller.style.overflowAnchor = ownAnchoring
    scroller.removeEventListener('scroll', noticeScroll)
    changes.disconnect()
    sizes?.disconnect()
  }
}

const offsetOf = (row: Element, scroller: HTMLElement): number =>
  row.getBoundingClientRect().top - scroller.getBoundingClientRect().top + scroller.scrollTop

/** The rows that can be seen. Only they are measured, however long the chat is. */
function captureAnchors(rows: HTMLCollectionOf<Element>, scroller: HTMLElement): Anchor[] {
  const { top, bottom } = scroller.getBoundingClientRect()
  const first = firstRowBelow(rows, top)
  const anchors: Anchor[] = []
  for (let index = first; index < rows.length; index += 1) {
    const row = rows[index]
    const box = row?.getBoundingClientRect()
    if (!row || !box || box.top >= bottom) break
    if (box.height > 0) anchors.push({ row, offset: offsetOf(row, scroller) })
  }
  const nearest = rows[Math.min(first, rows.length - 1)]
  return anchors.length > 0 || !nearest ? anchors : [{ row: nearest, offset: offsetOf(nearest, scroller) }]
}

/** Rows stand in order, so half of them can be left out with each look. */
function firstRowBelow(rows: HTMLCollectionOf<Element>, top: number): number {
  let [low, high] = [0, rows.length]
  while (low < high) {
    const middle = Math.floor((low + high) / 2)
    if ((rows[middle]?.getBoundingClientRect().bottom ?? 0) > top) high = middle
    else low = middle + 1
  }
  return low
}
