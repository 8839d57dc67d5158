import type { WatchPartySnapshot } from '@/features/social/watch/watch-party-records'

export interface KeptPartyEvent {
  eventId: string
  sequence: number
  kind: 'ready' | 'play' | 'pause' | 'seek' | 'chat'
  payload: Record<string, unknown>
}

/** A room where people watch a work together. */
export interface KeptParty extends Omit<WatchPartySnapshot, 'lastSequence'> {
  memberIds: Set<string>
  events: KeptPartyEvent[]
  /** What lets others in. */
  capabilityIds: Set<string>
  /** By member and the phone's own number. */
  commands: Map<string, { content: string; event: KeptPartyEvent }>
}
