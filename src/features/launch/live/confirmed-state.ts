import { shallowRef } from 'vue'
import { createLiveSessionState, type LiveRole, type LiveSessionState } from './live-session'

/** What the server has confirmed of a premiere. */
export function createConfirmedState(role: LiveRole) {
  const state = shallowRef(createLiveSessionState('', role))

  return {
    state,
    /** A lost read brings only its message: it takes no film off the screen. False for such a one. */
    accept(next: LiveSessionState): boolean {
      const { premiereId, requestedRole, connected } = state.value
      const isSame = next.premiereId === premiereId && next.requestedRole === requestedRole
      if (!next.connected && connected && isSame) {
        state.value = { ...state.value, message: next.message }
        return false
      }
      state.value = next
      return true
    },
  }
}
