import type { CSSProperties } from 'vue'
import { CARD_STEP } from './switch-carousel'

/** The card in the centre stands in front; its neighbours hang lower, darker and out of focus. */
export function placeCard(slot: number, offset: number, unit: number): CSSProperties {
  const place = slot + offset / CARD_STEP
  const distance = Math.min(1, Math.abs(place))
  return {
    transform: `translate(${CARD_STEP * place * unit}px, ${32 * distance * unit}px)`,
    opacity: 0.85 + 0.15 * (1 - distance),
    zIndex: 10 - Math.round(7 * distance),
    backgroundColor: `rgb(0 0 0 / ${1 - 0.6 * distance})`,
    backdropFilter: distance < 0.02 ? undefined : `blur(${10 * distance * unit}px)`,
  }
}

/** The next backdrop comes in from the side that the finger draws it from, with a soft edge until it fills the screen. */
export function maskIncoming(offset: number): CSSProperties {
  const hidden = Math.max(0, 100 - (Math.abs(offset) / CARD_STEP) * 100)
  const side = offset < 0 ? 'right' : 'left'
  return {
    maskImage: `linear-gradient(to ${side}, transparent ${hidden}%, #000 ${hidden * 1.3}%)`,
    visibility: Math.abs(offset) > 0.001 ? undefined : 'hidden',
  }
}
