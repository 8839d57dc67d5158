/*
 * Keeps a canvas with the headphones in the page's element while the state is active, and takes it
 * away when that ends or the element changes. A worker is tried first, then drawing in the page
 * itself; if both fail, the canvas is removed. The class has-webgl is added once a picture is
 * drawn and removed by every clean-up.
 */
import type { PageScope, ViewContext, ViewModule } from '@/platform/view-link'
import {
  drawHeadphones,
  type DrawingNews,
  type DrawingOrder,
  type HeadphonesDrawing,
  type PictureSize,
} from './headphones-drawing'
import type { DrawingMessage } from './headphones-worker.view'

export interface HeadphonesState {
  id: string
  active: boolean
}

/**
 * An element without a layout measures 0, so the fallbacks keep the shape's division sound. A
 * screen with a ratio of 3 is drawn at 2, which saves more than half the pixels.
 */
const sizeOf = ({ clientWidth, clientHeight }: HTMLElement): PictureSize => ({
  width: clientWidth || 260,
  height: clientHeight || 210,
  ratio: Math.min(devicePixelRatio || 1, 2),
})

/** Draws beside the page, which goes on answering while a phone is at work on a hundred thousand triangles. */
function drawInWorker(
  canvas: HTMLCanvasElement,
  order: DrawingOrder,
  tell: (news: DrawingNews) => void,
): HeadphonesDrawing | undefined {
  if (!('transferControlToOffscreen' in canvas)) return undefined
  let worker: Worker
  try {
    worker = new Worker(new URL('./headphones-worker.view.ts', import.meta.url), { type: 'module' })
  } catch {
    // Some shells keep their pages where a worker may not be loaded from.
    return undefined
  }
  worker.addEventListener('message', ({ data }: MessageEvent<DrawingNews>) => tell(data))
  // A script that can't be loaded shows up here later, not as an exception from the constructor.
  worker.addEventListener('error', () => tell('lost'))
  const send = (message: DrawingMessage, moved: Transferable[] = []) => worker.postMessage(message, moved)
  const offscreen = canvas.transferControlToOffscreen()
  // The canvas has to be in the list of moved objects, since it can't be copied.
  send({ canvas: offscreen, ...order }, [offscreen])
  return {
    resize: (size) => send({ resize: size }),
    settle: () => send('settle'),
    stop: () => worker.terminate(),
  }
}

/** Draws into the element until it is stopped. The flat picture stands wherever this can't be done. */
function startDrawing(root: HTMLElement, page: PageScope): () => void {
  const shared = page.shared('lobby-headphones', () => ({ wasTurned: false }))
  const events = new AbortController()
  const stillness = matchMedia('(prefers-reduced-motion: reduce)')
  const isStill = (): boolean => document.hidden || stillness.matches
  const order = { size: sizeOf(root), isTurning: !shared.wasTurned && !isStill() }
  // Set after the order has read it, and even if motion was off: a start in a hidden page uses up
  // the turn too.
  shared.wasTurned = true
  let drawing: HeadphonesDrawing | undefined
  let canvas: HTMLCanvasElement | undefined

  function clear(): void {
    drawing?.stop()
    drawing = undefined
    canvas?.remove()
    root.classList.remove('has-webgl')
  }

  /** Older phones can only do it in place. */
  function draw(start: typeof drawInWorker, otherwise: () => void): void {
    clear()
    // Each attempt needs a fresh canvas: one handed to a worker can't give the page a context any
    // more.
    canvas = document.createElement('canvas')
    canvas.className = 'lobby-headphones-canvas'
    root.append(canvas)
    let isDrawn = false
    drawing = start(canvas, order, (news) => {
      // A loss before the first picture leads to the next way of drawing; a loss after it leaves
      // the flat picture.
      if (news === 'lost') return isDrawn ? clear() : otherwise()
      isDrawn = true
      root.classList.add('has-webgl')
    })
    if (!drawing) otherwise()
  }

  // Reads the variable at each call, so it reaches the drawing in the page if the worker's has
  // been replaced.
  const resizes = new ResizeObserver(() => drawing?.resize(sizeOf(root)))
  const settle = (): void => void (isStill() && drawing?.settle())
  draw(drawInWorker, () => draw(drawHeadphones, clear))
  resizes.observe(root)
  document.addEventListener('visibilitychange', settle, { signal: events.signal })
  stillness.addEventListener('change', settle, { signal: events.signal })

  return () => {
    events.abort()
    resizes.disconnect()
    clear()
  }
}

/** Headphones of gold that turn once. */
export function headphonesView({ page }: ViewContext<object>): ViewModule<{ state: HeadphonesState }> {
  let root: HTMLElement | null = null
  let stop: (() => void) | undefined

  function destroy(): void {
    stop?.()
    stop = undefined
    root = null
  }

  return {
    change(_name, { id, active }) {
      const element = active ? page.find(id) : null
      // A repeated change with the same element leaves the running drawing alone.
      if (element && element === root) return
      destroy()
      if (!element) return
      root = element
      stop = startDrawing(element, page)
    },
    destroy,
  }
}
