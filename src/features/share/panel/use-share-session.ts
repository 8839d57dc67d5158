/*
 * Holds the reactive state of a share panel and derives the link, its kind label and the payload
 * from it. begin() resets that state and raises a counter; the loaders then fill in owner, public
 * id and card content, each checking through capture() that the counter still stands before it
 * writes. The derived values follow whatever has arrived, so they can be read before any load
 * ends. Recorders go by the account scope instead of the counter, so a hidden panel doesn't stop
 * them.
 */
import { computed, onScopeDispose, reactive } from 'vue'
import { captureConsumerScope } from '@/api/service-runtime'
import { getAccountState } from '@/features/account/account-state'
import { hasConsumerSession } from '@/features/account/session-guard'
import { withInviteParam } from '@/features/referral/invite-param'
import { createConversationClientMessageId } from '@/features/social/inbox/client-message-id'
import { settleWithin } from '@/lib/settle-within'
import { titleInMarks } from '@/lib/work-title'
import { showToast } from '@/platform/messages'
import { clampShareText, PROMO_SHARE_CAPTION } from '../share-caption'
import { resolveShareContent, type ShareCardContent } from '../share-card-content'
import { shareConnections } from '../share-connections'
import type { ShareKindLabel } from '../share-kinds'
import { buildShareLink, SHARE_LINK_LABELS } from '../share-link'
import { queueStoryShareAction, type StoryShareAction } from '../story-share-actions'
import type { NativeShareProps } from './native-share-types'
import { readPublicUserId } from './read-public-user-id'

export type ShareSession = ReturnType<typeof useShareSession>

const OWNER_TIMEOUT_MS = 10_000

/**
 * Only an owner that is unknown in this sense makes loadOwner ask the service.
 */
export const isUnknownOwner = (userId: string): boolean => userId === '' || userId.startsWith('anon:')

/**
 * One opening of the share panel: who shares, whose work it is, and the link with the sharer's invitation. A new one
 * begins with every change of the link; what still arrives for an earlier one is dropped.
 */
export function useShareSession(props: NativeShareProps, close: () => void) {
  const account = getAccountState()
  const state = reactive({
    isSignedIn: hasConsumerSession(),
    accountId: account.getAccountId() ?? '',
    ownerId: '',
    isOwnerConfirmed: true,
    isOwnWork: false,
    publicUserId: '',
    isLoadingPublicId: false,
    /** The title that the user has typed. */
    caption: '',
    /** What can't be shown now is none: its words would go out with the link. */
    content: undefined as ShareCardContent | undefined,
  })
  // Raised by begin() and when the scope ends. A load that captured 3 and finds 4 drops its
  // answer.
  let generation = 0
  // The latest content request under way, shared by callers that don't ask for a fresh one.
  let contentRequest: Promise<ShareCardContent> | undefined

  const inviteLink = computed(() => withInviteParam(props.shareUrl, state.publicUserId))
  const target = computed(() => buildShareLink(inviteLink.value))
  // Built with an empty id instead of the sharer's, so it doesn't change when the public id
  // arrives; "" when no link can be built.
  const plainLink = computed(() => buildShareLink(withInviteParam(props.shareUrl, ''))?.url ?? '')
  const isCastInvitation = computed(() => props.shareUrl.includes('/pages/cast/cast-accept?'))
  const isTracking = computed(() => Boolean(props.trackStoryShares || props.trackDramaShares))
  // A label from the props wins, then the address of a cast invitation, then the kind of the link.
  // Only 'release' leaves the choice to the loaded content, so there the label can change from 作品
  // once the content is in.
  const kindLabel = computed((): ShareKindLabel => {
    if (props.kindLabel) return props.kindLabel
    if (isCastInvitation.value) return '参演邀请'
    const kind = target.value?.kind ?? 'release'
    return kind === 'release' ? (state.content?.kindLabel ?? '作品') : SHARE_LINK_LABELS[kind]
  })
  const payload = computed(() => {
    // The name is cut before marks and suffix are added: 雨夜 becomes 《雨夜》首映礼直播 for a live premiere,
    // and a long name can make the default title longer than the limit.
    const name = clampShareText(props.title)
    const defaultTitle = target.value?.kind === 'premiere_live' ? `${titleInMarks(name)}首映礼直播` : name
    const title = state.caption || defaultTitle
    const isPromo = kindLabel.value === '宣发视频'
    // Each step uses || and not ??, so that a subtitle of mere spaces, trimmed to "", falls
    // through to the description and then to the title.
    const summary = isPromo ? PROMO_SHARE_CAPTION : props.subtitle?.trim() || state.content?.description || title
    return { title, summary, href: inviteLink.value }
  })

  /** Whose sharing it is: the account, its session and the service. "" while nobody is signed in. */
  function readScope(): string {
    const accountId = account.getAccountId()
    if (account.getMode() !== 'authenticated' || !accountId) return ''
    const { origin, generation: serviceGeneration } = captureConsumerScope()
    // JSON keeps the four parts apart, so two scopes are equal only when each part is.
    return JSON.stringify([accountId, account.getSessionGeneration(), origin, serviceGeneration])
  }

  // Notes the counter now and gives back the check to make after a wait. Call it before the await:
  // called later, it would note the newer counter and let an old answer through. The check also
  // fails once the panel is hidden or the session has ended.
  function capture(): () => boolean {
    const captured = generation
    return () => props.visible && state.isSignedIn && hasConsumerSession() && captured === generation
  }

  /** Every action asks again: the session may have ended while the panel was open. */
  function checkSignedIn(): boolean {
    state.isSignedIn = hasConsumerSession()
    return state.isSignedIn
  }

  function begin(): void {
    generation += 1
    contentRequest = undefined
    const ownerId = props.ownerUserId ?? ''
    // Must be set before the comparison below, which reads it from the state.
    state.accountId = account.getAccountId() ?? ''
    // An empty owner matches nobody. Without the first test "" would equal the "" of a missing
    // account, and the work would count as one's own.
    const isOwnWork = ownerId !== '' && ownerId === state.accountId
    Object.assign(state, { caption: '', content: undefined, publicUserId: '', isLoadingPublicId: false })
    Object.assign(state, { ownerId, isOwnWork, isOwnerConfirmed: true })
    checkSignedIn()
  }

  async function loadOwner(): Promise<void> {
    const { fetchRelease } = shareConnections
    if (!props.releaseId || !isUnknownOwner(state.ownerId) || !fetchRelease) return
    state.isOwnerConfirmed = false
    const isCurrent = capture()
    const request = fetchRelease(props.releaseId, props.capabilityToken)
    // A timeout and a refusal both become undefined, so one branch below handles them.
    const card = await settleWithin(request, OWNER_TIMEOUT_MS, () => new Error('timeout')).catch(() => undefined)
    // Comes before the failure branch, so that a late failure neither shows its message nor closes
    // a panel that was opened since.
    if (!isCurrent()) return
    if (!card) {
      showToast({ text: '分享信息暂不可用，请重试' })
      return close()
    }
    state.ownerId = card.ownerUserId ?? ''
    // The service's own answer is enough; equal ids are the second way, again with "" ruled out.
    state.isOwnWork = card.isOwn || (state.ownerId !== '' && state.ownerId === state.accountId)
    state.isOwnerConfirmed = true
  }

  /** Without it the link is shared all the same, and nobody is rewarded. */
  async function loadPublicId(): Promise<void> {
    if (!state.accountId) return
    const isCurrent = capture()
    const { accountId } = state
    state.isLoadingPublicId = true
    const publicUserId = await readPublicUserId(accountId)
    // Leaves the loading flag alone as well: begin() has reset it, and a newer load may have set
    // it again.
    if (!isCurrent()) return
    state.publicUserId = publicUserId
    state.isLoadingPublicId = false
  }

  /** `isFresh` asks again, also when there is something to show. */
  function loadContent(isFresh = false): Promise<ShareCardContent> | undefined {
    if (!target.value) return undefined
    // What is already shown comes first, then a request under way, and only then a new request. A
    // fresh call passes by both.
    if (!isFresh && state.content) return Promise.resolve(state.content)
    if (!isFresh && contentRequest) return contentRequest
    const isCurrent = capture()
    const request = resolveShareContent(target.value, isFresh)
    contentRequest = request
    void request.then((content) => {
      // Unavailable content is stored as none, but the caller still receives it through the
      // returned promise.
      if (isCurrent()) state.content = content.available ? content : undefined
      // Only the registered request clears the slot. If a fresh request B has replaced A, the end
      // of A leaves B there for others to share.
      if (contentRequest === request) contentRequest = undefined
    })
    return request
  }

  /** "" when this share isn't counted. */
  function createActionId(): string {
    if (!isTracking.value || !props.releaseId || !props.shareUrl.trim()) return ''
    return createConversationClientMessageId({ conversationId: 'story-share' })
  }

  function createRecorder(): (action: StoryShareAction) => void {
    // Release and token are taken when the recorder is made, so a later change of the props
    // doesn't move an action to another work.
    const { releaseId = '', capabilityToken = '' } = props
    const scope = readScope()
    return (action) => {
      // The scope is read again for each action, and one recorded after a change of account is
      // dropped. The first test is needed because "" equals "" while nobody is signed in.
      if (scope && scope === readScope() && action.actionId) queueStoryShareAction(releaseId, capabilityToken, action)
    }
  }

  // Makes the checks of all pending loads fail, so nothing is written after the scope has ended.
  onScopeDispose(() => void (generation += 1))

  return {
    state,
    inviteLink,
    target,
    plainLink,
    kindLabel,
    payload,
    isCastInvitation,
    isTracking,
    readScope,
    capture,
    checkSignedIn,
    begin,
    loadOwner,
    loadPublicId,
    loadContent,
    createActionId,
    createRecorder,
  }
}
