import { knowsOfChanges } from '@/api/read-after-change'
import { monotonicNowMs } from '@/platform/clock'
import type { ViewerRelationship } from './profile-page'

type Relation = Partial<Pick<ViewerRelationship, 'following' | 'outgoingPending'>>

/** What the viewer has become to somebody last, by the server's answer. */
let last: { userId: string; relation: Relation; atMs: number } | undefined

export const noteRelation = (userId: string, relation: Relation): void =>
  void (last = { userId, relation, atMs: monotonicNowMs() })

/** Whether a profile, as it was read, knows of all that was just changed. */
export function hasLastRelation(userId: string, known: ViewerRelationship | null): boolean {
  const { following = known?.following, outgoingPending = known?.outgoingPending } = last?.relation ?? {}
  const isShown = known?.following === following && known?.outgoingPending === outgoingPending
  return knowsOfChanges('/api/v1/profiles', last?.atMs, last?.userId === userId ? isShown : undefined)
}
