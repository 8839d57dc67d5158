/** The form is drawn for a phone 440 units wide, a little smaller than the rest of the app. */
const LAYOUT_SCALE = 0.94
const LIFT_PX = 24
const TOUCH_PX = 44
const HEADER_PX = 56
/** The picture behind the form: its height by its width, and the part of it below the first head. */
const SCENERY = { ratio: 1560 / 720, people: 0.295 }

/** All in px. */
export interface LoginMeasures {
  isKeyboardOpen: boolean
  keyboardHeight: number
  viewportHeight: number
  /** The viewport without a keyboard. */
  baselineHeight: number
  /** The screen's own height; 0 before it has been measured. */
  rootHeight: number
  /** Held while the keyboard is in play, so that the shrinking window doesn't squeeze the screen. */
  frozenHeight?: number
  /** The lower edge of what the form holds; 0 before it has been measured. */
  contentBottom: number
  windowWidth: number
  fontScale: number
  safeBottom: number
  statusBarHeight: number
}

export interface LoginLayout {
  unit: number
  /** How far everything moves up on a short phone. */
  shift: number
  isCompact: boolean
  frameTop: number
  frameHeight: number
  contentHeight: number
  /** How far the people in the picture sink, so that no words stand on them. */
  sceneryDrop: number
}

/** Keeps every field and the button within reach, however little the keyboard leaves. */
export function layoutLogin(measures: LoginMeasures): LoginLayout {
  const unit = (Math.min(measures.windowWidth, 440) / 440) * LAYOUT_SCALE
  const restingHeight = measures.frozenHeight ?? (measures.rootHeight || measures.baselineHeight)
  const shift = compactShift(restingHeight)
  const isTyping = isKeyboardActive(measures)
  const available = availableHeight(measures, isTyping)
  const contentHeight = heightOfContent(measures, unit, isTyping)
  const preferredTop = Math.max(0, 312 * unit - shift - LIFT_PX)
  const leastHeight = isTyping ? contentHeight : 164 * unit + LIFT_PX
  const isCompact = available - preferredTop < leastHeight
  const headerBottom = (measures.statusBarHeight || 8) + HEADER_PX
  const frameTop = isCompact ? Math.min(headerBottom, Math.max(0, available - TOUCH_PX)) : preferredTop
  const formBottom = preferredTop + (measures.contentBottom || 288 * unit + TOUCH_PX)
  return {
    unit,
    shift: shift + LIFT_PX,
    isCompact,
    frameTop,
    frameHeight: available - frameTop,
    contentHeight,
    sceneryDrop: dropScenery(measures.windowWidth, restingHeight, formBottom),
  }
}

function dropScenery(width: number, height: number, formBottom: number): number {
  const sceneryHeight = Math.max(height, width * SCENERY.ratio)
  const peopleTop = height - SCENERY.people * sceneryHeight
  return Math.min(Math.max(0, formBottom - peopleTop), sceneryHeight - height)
}

function compactShift(height: number): number {
  if (height <= 620) return 72
  if (height <= 680) return 56
  return height <= 740 ? 24 : 0
}

export function isKeyboardActive(measures: LoginMeasures): boolean {
  const { isKeyboardOpen, keyboardHeight, frozenHeight, viewportHeight } = measures
  const hasShrunk = frozenHeight !== undefined && frozenHeight - viewportHeight > 1
  return isKeyboardOpen || keyboardHeight > 0 || hasShrunk
}

function availableHeight(measures: LoginMeasures, isTyping: boolean): number {
  const { isKeyboardOpen, keyboardHeight, viewportHeight, rootHeight, baselineHeight, frozenHeight } = measures
  const height = isTyping ? viewportHeight : rootHeight || viewportHeight
  // What the window has given up to the keyboard already isn't taken off twice.
  const givenUp = Math.max(0, (frozenHeight ?? baselineHeight) - viewportHeight)
  const covered = isKeyboardOpen ? Math.max(0, keyboardHeight - givenUp) : 0
  return Math.max(1, height - covered)
}

function heightOfContent(measures: LoginMeasures, unit: number, isTyping: boolean): number {
  const { contentBottom, safeBottom, fontScale } = measures
  if (contentBottom > 0) return contentBottom + (isTyping ? 0 : Math.max(24, safeBottom))
  return Math.max(1, Math.ceil((424 + 120 * Math.max(0, fontScale - 1)) * unit + safeBottom))
}
