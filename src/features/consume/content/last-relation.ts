import { createLastAnswer } from '@/api/read-after-change'
import type { ViewerRelationship } from './profile-page'

type Relation = Partial<Pick<ViewerRelationship, 'following' | 'outgoingPending'>>

const last = createLastAnswer<{ userId: string; relation: Relation }>('/api/v1/profiles')

/** What the viewer has become to somebody, by the server's answer. */
export const noteRelation = (userId: string, relation: Relation): void => last.note({ userId, relation })

/** Whether a profile, as it was read, knows of all that was just changed. */
export const hasLastRelation = (userId: string, known: ViewerRelationship | null): boolean =>
  last.isKnown((changed) => {
    if (changed.userId !== userId) return undefined
    const { following = known?.following, outgoingPending = known?.outgoingPending } = changed.relation
    return known?.following === following && known?.outgoingPending === outgoingPending
  })
