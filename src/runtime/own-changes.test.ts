import { afterEach, beforeEach, expect, it } from 'vitest'
import { getConsumerApiClient } from '@/api/consumer-auth'
import { copies } from '@/api/own-changes'
import { createCommentSender } from '@/features/consume/comments/comment-sender'
import { listComments } from '@/features/consume/comments/comment-service'
import { fetchPublicProfile, invalidateProfileCache } from '@/features/consume/content/public-profile'
import { createStoryInboxApi } from '@/features/create/stories/inbox/story-inbox-api'
import { fetchPremiereHub } from '@/features/launch/hub/premiere-hub'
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

/** Does something, and gives how what it has changed is read. */
type Deed = () => Promise<() => Promise<boolean>>

const DEEDS: readonly [string, Deed][] = [
  [
    'a comment',
    async () => {
      const comment = { releaseId: 'r1', kind: 'basic', body: '好看' } as const
      // The samples are made when somebody looks.
      await listComments('r1')
      const sent = await createCommentSender()(comment)
      return async () => {
        const page = await listComments('r1', { kind: 'basic', rootOnly: true })
        return page.ok && sent.ok && page.data.items.some(({ commentId }) => commentId === sent.commentId)
      }
    },
  ],
  [
    'an adopted story',
    async () => {
      await phone.signInAs('heqingshan')
      const api = createStoryInboxApi()
      const inbox = await api.getInbox()
      const story =
        inbox.ok && inbox.data.items.find((one) => one.kind === 'story' && one.confirmationState !== 'confirmed')
      if (!story || story.kind !== 'story') throw new Error('There is no story to adopt')
      const { assetId, draftSequence: expectedDraftSequence } = story
      await api.confirm({ assetId, expectedDraftSequence })
      return async () => {
        const now = await api.getConfirmation(assetId)
        return now.ok && now.data.state === 'confirmed'
      }
    },
  ],
  [
    'a cancelled order',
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
]

it.each(DEEDS)('reads %s right after it, from a server that lags behind', async (_name, act) => {
  await phone.ask('PUT', '/dev/faults', { mood: 'lagging' })
  const read = await act()
  expect(await read()).toBe(true)
})

it.each(DEEDS)('reads %s at once from a server that knows of it', async (_name, act) => {
  const read = await act()
  const atMs = performance.now()
  expect(await read()).toBe(true)
  expect(performance.now() - atMs).toBeLessThan(900)
})
