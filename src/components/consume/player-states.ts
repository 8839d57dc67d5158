import type { PlayerSnapshot, PlayerState } from './player-types'
import { START_REFUSED } from './video-error-code'

/** In these a player can be sent to another place of its video. */
export const SEEKABLE_STATES: readonly PlayerState[] = ['ready', 'playing', 'paused', 'buffering', 'ended']
/** In these it has a video that can be played and paused. */
export const CONTROLLABLE_STATES: readonly PlayerState[] = ['preparing', ...SEEKABLE_STATES]

/** Phones that save power play nothing without a tap. */
export const isTapAwaited = ({ state, failureCode }: Pick<PlayerSnapshot, 'state' | 'failureCode'>): boolean =>
  state === 'paused' && failureCode === START_REFUSED
