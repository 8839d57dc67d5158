/*
 * Holds the chosen text size for a page and changes it in a fixed order: look up, store, notify,
 * then show.
 */
import { shallowRef } from 'vue'
import { useSignedInPage } from '@/features/account/use-signed-in-page'
import {
  FONT_SCALE_CHOICES,
  FONT_SCALE_KEY,
  notifyFontScaleChange,
  readFontScalePreference,
} from '@/platform/font-scale'
import { storage } from '@/platform/storage'

/** How large the texts of the whole app are, on this phone and for everybody who uses it. */
export function useFontSize() {
  const preference = shallowRef(readFontScalePreference())
  const error = shallowRef('')
  const isAllowed = useSignedInPage(() => (preference.value = readFontScalePreference()))

  function select(scale: string): void {
    const option = FONT_SCALE_CHOICES.find((choice) => choice.scale === scale)
    if (!option) return void (error.value = '请选择有效字号')
    try {
      // If storing throws, neither the listeners nor the shown preference change, so the app
      // doesn't take on a size that would be lost at the next start.
      storage.set(FONT_SCALE_KEY, option.scale)
    } catch {
      return void (error.value = '字体大小保存失败，请稍后重试')
    }
    notifyFontScaleChange(option)
    error.value = ''
    preference.value = option
  }
  return { preference, error, isAllowed, select }
}
