import { onFontScaleChange, readFontScalePreference } from './font-scale'
import { shellModule } from './shell'
import { isTouchDevice } from './system-info'

const STYLE_ID = 'lumo-app-font-size'
const ERROR_ATTRIBUTE = 'data-lumo-font-error'
const CHANGE_EVENT = 'lumo-app-font-change'

let uninstall: (() => void) | undefined

/** Keeps the document's text size in step with the user's choice. Gives the function that ends it. */
export function installAppFontRuntime(): () => void {
  if (uninstall) return () => undefined
  const stopListening = onFontScaleChange(() => applyAppFontSize())
  uninstall = () => {
    stopListening()
    uninstall = undefined
  }
  applyAppFontSize()
  return uninstall
}

export function applyAppFontSize(): void {
  applyFontStyleInDocument(isTouchDevice() ? Math.round(readFontScalePreference().multiplier * 100) : 100)
}

/** Code that lays out text by itself hears of a change through a window event, and only of a real one. */
export function applyFontStyleInDocument(percent: number): void {
  const zoom = Math.min(200, Math.max(50, Math.round(percent)))
  const hasZoomChanged = applyTextZoom(zoom)
  const hasStyleChanged = applyStyleSheet(styleSheetFor(zoom))
  if (hasZoomChanged || hasStyleChanged) announceAfterLayout()
}

function applyStyleSheet(text: string): boolean {
  const present = document.getElementById(STYLE_ID)
  if (present?.textContent === text) return false
  const style = present ?? document.head.appendChild(Object.assign(document.createElement('style'), { id: STYLE_ID }))
  style.textContent = text
  return true
}

function styleSheetFor(zoom: number): string {
  const adjustment = `-webkit-text-size-adjust: ${zoom}% !important; text-size-adjust: ${zoom}% !important;`
  return `:root { --lumo-app-font-multiplier: ${zoom / 100} !important; } html, body { ${adjustment} }`
}

/** Android's web view ignores the style's size and has a zoom of its own. */
function applyTextZoom(zoom: number): boolean {
  const textZoom = shellModule('textZoom')
  if (!textZoom) return false
  const root = document.documentElement
  try {
    const hasChanged = textZoom.read() !== zoom
    if (hasChanged) textZoom.set(zoom)
    root.removeAttribute(ERROR_ATTRIBUTE)
    return hasChanged
  } catch {
    root.setAttribute(ERROR_ATTRIBUTE, 'native_text_zoom_failed')
    return false
  }
}

function announceAfterLayout(): void {
  requestAnimationFrame(() => requestAnimationFrame(() => window.dispatchEvent(new Event(CHANGE_EVENT))))
}
