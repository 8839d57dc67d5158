import type { NavigationBarAppearance } from '@/components/header/navigation-bar-appearance'
import type { ReaderPrefs } from '../reader-prefs'

interface ReaderColors extends NavigationBarAppearance {
  text: string
}

export const READER_COLORS: Record<ReaderPrefs['theme'], ReaderColors> = {
  day: { foreground: 'dark', text: '#1c1c1c', backgroundColor: '#fffbf7' },
  green: { foreground: 'dark', text: '#263629', backgroundColor: '#eef7ed' },
  night: { foreground: 'light', text: '#f7f1ea', backgroundColor: '#171513' },
}
