import { afterEach, beforeEach, expect, it } from 'vitest'
import { copies } from '@/api/own-changes'
import { fetchCastInvitation, listMyCastInvitations, respondToCastInvitation } from '@/features/cast/invitations'
import { listComments, postComment } from '@/features/consume/comments/comment-service'
import { fetchPublicProfile, invalidateProfileCache } from '@/features/consume/content/public-profile'
import { fetchPremiereHub } from '@/features/launch/hub/premiere-hub'
import { reservePremiere } from '@/features/launch/tickets/reserve-premiere'
import { followUser, unfollowUser } from '@/features/social/relations/follows'
import { findSamplePerson } from '../../service/people'
import { openOwnPhone, type OwnPhone } from '../../tests/support/own-phone'

let phone: OwnPhone
beforeEach(async () => {
  phone = await openOwnPhone('linwan')
  copies.lagMs = 1000
})
afterEach(() => {
  copies.lagMs = 0
  phone.close()
})

/** Does something, and gives how what it has changed is read. */
type Deed = () => Promise<() => Promise<boolean>>

const DEEDS: readonly [string, as: string, Deed][] = [
  [
    'a comment',
    'linwan',
    async () => {
      // The samples are made when somebody looks.
      await listComments('r1')
      const sent = await postComment({ releaseId: 'r1', kind: 'basic', body: '好看' })
      return async () => {
        const page = await listComments('r1', { kind: 'basic', rootOnly: true })
        return page.ok && sent.ok && page.data.items.some(({ commentId }) => commentId === sent.commentId)
      }
    },
  ],
  [
    'somebody who is followed',
    'linwan',
    async () => {
      const { userId = '' } = findSamplePerson('chenmo') ?? {}
      const isFollowing = async (): Promise<boolean> => {
        invalidateProfileCache(userId)
        const now = await fetchPublicProfile(userId)
        return now.ok && now.data.viewerRelationship?.following === true
      }
      if (await isFollowing()) await unfollowUser(userId)
      await followUser(userId)
      return isFollowing
    },
  ],
  [
    'a reserved ticket',
    // Authors have a ticket to their own evenings.
    'heqingshan',
    async () => {
      const evening = { kind: 'stage', inSeconds: 600, tickets: 'none' }
      const { premiereId: id } = (await phone.ask('POST', '/dev/premieres', evening)) as { premiereId: string }
      await fetchPremiereHub()
      await reservePremiere(id)
      return async () => {
        const now = await fetchPremiereHub()
        return now.ok && now.data.sections.tickets.items.some(({ premiereId }) => premiereId === id)
      }
    },
  ],
  [
    'a role that was accepted',
    'heqingshan',
    async () => {
      await listMyCastInvitations()
      const invitationId = 'invite-bookshop-new'
      const capability = 'sample-capability-asset-promo-bookshop-new'
      await respondToCastInvitation({ invitationId, capability, action: 'accept', authorizationConfirmed: true })
      return async () => {
        const now = await fetchCastInvitation({ invitationId, capability })
        return now.ok && now.data.invitation.state === 'accepted'
      }
    },
  ],
]

it.each(DEEDS)('reads %s right after it, from a server that lags behind', async (_name, as, act) => {
  await phone.signInAs(as)
  await phone.ask('PUT', '/dev/faults', { mood: 'lagging' })
  const read = await act()
  expect(await read()).toBe(true)
})
