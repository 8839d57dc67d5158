import { createListeners } from '@/lib/listeners'
import { storage } from './storage'
import { isTouchDevice } from './system-info'

export const FONT_SCALE_KEY = 'lumo.me.font-scale'

export type FontScale = 'small' | 'standard' | 'large'

export interface FontScaleOption {
  scale: FontScale
  label: string
  multiplier: number
}

export const FONT_SCALE_OPTIONS: Readonly<Record<FontScale, FontScaleOption>> = {
  small: { scale: 'small', label: '小', multiplier: 0.9 },
  standard: { scale: 'standard', label: '标准', multiplier: 1 },
  large: { scale: 'large', label: '大', multiplier: 1.2 },
}

export const FONT_SCALE_CHOICES: readonly FontScaleOption[] = Object.values(FONT_SCALE_OPTIONS)

export function readFontScalePreference(): FontScaleOption {
  try {
    const stored = storage.get(FONT_SCALE_KEY)
    return FONT_SCALE_CHOICES.find(({ scale }) => scale === stored) ?? FONT_SCALE_OPTIONS.standard
  } catch {
    return FONT_SCALE_OPTIONS.standard
  }
}

const listeners = createListeners<[option: FontScaleOption]>()

export const onFontScaleChange = listeners.add

/** Called by the settings page once it has stored the choice. */
export const notifyFontScaleChange = listeners.tell

/** Put on a page's root. Touch devices scale all text themselves, elsewhere the page's own sizes are multiplied. */
export function fontScaleStyle(): { '--settings-font-scale': string } {
  return { '--settings-font-scale': isTouchDevice() ? '1' : String(readFontScalePreference().multiplier) }
}
