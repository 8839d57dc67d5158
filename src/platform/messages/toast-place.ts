import { createListeners } from '@/lib/listeners'
import { pause } from '@/lib/pause'
import { isIosBrowser } from '../browser-keyboard'
import { detectAppPlatform, readSystemInfo } from '../system-info'

const CONTROLS = 'button, a, input, textarea, [role=button], [role=radio], [role=checkbox]'
/** They show faces. */
const PICTURES = 'img, video, canvas'
/** They say what is to be answered, or where one is. */
const DIALOGS_AND_BARS = '[role=dialog], [role=alertdialog], header, footer, nav'

/** While pages change, their stack takes the touches. What is leaving still takes some, too: pages are hidden from readers then. */
const PASSED_OVER = '.page-stack, .page-frame[aria-hidden], [class*="-leave-active"], [class*="-leave-active"] *'

const ROW_PX = 16
const COLUMNS = [0.02, 0.34, 0.66, 0.98]
/** The clock and the system's own strokes, as parts of the height. */
const EDGES = { top: 0.08, bottom: 0.05 }
/** What it costs to stand at the other end of the screen: less than to hide a picture. */
const DISTANCE_COST = 0.8

function costOf(x: number, y: number): number {
  const hits = document.elementsFromPoint(x, y).filter((hit) => !hit.matches(PASSED_OVER))
  // A shade or a mark may lie over a picture.
  const hasPicture = hits.slice(0, 3).some((hit) => hit.matches(PICTURES))
  const control = hits[0]?.closest(CONTROLS)
  // A film can be tapped everywhere.
  if (control && control.clientHeight < innerHeight / 2) return 3
  return Number(hasPicture) + Number(Boolean(hits[0]?.closest(DIALOGS_AND_BARS)))
}

const surfaceChanges = createListeners()
/** Pages and layers tell it when one of them comes or goes: toasts make way anew, and can't import them. */
export const tellSurfaceChange = surfaceChanges.tell
export const onSurfaceChange = surfaceChanges.add

/** What moves when a page, a layer or a question comes or goes, and a toast that is still arriving itself. */
const SURFACES = '.page-frame, [role=dialog], [role=alertdialog], .toast--placed:not(.toast-leave-active)'
/** What has just been called begins to move within these, and has arrived after those at the latest. */
const BEGUN_AFTER_MS = 50
const SETTLED_AFTER_MS = 400

/** Often a page or a dialog comes or leaves while the word is said. */
export async function untilSurfacesRest(): Promise<void> {
  await pause(BEGUN_AFTER_MS)
  const motions = document
    .getAnimations()
    .filter(({ effect }) => effect instanceof KeyframeEffect && effect.target?.matches(SURFACES))
  await Promise.race([Promise.allSettled(motions.map((motion) => motion.finished)), pause(SETTLED_AFTER_MS)])
}

/** Android makes its window smaller for the keyboard, iOS lays it over the app. */
const coveredBy = (keyboardPx: number): number => {
  const isIos = __PHONE__ ? detectAppPlatform(readSystemInfo()) === 'ios' : isIosBrowser()
  return isIos ? keyboardPx : 0
}

/** Where it asked to be. While its next shift isn't drawn yet, only its style tells the one that it was measured with. */
export function placeWithoutShift(toast: HTMLElement): DOMRect {
  const { x, y, width, height } = toast.getBoundingClientRect()
  return new DOMRect(x, y - Number.parseFloat(toast.style.getPropertyValue('--shift')), width, height)
}

/** How far a toast has to move to lie neither on what is tapped on next nor on a face: as little as that takes. */
export function findToastShift(toast: DOMRect, screen: DOMRect, keyboardPx: number): number {
  const above = toast.top - screen.top - screen.height * EDGES.top
  const first = toast.top - Math.floor(above / ROW_PX) * ROW_PX
  const end = screen.bottom - screen.height * EDGES.bottom - coveredBy(keyboardPx)
  const rows: number[] = []
  for (let y = first; y < end; y += ROW_PX) {
    rows.push(COLUMNS.reduce((sum, column) => sum + costOf(toast.left + toast.width * column, y) / COLUMNS.length, 0))
  }
  const covered = 1 + Math.ceil(toast.height / ROW_PX)
  // One that is too tall begins at the top.
  let best = { shift: first - toast.top, cost: Infinity }
  for (let row = 0; row + covered <= rows.length; row += 1) {
    const shift = first + row * ROW_PX - toast.top
    const hidden = rows.slice(row, row + covered).reduce((sum, cost) => sum + cost, 0) / covered
    const cost = hidden + (DISTANCE_COST * Math.abs(shift)) / screen.height
    if (cost < best.cost) best = { shift, cost }
  }
  return best.shift
}
