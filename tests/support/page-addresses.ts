import { withQuery, type QueryRecord } from '@/lib/query'
import { PAGE_TABLE } from '@/lib/routes/page-table'

/** Gives an id of the first entry in a list of the back end that has all of this. */
export type FindId = (list: string, idName: string, has?: Record<string, unknown>) => Promise<string>

const SCENES = ['room', 'theater', 'creator-ready', 'pre-ad', 'live', 'live-creator', 'credits', 'curtain-call']
const PREMIERE_PAGES = [
  ...SCENES.map((scene) => `launch/conference-${scene}`),
  ...['launch/premiere-drama-detail', 'launch/my-launch-invite-watch', 'launch/launch-invite-settings'],
  ...['h5/premiere-live-share', 'me/my-launch-detail'],
]

/** Pages of what somebody bought, earned and complained about. */
export async function readOrderAddresses(findId: FindId): Promise<string[]> {
  const withdrawal = { id: await findId('withdrawals', 'withdrawalId') }
  const production = await findId('production-orders', 'orderId')
  return Object.entries({
    'me/withdraw-success': withdrawal,
    'me/withdraw-record-detail': withdrawal,
    'me/pro-production-success': { orderId: production },
    'me/production-order-detail': { id: production },
    'me/hot-promo-order-detail': { id: await findId('promotion-orders', 'orderId') },
    'me/sponsorship-order-detail': { id: await findId('promo-sponsorships', 'orderId') },
    'me/points-success': { orderId: await findId('point-orders', 'orderId') },
    'me/support-ticket-detail': { ticketId: await findId('support/tickets/mine', 'ticketId') },
  }).map(addressOf)
}

/** Pages of what there is to watch and read, and of what somebody wrote, filmed and was asked to act in. */
export async function readWorkAddresses(findId: FindId, endedPremiereId: string): Promise<string[]> {
  const drama = { releaseId: await findId('feed', 'releaseId') }
  const novel = { releaseId: await findId('feed?content_kind=novel', 'releaseId') }
  const person = { userId: await findId('friend-requests', 'userId', { state: 'accepted' }) }
  const written = await findId('creator/mine-stories', 'assetId', { reviewState: 'published' })
  const draft = await findId('creator/mine-stories', 'assetId', { reviewState: 'unsubmitted' })
  const version = await findId('creator/mine-stories', 'versionId', { reviewState: 'published' })
  const film = { assetId: await findId('creator/promo-summaries', 'assetId', { vodState: 'ready' }) }
  const ownDrama = { dramaId: await findId('dramas', 'assetId') }
  const premiere = { premiereId: await findId('premieres', 'premiereId', { state: 'scheduled' }) }
  const interview = { interviewId: await findId('interviews', 'interviewId') }
  const part = async (creatorReviewState: string) => {
    const has = { state: 'accepted', creatorReviewState }
    return { invitationId: await findId('cast-invitations/mine', 'invitationId', has) }
  }
  return Object.entries({
    ...Object.fromEntries(PREMIERE_PAGES.map((page) => [page, premiere])),
    'launch/conference-premiere-poster': { premiereId: endedPremiereId },
    'launch/conference-report': { premiereId: endedPremiereId },
    'consume/drama-detail': drama,
    'consume/player': drama,
    'consume/video-detail': drama,
    'consume/creator-list': drama,
    'consume/cast-list': drama,
    'consume/reviews-list': drama,
    'h5/share-page': drama,
    'h5/share-landing': drama,
    'social/watch-together': drama,
    'consume/novel-detail': novel,
    'consume/novel-reader': novel,
    'consume/novel-directory': novel,
    'consume/novel-read-content': novel,
    'consume/reader': novel,
    'consume/promo-video-detail': { releaseId: 'promo-village' },
    'consume/tag-collection': { tag: '都市' },
    'consume/author-profile': person,
    'consume/user-profile': person,
    'social/user-profile-qr': person,
    'social/chat-thread': { conversationId: await findId('conversations', 'conversationId') },
    'social/message-system-detail': { notificationId: await findId('notifications', 'notificationId') },
    'social/message-following-detail': {
      notificationId: await findId('notifications', 'notificationId', { kind: 'interaction' }),
    },
    'create/work-progress': { novelId: written },
    'create/manuscript': { releaseId: await findId('creator/mine-stories', 'releaseId', { reviewState: 'published' }) },
    'create/story-info-editor': { assetId: draft },
    'create/novel-editor': { novelId: draft },
    'create/outline': { storyId: 'sample-new' },
    'create/outline-generated': { visualSeed: 1 },
    'create/interview': interview,
    'create/invite-manage': interview,
    'create/interview-summary': interview,
    'h5/h5-invite': interview,
    'h5/h5-accept': { inviteId: 'invite-open' },
    'h5/h5-chat': { inviteId: 'invite-open' },
    'trailer/promo-creation': { workId: written },
    'trailer/trailer-generating': film,
    'trailer/trailer-done': film,
    'trailer/trailer-share': film,
    'trailer/promo-share-center': film,
    'cast/role-invite': film,
    'cast/cast-role-select': film,
    'cast/role-versions': film,
    'cast/cast-accept': { visualSeed: 1 },
    'cast/cast-upload': { visualSeed: 1 },
    'cast/cast-complete': { visualSeed: 1 },
    'cast/cast-review': { assetId: 'asset-promo-village', invitationId: 'invite-village-voice' },
    'cast/cast-confirmed-detail': await part('accepted'),
    'me/cast-reupload-detail': await part('reupload_requested'),
    'me/cast-pending-detail': await part('pending'),
    'me/cast-rejected-detail': await part('declined'),
    'me/privacy-my-cast-detail': await part('accepted'),
    'me/privacy-my-interview-detail': { interviewId: await findId('privacy/authorizations/interviews', 'interviewId') },
    'me/help-faq-detail': { faqId: await findId('support/faqs', 'faqId') },
    'me/pro-production-purchase': { sourceVersionId: version },
    'me/drama-publish-detail': ownDrama,
    'me/drama-publish-editor': ownDrama,
    'me/drama-asset-detail': { novelId: written },
    'launch/conference-apply': { dramaId: 'finished-well-water-asset' },
    'launch/launch-apply': { dramaId: 'finished-well-water-asset' },
  }).map(addressOf)
}

const addressOf = ([page, query]: [string, QueryRecord]): string => withQuery(`/pages/${page}`, query)

export const routeOf = (address: string): string => address.slice(1).split('?')[0] ?? ''

/** Every page that nobody needs an id for, but for the one that is a part of the home page. */
export function restOfPages(addresses: readonly string[]): string[] {
  const named = new Set([...addresses.map(routeOf), 'pages/consume/home-ad-carrier'])
  return Object.keys(PAGE_TABLE).flatMap((route) => (named.has(route) ? [] : `/${route}`))
}
