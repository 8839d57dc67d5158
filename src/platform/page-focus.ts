import { isTextField } from './keyboard'
import { lastControl } from './last-control'
import { addPageHooks, pageElement, topPage, type PageRecord } from './page-host'

/** By which control each covered page was left. */
const waysOut = new WeakMap<PageRecord, HTMLElement>()

/**
 * Takes the focus along: to each page that is shown, and to the next step where a button was pressed that is gone, hidden or off.
 */
export function followFocus(): void {
  addPageHooks({ show: focusPage, hide: noteWayOut })
  for (const sign of ['focusin', 'click']) document.addEventListener(sign, watchLastControl, true)
  document.addEventListener('pointerdown', ({ pointerType }) => setFramed(pointerType !== 'touch'), true)
  document.addEventListener(
    'keydown',
    ({ key, target }) => {
      const isTyping = target instanceof Element && isTextField(target)
      if (key === 'Tab' || !isTyping) setFramed(true)
    },
    true,
  )
  const shown = topPage()
  if (shown) focusPage(shown)
}

/** To a browser, typing on glass is a key like any other, and it would frame what gets the focus next. */
const setFramed = (isFramed: boolean): void => void document.documentElement.classList.toggle('is-touched', !isFramed)

function noteWayOut(page: PageRecord): void {
  const control = lastControl()
  if (control && pageElement(page)?.contains(control)) waysOut.set(page, control)
  else waysOut.delete(page)
}

function focusPage(page: PageRecord): void {
  const element = pageElement(page)
  // The page may have chosen by itself.
  if (!element || element.contains(document.activeElement)) return
  const dialogs = element.querySelectorAll<HTMLElement>('[role="dialog"]:not([inert])')
  const place = [...dialogs].at(-1) ?? element
  const wayOut = waysOut.get(page)
  // A link may lead away from a dialog, over the very control that opened it.
  if (wayOut && place.contains(wayOut)) wayOut.focus({ preventScroll: true })
  if (!place.contains(document.activeElement)) focusPlace(place)
}

let watched: HTMLElement | undefined
/** What the last control stands in, from the inside. */
let surroundings: HTMLElement[] = []
/** Controls that were pressed and then hidden or switched off. They get the focus back once they can be used again. */
let waiting: HTMLElement[] = []
let placeInstead: HTMLElement | undefined
const changes = new MutationObserver(focusWhatIsLeft)
const WAYS_TO_GO = { childList: true, attributeFilter: ['style', 'hidden', 'inert', 'disabled'] }

function watchLastControl(): void {
  const control = lastControl()
  if (!control || control === watched) return
  watched = control
  waiting = waiting.filter((one) => one.isConnected && !canBeUsed(one))
  surroundings = []
  changes.disconnect()
  changes.observe(control, WAYS_TO_GO)
  for (let around = control.parentElement; around?.closest('.page'); around = around.parentElement) {
    surroundings.push(around)
    changes.observe(around, WAYS_TO_GO)
  }
}

/** Measures nothing: this is asked while pages move. */
function canBeUsed(element: HTMLElement): boolean {
  if (!element.isConnected || element.matches(':disabled') || element.closest('[inert], [hidden]')) return false
  for (let around: HTMLElement | null = element; around; around = around.parentElement)
    if (around.style.display === 'none') return false
  return true
}

function focusWhatIsLeft(): void {
  const focused = document.activeElement
  const isLost = !focused || focused === document.body || focused === watched || focused === placeInstead
  if (!watched || !isLost) return
  const back = [...waiting].reverse().find(canBeUsed)
  if (canBeUsed(watched) && watched !== back) return
  const place = surroundings.find(canBeUsed)
  if (!place) return
  if (back && place.contains(back)) {
    waiting = waiting.slice(0, waiting.indexOf(back))
    back.focus({ preventScroll: true })
  } else if (focused !== place) {
    if (watched.isConnected && !isTextField(watched)) waiting = [...waiting.filter((one) => one !== watched), watched]
    placeInstead = place
    focusPlace(place)
  }
}

/** Focuses something that isn't a control. Tab then leads to the first one in it. */
function focusPlace(place: HTMLElement): void {
  if (!place.hasAttribute('tabindex')) {
    place.tabIndex = -1
    place.addEventListener('blur', () => place.removeAttribute('tabindex'), { once: true })
  }
  place.focus({ preventScroll: true })
}
