/*
 * Checks that somebody sees their own change at once, though the server or the connection is at
 * its worst. DEEDS make a change and hand back a reader, which must find it on a server whose
 * reads lag. LOST breaks the connection during the one call that matters, and asks the app's own
 * state or result whether the thing is done. Each row names the sample person who acts, and each
 * test opens a phone of its own.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { copies } from '@/api/own-changes'
import { fetchCastInvitation, listMyCastInvitations, respondToCastInvitation } from '@/features/cast/invitations'
import { createCastReviewClient, INITIAL_CAST_REVIEW } from '@/features/cast/review/review-client'
import { listComments, postComment } from '@/features/consume/comments/comment-service'
import { fetchPublicProfile, invalidateProfileCache } from '@/features/consume/content/public-profile'
import { useStoryInfoPage } from '@/features/create/publishing/story-info/use-story-info-page'
import { fetchPremiereHub } from '@/features/launch/hub/premiere-hub'
import { reservePremiere } from '@/features/launch/tickets/reserve-premiere'
import { deletePromoVideo } from '@/features/promo/uploads/delete-promo-video'
import { useUserProfilePage } from '@/features/social/profile/use-user-profile-page'
import { followUser, unfollowUser } from '@/features/social/relations/follows'
import { useIncomingRequests } from '@/features/social/relations/use-incoming-requests'
import { cancelProductionOrder } from '@/features/wallet/production/production-orders'
import { findSamplePerson } from '../../service/people'
import { neighbourhood } from '../../service/social/neighbourhood'
import { openOwnPhone, type OwnPhone } from '../../tests/support/own-phone'

let phone: OwnPhone
beforeEach(async () => {
  phone = await openOwnPhone('linwan')
})
afterEach(() => {
  // This setting belongs to the module and outlives the phone, so it would slow the next test if
  // it stayed.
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
      // The kind has to be the one that the reader asks for, and without a parent it is a root
      // comment; otherwise the list below would leave it out.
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
        // Without this the profile cache could answer, and the lagging server would not be asked
        // at all.
        invalidateProfileCache(userId)
        const now = await fetchPublicProfile(userId)
        return now.ok && now.data.viewerRelationship?.following === true
      }
      // Following has to be a real change. Whoever is followed already is let go first, or the
      // reader would find true without the new call.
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
      // It begins with no tickets, so one that is found under this id comes from the reservation
      // below.
      const evening = { kind: 'stage', inSeconds: 600, tickets: 'none' }
      const { premiereId: id } = (await phone.ask('POST', '/dev/premieres', evening)) as { premiereId: string }
      // The hub has now been read once without the ticket. The later read has to differ from this
      // one.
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
      // The reader below asks for the same invitation with the same capability, so it sees the
      // state this answer has led to.
      await respondToCastInvitation({ invitationId, capability, action: 'accept', authorizationConfirmed: true })
      return async () => {
        const now = await fetchCastInvitation({ invitationId, capability })
        return now.ok && now.data.invitation.state === 'accepted'
      }
    },
  ],
]

it.each(DEEDS)('reads %s right after it, from a server that lags behind', async (_name, as, act) => {
  // The lag has two sides: this one is set for the app's copies, and the mood below for the
  // server. The mood comes after the sign-in, which therefore isn't part of what lags.
  copies.lagMs = 1000
  await phone.signInAs(as)
  await phone.ask('PUT', '/dev/faults', { mood: 'lagging' })
  const read = await act()
  // Nothing waits between the deed and this read. It can only be true if the app makes up for the
  // lag itself.
  expect(await read()).toBe(true)
})

/** Tells whether the app takes it as done. */
type Told = () => Promise<boolean>

async function openProfile() {
  // Nobody knows them, and they have asked nobody.
  const { userId = '' } = neighbourhood.find(({ bio }) => bio.includes('慢慢认识')) ?? {}
  const { result: page } = phone.open(useUserProfilePage, { userId })
  // The page is handed on only when its relationship is unlocked, so follow and befriend start
  // from a page that has loaded.
  await vi.waitFor(() => expect(page.relation.value.relationshipLocked).toBe(false))
  return page
}

const LOST: readonly [string, as: string, path: string, Told][] = [
  [
    'a story that is handed in',
    'heqingshan',
    '/api/v1/novels/*/submit',
    async () => {
      const { result: page } = phone.open(useStoryInfoPage, { assetId: 'novel-sample-adopted' })
      // The story has to be there before it can be handed in. What counts afterwards is the review
      // state that the page shows, without opening it anew.
      await vi.waitFor(() => expect(page.view.value.loading).toBe(false))
      await page.submit()
      return page.view.value.reviewState === 'reviewing'
    },
  ],
  [
    'an order of a production that is cancelled',
    'linwan',
    '/api/v1/production-orders/*/cancel',
    () => cancelProductionOrder('production-awaiting', 'buyer_cancelled'),
  ],
  [
    'somebody who is followed',
    'linwan',
    '/api/v1/relationships/follow',
    async () => {
      const page = await openProfile()
      await page.follow()
      return page.relation.value.followed
    },
  ],
  [
    'somebody who is asked to be friends',
    'linwan',
    '/api/v1/friend-requests',
    async () => {
      const page = await openProfile()
      await page.befriend()
      return page.relation.value.friendRequested
    },
  ],
  [
    'a friend who is accepted',
    'linwan',
    '/api/v1/friend-requests/accept',
    async () => {
      const { result: page } = phone.open(() => useIncomingRequests({ samples: [], failedText: '' }))
      // The list must hold something first. On an empty one the check below would be true with
      // nobody accepted.
      await vi.waitFor(() => expect(page.view.value.items).not.toEqual([]))
      const [request] = page.view.value.items
      if (request) await page.accept(request)
      // The accepted request has to be gone from the list. If it was the only one, the list is
      // empty, and every gives true for that as well.
      return page.view.value.items.every(({ requestId }) => requestId !== request?.requestId)
    },
  ],
  [
    'a promo video that is deleted',
    'heqingshan',
    '/api/v1/promo-videos/*',
    async () => (await deletePromoVideo('film-promo-sample-delivered')).ok,
  ],
  [
    'a role that is reviewed',
    'linwan',
    '/api/v1/promo-videos/*/cast-invitations/*/review',
    async () => {
      // The client keeps no state that can be read here; it hands over each new one, and the
      // latest replaces the last.
      let state = INITIAL_CAST_REVIEW
      const ids = { assetId: 'asset-promo-bookshop', invitationId: 'invite-bookshop-photo' }
      const review = createCastReviewClient({ ...ids, changed: (next) => (state = next) })
      await review.load()
      // The order matters: load brings the preview and its token, previewReady reports that token
      // back, and only then is the review submitted.
      review.previewReady(state.preview?.token ?? '')
      await review.submit('accept')
      return state.item?.creatorReviewState === 'accepted'
    },
  ],
]

it.each(LOST)('tells %s as done though the connection broke while the server was at work', async (_, as, path, act) => {
  await phone.signInAs(as)
  // Only one call is broken, and only after the sign-in. Whatever the app sends next to find out
  // or to try again gets through.
  await phone.fail({ path, does: 'drop-early', times: 1 })
  expect(await act()).toBe(true)
})
