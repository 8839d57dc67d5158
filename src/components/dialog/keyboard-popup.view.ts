import { readFrameSize } from '@/platform/frame'
import type { ViewContext, ViewModule } from '@/platform/view-link'

export interface PopupTicket {
  id: string
  active: boolean
  revision: number
}
export interface PopupWatched {
  ticket: PopupTicket
}
export interface PopupCalls {
  viewportDismiss: { revision: number }
}

interface Size {
  width: number
  height: number
}

const ROTATION_PX = 1
/** Less than this is a browser bar that comes or goes, not a keyboard. */
const KEYBOARD_PX = 80

/** Watches the box of a popup above the keyboard and reports when the keyboard has been put away. */
export function keyboardPopupView({ page, call }: ViewContext<PopupCalls>): ViewModule<PopupWatched> {
  let baseline: Size = readFrameSize()
  let stop: (() => void) | undefined

  function update(ticket: PopupTicket): void {
    stop?.()
    stop = undefined
    const element = page.find(ticket.id)
    if (!element) return
    Object.assign(element.style, { opacity: '', pointerEvents: '', maxHeight: '' })
    if (ticket.active) stop = follow(element, ticket.revision)
  }

  function follow(element: HTMLElement, revision: number): () => void {
    const size = readFrameSize()
    const isRotated = Math.abs(size.width - baseline.width) > ROTATION_PX
    baseline = { width: size.width, height: isRotated ? size.height : Math.max(baseline.height, size.height) }
    let hasShrunk = false

    function check({ width, height }: Size): void {
      if (width <= 0 || height <= 0) return
      if (Math.abs(width - baseline.width) > ROTATION_PX) {
        baseline = { width, height }
        if (hasShrunk) dismiss()
      } else if (baseline.height - height > KEYBOARD_PX) {
        hasShrunk = true
        element.style.maxHeight = `${height}px`
      } else if (hasShrunk && baseline.height - height <= ROTATION_PX) {
        dismiss()
      } else if (!hasShrunk) {
        baseline.height = Math.max(baseline.height, height)
      }
    }

    function onResize(): void {
      element.style.maxHeight = ''
      check(element.getBoundingClientRect())
    }

    function dismiss(): void {
      // Not by visibility: a popup that is opened again at once must be able to take the focus.
      element.style.opacity = '0'
      element.style.pointerEvents = 'none'
      end()
      call('viewportDismiss', { revision })
    }

    const observer = new ResizeObserver(([entry]) => entry && check(entry.contentRect))
    observer.observe(element)
    window.addEventListener('resize', onResize)

    function end(): void {
      observer.disconnect()
      window.removeEventListener('resize', onResize)
    }
    return end
  }

  return { change: (_name, ticket) => update(ticket), destroy: () => stop?.() }
}
