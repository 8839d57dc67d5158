import { onScopeDispose, watch } from 'vue'
import { takeVoice } from './one-voice'

/** Call it in a setup: whoever speaks just then is the only one, and is silenced by the next. */
export function useVoice(isSpeaking: () => boolean, silence: () => void): void {
  let endVoice = (): void => undefined
  watch(isSpeaking, (speaks) => {
    endVoice()
    endVoice = speaks ? takeVoice(silence) : () => undefined
  })
  onScopeDispose(() => endVoice())
}
