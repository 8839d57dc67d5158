import { onScopeDispose, ref, watch } from 'vue'

export type VoiceState = 'loading' | 'playing' | 'ended'

interface CurtainCall {
  /** Previews stand still. */
  isReal: boolean
  hasVoice(): boolean
  voiceState(): VoiceState
}

const CURTAIN_MS = 1600
/** A voice that was never heard by then won't be any more. */
const SILENCE_MS = 18_000
/** Somebody comes when it is over. */
const LATE_MS = 1800

/** The author's thanks, then the curtain, then the way on. A voice is heard to its end; a text waits for its reader. */
export function useCurtainCall({ isReal, hasVoice, voiceState }: CurtainCall) {
  const phase = ref<'thanks' | 'closing' | 'cta'>('thanks')
  let timer: ReturnType<typeof setTimeout> | undefined

  function advance(): void {
    if (phase.value !== 'thanks') return
    clearTimeout(timer)
    phase.value = 'closing'
    timer = setTimeout(() => (phase.value = 'cta'), CURTAIN_MS)
  }

  if (isReal && hasVoice()) {
    const waitMs = voiceState() === 'ended' ? LATE_MS : SILENCE_MS
    timer = setTimeout(() => voiceState() !== 'playing' && advance(), waitMs)
  }
  watch([hasVoice, voiceState], ([isHeard, state]) => {
    if (phase.value !== 'thanks') return
    if (!isHeard) clearTimeout(timer)
    else if (state === 'ended') advance()
  })
  onScopeDispose(() => clearTimeout(timer))
  return { phase, advance }
}
