import type { DescriptorState } from '../playback-eligibility'
import type { StateOf } from './home-playback-state'

export type PlaybackStatus = ReturnType<typeof createPlaybackStatus>

/** What is known of the address to play from, and what its viewer is told. Each call replaces what was told before. */
export function createPlaybackStatus(state: StateOf<'status'>) {
  function set(descriptorState: DescriptorState, message: string | null, canRetry: boolean): void {
    state.descriptorState = descriptorState
    state.message = message
    state.canRetry = canRetry
  }

  return {
    /** Without a message the video plays, or may still do so by itself. */
    tell: (descriptorState: DescriptorState, message: string | null = null) => set(descriptorState, message, false),
    /** The viewer may try again. */
    offerRetry: (descriptorState: DescriptorState, message: string | null) => set(descriptorState, message, true),
  }
}
