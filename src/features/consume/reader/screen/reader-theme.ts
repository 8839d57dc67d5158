/*
 * Gives each reader theme its colors for the text, the page and the spoken sentence, and the
 * matching navigation bar foreground. The Record type demands an entry for every theme in the
 * preferences.
 */
import type { NavigationBarAppearance } from '@/components/header/navigation-bar-appearance'
import type { ReaderPrefs } from '../reader-prefs'

interface ReaderColors extends NavigationBarAppearance {
  text: string
  /** Lies under the sentence that is read aloud. */
  speechMark: string
}

export const READER_COLORS: Record<ReaderPrefs['theme'], ReaderColors> = {
  day: { foreground: 'dark', text: '#1c1c1c', backgroundColor: '#fffbf7', speechMark: 'rgb(193 18 31 / 12%)' },
  green: { foreground: 'dark', text: '#263629', backgroundColor: '#eef7ed', speechMark: 'rgb(38 128 66 / 18%)' },
  night: { foreground: 'light', text: '#f7f1ea', backgroundColor: '#171513', speechMark: 'rgb(240 92 100 / 34%)' },
}
