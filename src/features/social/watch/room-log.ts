import type { WatchPartyEvent, WatchPartySnapshot } from './watch-party-records'

/** A phone's copy of a room. Its events decide: each follows the last one, or the copy can't be trusted. */
export interface RoomLog {
  readonly snapshot: WatchPartySnapshot
  readonly phase: 'ready' | 'unknown'
  /** Why it can't be trusted. */
  readonly message: string
}

export const openRoomLog = (snapshot: WatchPartySnapshot): RoomLog => ({ snapshot, phase: 'ready', message: '' })
export const doubtRoomLog = (log: RoomLog, message: string): RoomLog => ({ ...log, phase: 'unknown', message })

/** A gap discards all of them. Those that are known already change nothing. */
export function applyWatchPartyEvents(log: RoomLog, events: readonly WatchPartyEvent[]): RoomLog {
  let { snapshot } = log
  for (const event of events) {
    if (event.sequence <= snapshot.lastSequence) continue
    if (event.sequence !== snapshot.lastSequence + 1) {
      return doubtRoomLog(log, '共看事件序号不连续，请重新加载服务端快照')
    }
    snapshot = follow(snapshot, event)
  }
  return openRoomLog(snapshot)
}

function follow(snapshot: WatchPartySnapshot, event: WatchPartyEvent): WatchPartySnapshot {
  const { kind, sequence: lastSequence, position, readiness } = event
  return {
    ...snapshot,
    lastSequence,
    position: position ?? snapshot.position,
    ...(kind === 'play' && { playbackState: 'playing', readyMemberIds: [], readyState: 'waiting' }),
    ...(kind === 'pause' && { playbackState: 'paused' }),
    ...readiness,
  }
}

/** The server's own copy counts where it is as far as the log. One that is behind is simply late. */
export const takeRoomSnapshot = (log: RoomLog, snapshot: WatchPartySnapshot): RoomLog =>
  snapshot.lastSequence === log.snapshot.lastSequence ? openRoomLog(snapshot) : openRoomLog(log.snapshot)
