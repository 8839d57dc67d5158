import { shallowReadonly, shallowRef } from 'vue'
import type { VoicePage } from './voice-page'

interface Question {
  /** What waits for the answer. */
  goOn(): unknown
  isCurrent(): boolean
}

/** Asks an author once for each drama whether their own voice may be used, before anything is done that needs it. */
export function useVoiceConsent(page: VoicePage, isActing: () => boolean) {
  const question = shallowRef<Question | null>(null)

  function close(): void {
    question.value = null
  }

  return {
    question: shallowReadonly(question),
    close,

    /** Does it at once where nothing has to be asked. */
    ask(goOn: () => unknown): void {
      if (question.value || isActing() || !page.line()) return
      const { voiceMode, voiceConsentAt } = page.fields()
      if (voiceMode !== 'custom' || voiceConsentAt) return void goOn()
      question.value = { goOn, isCurrent: page.captureVisit() }
    },

    agree(): void {
      const asked = question.value
      close()
      if (!asked?.isCurrent() || page.fields().voiceMode !== 'custom') return
      page.change({ voiceConsentAt: new Date().toISOString() })
      asked.goOn()
    },
  }
}
