import { onScopeDispose, watch } from 'vue'
import { takeVoice } from './one-voice'

/** Call it in a setup. Only one sound is heard at a time: the next one silences it. */
export function useVoice(isSpeaking: () => boolean, silence: () => void): void {
  let endVoice = (): void => undefined
  watch(isSpeaking, (speaks) => {
    endVoice()
    endVoice = speaks ? takeVoice(silence) : () => undefined
  })
  onScopeDispose(() => endVoice())
}
