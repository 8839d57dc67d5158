import { changedAtMs } from '@/api/change-subjects'
import { copies } from '@/api/own-changes'
import { monotonicNowMs } from '@/platform/clock'
import type { ViewerRelationship } from './profile-page'

type Relation = Partial<Pick<ViewerRelationship, 'following' | 'outgoingPending'>>

/** What the viewer has become to somebody last, by the server's answer. */
let last: { userId: string; relation: Relation; atMs: number; isOnlyOne: boolean } | undefined

export function noteRelation(userId: string, relation: Relation): void {
  const atMs = monotonicNowMs()
  last = { userId, relation, atMs, isOnlyOne: last === undefined || atMs - last.atMs > copies.lagMs }
}

/** Whether a profile knows of that change, or has nothing to do with it. False as well when something else has changed since. */
export function hasLastRelation(userId: string, known: ViewerRelationship | null): boolean {
  if (!last?.isOnlyOne || last.atMs < changedAtMs('/api/v1/profiles')) return false
  const { following = known?.following, outgoingPending = known?.outgoingPending } = last.relation
  return userId !== last.userId || (known?.following === following && known?.outgoingPending === outgoingPending)
}
