import { afterEach, beforeEach, expect, it } from 'vitest'
import { getConsumerApiClient } from '@/api/consumer-auth'
import { copies } from '@/api/own-changes'
import { fetchCastInvitation, listMyCastInvitations, respondToCastInvitation } from '@/features/cast/invitations'
import { commentDraft } from '@/features/consume/comments/comment-draft'
import { sendComment } from '@/features/consume/comments/comment-sender'
import { listComments, postComment } from '@/features/consume/comments/comment-service'
import { fetchPublicProfile, invalidateProfileCache } from '@/features/consume/content/public-profile'
import { createStoryInboxApi } from '@/features/create/stories/inbox/story-inbox-api'
import type { InboxStory } from '@/features/create/stories/inbox/story-inbox-records'
import { fetchPremiereHub } from '@/features/launch/hub/premiere-hub'
import { fetchPremiereTicketRecord, submitPremiereCheckIn } from '@/features/launch/premiere-entry-api'
import { reservePremiere } from '@/features/launch/tickets/reserve-premiere'
import { followUser, unfollowUser } from '@/features/social/relations/follows'
import { cancelProductionOrder, readProductionOrderStatus } from '@/features/wallet/production/production-orders'
import { pause } from '@/lib/pause'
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

type OwnStory = InboxStory | undefined

/** Those that can be adopted. */
async function listOwnStories(): Promise<OwnStory[]> {
  const inbox = await createStoryInboxApi().getInbox()
  const items = inbox.ok ? inbox.data.items : []
  return items.flatMap((one) => (one.kind === 'story' && one.confirmationState !== 'confirmed' ? one : []))
}

async function adopt(story: OwnStory): Promise<void> {
  if (!story) throw new Error('There is no story to adopt')
  await createStoryInboxApi().confirm({ assetId: story.assetId, expectedDraftSequence: story.draftSequence })
}

async function isAdopted(story: OwnStory): Promise<boolean> {
  const now = await createStoryInboxApi().getConfirmation(story?.assetId ?? '')
  return now.ok && now.data.state === 'confirmed'
}

/** Does something, and gives how what it has changed is read. */
type Deed = () => Promise<() => Promise<boolean>>

const DEEDS: readonly [string, as: string, Deed][] = [
  [
    'a comment',
    'linwan',
    async () => {
      const comment = { releaseId: 'r1', kind: 'basic', body: '好看' } as const
      // The samples are made when somebody looks.
      await listComments('r1')
      const sent = await sendComment(
        commentDraft(
          () => 'r1',
          () => '',
        ),
        comment,
      )
      return async () => {
        const page = await listComments('r1', { kind: 'basic', rootOnly: true })
        return page.ok && sent.ok && page.data.items.some(({ commentId }) => commentId === sent.commentId)
      }
    },
  ],
  [
    'an adopted story',
    'heqingshan',
    async () => {
      const [story] = await listOwnStories()
      await adopt(story)
      return () => isAdopted(story)
    },
  ],
  [
    'a cancelled order',
    'linwan',
    async () => {
      const { data } = await getConsumerApiClient().request('/api/v1/production-orders')
      const { items } = data as { items: { orderId: string; state: string }[] }
      const { orderId = '' } = items.find(({ state }) => state === 'awaiting_payment') ?? {}
      await cancelProductionOrder(orderId, 'buyer_cancelled')
      return async () => (await readProductionOrderStatus(orderId))?.state === 'cancelled'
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
      await pause(copies.lagMs)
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
    'a ticket that was checked in',
    'heqingshan',
    async () => {
      const evening = { kind: 'stage', inSeconds: 600, tickets: 'issued' }
      const { premiereId } = (await phone.ask('POST', '/dev/premieres', evening)) as { premiereId: string }
      const hub = await fetchPremiereHub()
      const tickets = hub.ok ? hub.data.sections.tickets.items : []
      const { ticketId = '' } = tickets.find((ticket) => ticket.premiereId === premiereId) ?? {}
      await submitPremiereCheckIn({ premiereId, ticketId, idempotencyKey: 'check-in-1' })
      return async () => {
        const now = await fetchPremiereTicketRecord({ premiereId, ticketId })
        return now.ok && now.data.state === 'checked_in'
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

/** What no answer shows: a read has to wait for it. */
const HIDDEN_DEEDS: typeof DEEDS = [
  [
    'a comment that nobody has looked for',
    'linwan',
    async () => {
      const body = '看哭了'
      await listComments('r2')
      await postComment({ releaseId: 'r2', kind: 'basic', body })
      return async () => {
        const page = await listComments('r2', { kind: 'basic', rootOnly: true })
        return page.ok && page.data.items.some((comment) => comment.body === body)
      }
    },
  ],
  [
    'the first of two adopted stories',
    'heqingshan',
    async () => {
      const [first, second] = await listOwnStories()
      await adopt(first)
      await adopt(second)
      return () => isAdopted(first)
    },
  ],
]

const ALL_DEEDS = [...DEEDS, ...HIDDEN_DEEDS]

it.each(ALL_DEEDS)('reads %s right after it, from a server that lags behind', async (_name, as, act) => {
  await phone.signInAs(as)
  await phone.ask('PUT', '/dev/faults', { mood: 'lagging' })
  const read = await act()
  expect(await read()).toBe(true)
})

it.each(ALL_DEEDS)('reads %s also when its answer was lost', async (_name, as, act) => {
  await phone.signInAs(as)
  await phone.ask('PUT', '/dev/faults', { mood: 'lagging' })
  await phone.fail({ path: '/api/v1/*', method: 'POST', does: 'drop-answer', times: 1 })
  const read = await act()
  expect(await read()).toBe(true)
})

it.each(DEEDS)('reads %s at once from a server that knows of it', async (_name, as, act) => {
  await phone.signInAs(as)
  await phone.ask('PUT', '/dev/faults', { mood: 'best' })
  const read = await act()
  const atMs = performance.now()
  expect(await read()).toBe(true)
  expect(performance.now() - atMs).toBeLessThan(900)
})
