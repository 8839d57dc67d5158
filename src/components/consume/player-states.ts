import type { PlayerState } from './player-types'

/** In these a player can be sent to another place of its video. */
export const SEEKABLE_STATES: readonly PlayerState[] = ['ready', 'playing', 'paused', 'buffering', 'ended']
/** In these it has a video that can be played and paused. */
export const CONTROLLABLE_STATES: readonly PlayerState[] = ['preparing', ...SEEKABLE_STATES]
