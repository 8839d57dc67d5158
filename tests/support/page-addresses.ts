/*
 * Works out at which addresses the app's pages can be opened, and what should be seen there. The
 * readers look up ids in the back end's lists, or make what they need, and turn a table of pages
 * and queries into addresses. Those addresses then go to restOfPages, which adds the routes that
 * none of them covers, without a query. For any address, expectationOf tells the routes at which
 * it may end and the words of a refusal, from the two tables at the top.
 */
import { randomUUID } from 'node:crypto'
import { withQuery, type QueryRecord } from '@/lib/query'
import { PAGE_ROUTES } from '@/lib/routes/page-routes'

/** Asks the back end as somebody who is signed in on another phone. */
export interface OtherPhone {
  /** Gives an id of the first entry in a list that has all of this. */
  findId(list: string, idName: string, has?: Record<string, unknown>): Promise<string>
  read(path: string): Promise<unknown>
  /** Makes something, and gives the answer. */
  make(path: string, order?: object): Promise<Record<string, string>>
}

/** Where pages lead that have another one do their work. The others stay. */
const LEADS_TO: Record<string, string> = {
  'consume/home': 'auth/ai-consent me/legal-consent _preview/video-player-probe',
  'me/mine-home': 'me/my-dramas _preview/owned-drama-detail-preview _preview/promo-publication-preview',
  'create/create-entry': 'create/novel-generating',
  'auth/login': 'auth/register auth/register-success',
  'consume/user-profile': 'consume/author-profile',
  'consume/novel-read-content': 'consume/novel-directory consume/reader',
  'consume/novel-detail': 'consume/novel-reader',
  'consume/player': 'consume/video-detail',
  'consume/drama-detail': 'h5/share-page h5/share-landing',
  // In a browser it stays.
  'h5/share-page': 'h5/share-page h5/share-landing',
  'create/story-info-editor': 'create/novel-editor',
  'create/my-stories': 'create/outlines',
  'launch/conference-apply': 'launch/launch-apply',
  'launch/conference-lobby': 'launch/conference-check-in',
  'launch/conference-room':
    'launch/conference-theater launch/conference-creator-ready launch/conference-pre-ad launch/conference-live ' +
    'launch/conference-live-creator launch/conference-credits launch/conference-curtain-call',
  'me/change-phone-verify': 'me/change-phone-new',
  'me/my-orders': 'me/gift-order-detail',
  'me/withdraw-apply': 'me/withdraw',
  'social/add-friend': 'social/add-friend-friends',
  'social/add-friend-sent-requests': 'social/sent-friend-requests',
  'consume/search': 'consume/tag-collection',
  'trailer/promo-creation':
    'cast/starring-select cast/starring-auth cast/starring-preview trailer/photo-auth trailer/trailer-settings ' +
    'trailer/trailer-story-assets trailer/trailer-templates',
}

/** What some pages say when they are opened by their address alone. */
const REFUSALS: Record<string, string> = {
  // They have nothing to show yet.
  'consume/cast-list': '演员资料暂不可用',
  'cast/cast-applications': '参演申请暂不可用',
  'me/privacy-my-cast-detail': '功能升级中',
  // They go on with what was done on the page before, and that page alone can hand it to them.
  'launch/watch-reserve-success': '缺少本次确认回执',
  'launch/support-help-success': '缺少本次确认回执',
  'launch/support-success': '缺少本次确认回执',
  'cast/cast-complete': '尚未 finalize',
  'create/novel-title-edit': '编辑会话已失效',
  'create/novel-author-edit': '编辑会话已失效',
  'social/scan-user-result': '扫码结果已失效',
  'me/change-phone-success': '缺少本次真实换绑回执',
  'me/password-success': '缺少本次真实密码重置回执',
  'me/help-feedback-success': '缺少本次真实工单回执',
  // Released builds have no tools for developers, and these say so.
  'debug/premiere-v3-lab': 'V3 Lab 仅用于开发调试',
  '_preview/video-player-probe': '播放器诊断仅在 debug 构建开放',
  'common/not-found': '页面不存在',
}

/**
 * Each is the end of a page's name: pre-ad stands for launch/conference-pre-ad. All but room lead
 * to launch/conference-room in the table above, so a new scene needs an entry there too if the
 * room shows it.
 */
const SCENES = ['room', 'theater', 'creator-ready', 'pre-ad', 'live', 'live-creator', 'credits', 'curtain-call']
/**
 * These pages take the same query, the id of a scheduled premiere: eight scenes and five others.
 */
const PREMIERE_PAGES = [
  ...SCENES.map((scene) => `launch/conference-${scene}`),
  'launch/premiere-drama-detail',
  'launch/my-launch-invite-watch',
  'launch/launch-invite-settings',
  'h5/premiere-live-share',
  'me/my-launch-detail',
]

/** Pages of what somebody bought, earned, complained about and has a ticket for. */
export async function readOrderAddresses({ findId }: OtherPhone): Promise<string[]> {
  const withdrawal = { id: await findId('withdrawals', 'withdrawalId') }
  // Kept as a bare id, since the two pages that need it call it by different names, orderId and
  // id.
  const production = await findId('production-orders', 'orderId')
  const ticketId = await findId('premiere-hub', 'ticketId')
  // The ticket is looked up first, and the premiere then in the entry with that very ticket.
  // Looked up apart from it, the first premiere of the list could be one that this ticket isn't
  // for.
  const ticket = { premiereId: await findId('premiere-hub', 'premiereId', { ticketId }), ticketId }
  return addressesOf({
    'launch/conference-lobby': ticket,
    'launch/conference-check-in': ticket,
    'me/withdraw-success': withdrawal,
    'me/withdraw-record-detail': withdrawal,
    'me/pro-production-success': { orderId: production },
    'me/production-order-detail': { id: production },
    'me/hot-promo-order-detail': { id: await findId('promotion-orders', 'orderId') },
    'me/sponsorship-order-detail': { id: await findId('promo-sponsorships', 'orderId') },
    'me/points-success': { orderId: await findId('point-orders', 'orderId') },
    'me/support-ticket-detail': { ticketId: await findId('support/tickets/mine', 'ticketId') },
  })
}

/** Pages of what there is to watch and read, and of what somebody wrote, filmed and was asked to act in. */
export async function readWorkAddresses({ findId }: OtherPhone, endedPremiereId: string): Promise<string[]> {
  // The name of each key is the name of the parameter in the address, so one object can serve
  // every page that reads the same parameter.
  const drama = { releaseId: await findId('feed', 'releaseId') }
  // A list may bring its own query, which narrows it before the first entry is taken.
  const novel = { releaseId: await findId('feed?content_kind=novel', 'releaseId') }
  const person = { userId: await findId('friend-requests', 'userId', { state: 'accepted' }) }
  // Written and draft come from the same list and differ only in their review state. Pages about
  // progress and trailers get the published story, the editors the unsubmitted one.
  const written = await findId('creator/mine-stories', 'assetId', { reviewState: 'published' })
  const draft = await findId('creator/mine-stories', 'assetId', { reviewState: 'unsubmitted' })
  // The same list and condition as for the written story, but another id of it, which the purchase
  // page wants.
  const version = await findId('creator/mine-stories', 'versionId', { reviewState: 'published' })
  const film = { assetId: await findId('creator/promo-summaries', 'assetId', { vodState: 'ready' }) }
  const ownDrama = { dramaId: await findId('dramas', 'assetId') }
  // This premiere is still to come. The poster and the report get the ended one, which the caller
  // has to supply.
  const premiere = { premiereId: await findId('premieres', 'premiereId', { state: 'scheduled' }) }
  const interview = { interviewId: await findId('interviews', 'interviewId') }
  // The actor has accepted in each case, and only the creator's review differs. With pending, it
  // looks for an accepted invitation whose review is pending, and gives its invitationId as a
  // query.
  const part = async (creatorReviewState: string) => {
    const has = { state: 'accepted', creatorReviewState }
    return { invitationId: await findId('cast-invitations/mine', 'invitationId', has) }
  }
  // The premiere pages are spread first, so a page written out below would win over them if it had
  // the same name. The lookups inside the table run one after another, in the order in which they
  // stand.
  return addressesOf({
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
    'create/outline-generated': { ids: 'outline-sample-new' },
    'create/novel-generating': { storyId: 'sample-new' },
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
    'cast/cast-role-select': { ...film, roleId: '摆渡人', role: '摆渡人' },
    'cast/role-versions': film,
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
  })
}

/** Pages that open with a link or an invitation of somebody else. */
export async function readInvitationAddresses({ findId, make }: OtherPhone): Promise<string[]> {
  // Here the status is part of the list's query, where other lookups compare a field of the
  // entries.
  const premiereId = await findId('premieres?status=scheduled', 'premiereId')
  // The signature comes as a token, but the pages read it as sig, hence the new name. It is made
  // for this premiere, so the two must go into an address together.
  const { token: sig } = await make(`premieres/${premiereId}/signatures`)
  // The party is made anew for the first release of the feed, so there is a room to enter whatever
  // the lists hold.
  const { partyId } = await make('watch-parties', { releaseId: await findId('feed', 'releaseId') })
  // The invitation and its capability end in the same name and belong together: new gives
  // invite-bookshop-new for accepting, and accepted gives invite-bookshop-accepted for uploading.
  const casting = (name: string) => ({
    invitationId: `invite-bookshop-${name}`,
    capability: `sample-capability-asset-promo-bookshop-${name}`,
  })
  return addressesOf({
    'launch/launch-watch-reserve-h5': { premiereId, sig },
    'launch/support-h5': { premiereId, sig },
    'launch/support-failed': { premiereId: await findId('premieres?status=cancelled', 'premiereId') },
    'social/watch-room': { partyId },
    'cast/cast-accept': casting('new'),
    'cast/cast-upload': casting('accepted'),
    'h5/h5-complete': await answerInterview(await findId('interviews', 'interviewId', { state: 'open' }), make),
  })
}

/** Gives what the page after an answer is asked to check. */
async function answerInterview(id: string, make: OtherPhone['make']): Promise<QueryRecord> {
  // 3,600,000 milliseconds are one hour, so the invitation outlasts the steps below.
  const expiresAt = new Date(Date.now() + 3_600_000).toISOString()
  // Renamed, because the exchange in the next step also answers with an invitationId. This one
  // serves only to build that step's path.
  const { invitationId: inviteId } = await make(`interviews/${id}/invites`, { expiresAt })
  // The exchange turns the invitation into a token, which goes along with the answer as its
  // capability. Without this step there would be nothing to send there.
  const { invitationId, interviewId, token: capability } = await make(`interview-invites/${inviteId}/exchange`)
  const [clientRequestId, text] = [randomUUID(), '外婆说，那把伞比我大。']
  // What both the answer and the page after it name. Sharing it keeps the page from asking about
  // another question than the one answered.
  const asked = { invitationId, interviewId, questionId: 'question-1' }
  const answer = { ...asked, clientRequestId, text, authorizationConfirmed: true, capability }
  const { answerId } = await make('invites/interviews/answers', answer)
  // The id made here for the request is called requestId in the address. The text and the
  // capability stay out of it.
  return { ...asked, requestId: clientRequestId, answerId }
}

/**
 * One address for each key: me/points-success becomes /pages/me/points-success with its orderId as
 * the query. A page can stand only once in a table.
 */
const addressesOf = (queries: Record<string, QueryRecord>): string[] =>
  Object.entries(queries).map(([page, query]) => withQuery(`/pages/${page}`, query))

/**
 * Drops the leading slash and the query: /pages/consume/player?releaseId=r1 gives
 * pages/consume/player, the form in which PAGE_ROUTES has its entries.
 */
const routeOf = (address: string): string => address.slice(1).split('?')[0] ?? ''

/** What is to be seen at an address: on which of these pages, and with which words, if it refuses. */
export function expectationOf(address: string): { routes: string[]; refusal?: string } {
  const page = routeOf(address).slice('pages/'.length)
  // Reads the table backwards, from the page asked for to those that do its work. Splitting
  // compares whole names, as launch/conference-live is also the beginning of
  // launch/conference-live-creator.
  const others = Object.keys(LEADS_TO).filter((other) => LEADS_TO[other]?.split(' ').includes(page))
  // me/withdraw gives only me/withdraw-apply. h5/share-landing gives both consume/drama-detail and
  // h5/share-page, and either is right. A page that leads nowhere is expected to show itself.
  const pages = others.length > 0 ? others : [page]
  // The words belong to the page asked for, even if another one shows them:
  // _preview/video-player-probe is expected at consume/home, with its own refusal. Without an
  // entry the refusal is undefined.
  return { routes: pages.map((one) => `pages/${one}`), refusal: REFUSALS[page] }
}

/** Every page that nobody needs an id for, but for the one that is a part of the home page. */
export function restOfPages(addresses: readonly string[]): string[] {
  // Pass the addresses of all the readers together. A page whose address is left out would come
  // back below without the ids it needs. Several addresses of one page count once, since their
  // queries are cut off.
  const named = new Set([...addresses.map(routeOf), 'pages/consume/home-ad-carrier'])
  // An empty array drops a route, so choosing and adding the leading slash happen in one pass, and
  // the order of PAGE_ROUTES is kept.
  return PAGE_ROUTES.flatMap((route) => (named.has(route) ? [] : `/${route}`))
}
