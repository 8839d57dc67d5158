/** Where everything stands, in px from the screen's upper left corner. Cards are 312 units wide. */
export interface VideoSwitchLayout {
  /** The px of one design unit. */
  unit: number
  /** Landscape, or very low. */
  compact: boolean
  cardX: number
  cardY: number
  cardHeight: number
  dotsY: number
  buttonY: number
  buttonHeight: number
  backgroundHeight: number
  fadeY: number
}

export const CARD_WIDTH = 312
const CANVAS_WIDTH = 440
const CANVAS_HEIGHT = 912
const LOW_HEIGHT = 500
const LEAST_BUTTON_HEIGHT = 44
const DOTS_GAP = 30

/** Fits the drawn canvas into any window. Buttons keep a size that a finger can hit. */
export function computeVideoSwitchLayout(
  width: number,
  height: number,
  safeTop: number,
  safeBottom: number,
): VideoSwitchLayout {
  const room = Math.max(1, height - safeTop - safeBottom)
  return width > height || height < LOW_HEIGHT ? layOutLow(width, room, safeTop) : layOutTall(width, room, safeTop)
}

function layOutLow(width: number, room: number, safeTop: number): VideoSwitchLayout {
  const unit = Math.min(1, width / CANVAS_WIDTH, room / CANVAS_WIDTH)
  const buttonHeight = Math.max(LEAST_BUTTON_HEIGHT, 52 * unit)
  const cardY = safeTop + 64 * unit
  const cardHeight = Math.max(80, Math.min(562 * unit, room - 64 * unit - buttonHeight - 68))
  const dotsY = cardY + cardHeight + DOTS_GAP
  return {
    unit,
    compact: true,
    cardY,
    cardHeight,
    dotsY,
    buttonHeight,
    cardX: (width - CARD_WIDTH * unit) / 2,
    buttonY: dotsY + DOTS_GAP,
    backgroundHeight: 586 * unit,
    fadeY: 392 * unit,
  }
}

function layOutTall(width: number, room: number, safeTop: number): VideoSwitchLayout {
  const unit = findUnit(Math.min(width / CANVAS_WIDTH, room / CANVAS_HEIGHT), room)
  const { dots, button, buttonHeight, canvasHeight } = stackAt(unit)
  const top = safeTop + Math.max(0, (room - canvasHeight) / 2)
  return {
    unit,
    compact: false,
    buttonHeight,
    cardX: (width - CARD_WIDTH * unit) / 2,
    cardY: top + 176 * unit,
    cardHeight: 562 * unit,
    dotsY: top + dots,
    buttonY: top + button,
    backgroundHeight: top + 586 * unit,
    fadeY: top + 392 * unit,
  }
}

/** What stands below the cards takes more than its share on small screens. */
function stackAt(unit: number) {
  const dots = Math.max(773 * unit, 738 * unit + DOTS_GAP)
  const button = Math.max(808 * unit, dots + DOTS_GAP)
  const buttonHeight = Math.max(LEAST_BUTTON_HEIGHT, 52 * unit)
  const canvasHeight = Math.max(CANVAS_HEIGHT * unit, button + buttonHeight + Math.max(8, 52 * unit))
  return { dots, button, buttonHeight, canvasHeight }
}

/** The largest unit at which everything has room. */
function findUnit(largest: number, room: number): number {
  let [lower, upper] = [0, largest]
  for (let halving = 0; halving < 30; halving++) {
    const middle = (lower + upper) / 2
    if (stackAt(middle).canvasHeight <= room) lower = middle
    else upper = middle
  }
  return lower
}
