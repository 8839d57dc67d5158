/*
 * Runs the page on which somebody accepts or declines a role. Loading resets the page from its
 * link, fetches the invitation and turns the decision into what the template reads from one
 * reactive object: a notice, a standing, or the wish for material or a sign-in. Answering sends
 * the choice, applies the decision to the acceptance record and ends in a notice. The link, the
 * record and a counter of reads are shared by all these steps, and the counter keeps a late answer
 * from overwriting a newer one. A change of visitor and material handed over by the upload page
 * update the same object.
 */
import { shallowReactive, watch } from 'vue'
import { hasConsumerSession, navigateToLogin } from '@/features/account/session-guard'
import { tellFailure } from '@/features/account/tell-failure'
import { useVisitor } from '@/features/account/use-visitor'
import { chineseTextOr } from '@/lib/chinese-text'
import { currentRouteForRedirect } from '@/lib/routes/login-redirect'
import { readNetworkType } from '@/platform/network'
import { goUp, onLoad, openPage, usePage } from '@/platform/page-host'
import { castLinkQuery, readCastLink, UNREAD_WORK, workOf, type CastLink, type CastStatus } from '../cast-link'
import type { CastDecision, CastInvitationDetail } from '../invitation-detail'
import { fetchCastInvitation, respondToCastInvitation } from '../invitations'
import { castSubmissionHandoff, MATERIAL_RECEIVED } from '../material/submission'
import { ACCEPT_TEXTS, SAMPLE_ACCEPT_TEXTS, type CastStanding } from './accept-texts'
import {
  applyCastDecision,
  CAST_DECISION_MESSAGES,
  createCastAcceptanceState,
  type CastAcceptanceState,
} from './acceptance-state'

const ACCEPTED: CastStatus = { text: '已接受邀请，请继续上传素材', kind: 'info' }

/**
 * Spread over the state before anything new is shown, so that no notice or standing of an earlier
 * answer survives.
 */
const UNANSWERED = { notice: null, isMaterialWanted: false, isSignInWanted: false, standing: null }

/** After an acceptance, and after the author has asked for another photo. */
const isMaterialWanted = ({ state, creatorReviewState, mediaId }: CastInvitationDetail): boolean =>
  state === 'accepted' &&
  (creatorReviewState === 'reupload_requested' || ((creatorReviewState ?? 'pending') === 'pending' && !mediaId))

const IN_REVIEW: CastStanding = { status: '待审核', text: '资料已提交，等待作者审核。', tone: 'warning' }

/** Guests without an account hear only here what the author has decided, and whether their answer has arrived. */
function standingOf({ state, creatorReviewState, mediaId, reviewReason }: CastInvitationDetail): CastStanding | null {
  if (state === 'rejected') return { status: '已婉拒', text: '你已婉拒参演该角色', tone: 'neutral' }
  if (state !== 'accepted') return null
  // A missing reason and an empty one both give way to the standard text.
  if (creatorReviewState === 'reupload_requested') {
    return { status: '需重传', text: reviewReason || '作者要求补充参演资料', tone: 'warning' }
  }
  if (creatorReviewState === 'accepted') return { status: '资料已通过', text: '作者已审核通过', tone: 'success' }
  if (creatorReviewState === 'declined') {
    return { status: '未通过审核', text: reviewReason || '参演资料未通过作者审核', tone: 'neutral' }
  }
  // Reached when the review is open, absent or of a kind not handled above. Without media there is
  // nothing to review yet, so the result is null.
  return mediaId ? IN_REVIEW : null
}

const messageOf = (decision: CastDecision): string => ('message' in decision && decision.message) || ''

/** Codes and other languages are for engineers. */
function inChinese(decision: CastDecision): CastDecision {
  const message = messageOf(decision)
  // Pending and accepted have no entry in the fallback texts. A decision without a message passes
  // unchanged, and applyCastDecision then supplies the text.
  if (!message || decision.kind === 'accepted' || decision.kind === 'pending') return decision
  return { ...decision, message: chineseTextOr(message, CAST_DECISION_MESSAGES[decision.kind]) }
}

/** The page that the link of an invitation opens. Call it in the page's setup. */
export function useCastAcceptPage() {
  const page = usePage()
  // Only the top-level fields are tracked. Replace the notice, the context or the work as a whole:
  // changing a field inside one of them doesn't update the page.
  const state = shallowReactive({
    context: ACCEPT_TEXTS,
    work: UNREAD_WORK,
    notice: null as CastStatus | null,
    isLoading: true,
    isBusy: false,
    /** There is nothing left to answer: the next step is the upload. */
    isMaterialWanted: false,
    /** The invitation names somebody, and a guest may be that person. */
    isSignInWanted: false,
    standing: null as CastStanding | null,
  })
  let link: CastLink = readCastLink(page.options)
  // Undefined when the link names no invitation and is no sample; then nothing can be answered.
  let acceptance: CastAcceptanceState | undefined
  // The number of the latest read that was started.
  let reads = 0

  const tell = (text: string, kind: CastStatus['kind']): void => void (state.notice = { text, kind })

  function clear(): void {
    link = readCastLink(page.options)
    const { invitationId, role, isSample } = link
    const context = { ...(isSample ? SAMPLE_ACCEPT_TEXTS : ACCEPT_TEXTS), roleName: role || ACCEPT_TEXTS.roleName }
    Object.assign(state, { ...UNANSWERED, context, isLoading: true })
    // A sample link may come without an id. The fixed one gives it a record, without which read()
    // would complain about a missing invitation.
    const wanted = invitationId || (isSample && 'inv-visual-seed')
    acceptance = wanted ? createCastAcceptanceState({ invitationId: wanted, roleName: role }) : undefined
  }

  async function load(): Promise<void> {
    // This must come first: it sets isLoading, by which read() knows that a failure has to be
    // told.
    clear()
    await read()
  }

  /** What is shown stays until the answer is there. */
  async function read(): Promise<void> {
    // Counted before the check below, so that a read still under way is outdated even if this one
    // ends at once.
    const own = (reads += 1)
    const { invitationId, capability, isSample } = link
    if (!acceptance) {
      state.isLoading = false
      return tell('缺少参演邀请标识', 'warning')
    }
    const { simulate } = page.options
    const result = await fetchCastInvitation({ invitationId, capability, visualSeed: isSample, simulate })
    // If read 1 answers after read 2 has started, own is 1 and reads is 2, and the late answer is
    // dropped.
    if (own !== reads) return
    // Must be taken before the flag is reset. A page that has already shown an answer keeps it
    // when a refresh fails, and says nothing of the failure.
    const isKept = !state.isLoading
    state.isLoading = false
    if (result.ok) show(result.data.invitation, result.data.decision)
    else if (!isSample && !isKept) tell(chineseTextOr(result.message, '暂时无法读取邀请，请重新读取'), 'warning')
  }

  function show(invitation: CastInvitationDetail, decision: CastDecision): void {
    Object.assign(state, UNANSWERED)
    state.work = workOf(invitation)
    // A refused invitation comes with a blank role name, and then the name from the link stays.
    if (invitation.roleName) state.context = { ...state.context, roleName: invitation.roleName }
    // Starts from a new record, not from the one before. Otherwise reading an accepted invitation
    // twice would count as a second acceptance and end as exhausted.
    acceptance = applyCastDecision(createCastAcceptanceState(invitation), inChinese(decision))
    if (decision.kind === 'pending') return
    // Somebody who is already signed in gets the warning below without the offer to sign in.
    state.isSignInWanted = decision.kind === 'account_mismatch' && !hasConsumerSession()
    // Set before the question about material, because a wanted reupload shows both the author's
    // reason and the way to the upload.
    state.standing = standingOf(invitation)
    if (isMaterialWanted(invitation)) return askForMaterial()
    // An invitation that was answered is no failure: its state says all.
    if (!state.standing) tell(messageOf(inChinese(decision)) || '邀请不可用', 'warning')
  }

  function askForMaterial(): void {
    state.notice = ACCEPTED
    state.isMaterialWanted = true
  }

  async function respond(action: 'accept' | 'reject'): Promise<void> {
    // A notice or a standing blocks the answer too. After a failed attempt the invitation
    // therefore has to be read again, which removes the notice, before a second attempt is
    // possible.
    if (!acceptance || state.notice || state.standing || state.isBusy || state.isLoading) return
    state.isBusy = true
    // answer() has no result of its own and reports through the notice, so the failure is read
    // back from there: the text of a warning, or null for any other ending.
    const answering = answer(acceptance.invitationId, action).then(() =>
      state.notice?.kind === 'warning' ? state.notice.text : null,
    )
    await tellFailure(`参演「${state.context.roleName}」`, answering, () => true)
    state.isBusy = false
  }

  async function answer(invitationId: string, action: 'accept' | 'reject'): Promise<void> {
    const { capability, isSample } = link
    // Asked before sending, since the connection may be back by the time the request has failed.
    const isOffline = (await readNetworkType()) === 'none'
    const result = await respondToCastInvitation({
      invitationId,
      action,
      capability,
      visualSeed: isSample,
      authorizationConfirmed: action === 'accept',
    })
    const unknown = action === 'accept' ? '接受结果未知，请回查' : '参演响应结果未知，请回查'
    if (result.ok) settle(action, await recogniseOwn(action, result.data.decision), unknown)
    else {
      // Without a network the request can't have reached the server, so the text speaks of a
      // failure and not of an unknown result.
      const isOpen = result.outcomeUnknown && !isOffline
      tell(chineseTextOr(result.message, isOpen ? unknown : '操作失败，请重试'), 'warning')
    }
  }

  /** When a connection breaks, browsers send the request again by themselves: what is refused may be the second try. */
  async function recogniseOwn(action: 'accept' | 'reject', decision: CastDecision): Promise<CastDecision> {
    // Only this refusal can hide an answer of the visitor's own that has already arrived.
    if (decision.kind !== 'exhausted') return decision
    const { invitationId, capability } = link
    const result = await fetchCastInvitation({ invitationId, capability })
    // If the check itself fails, the refusal stands.
    if (!result.ok) return decision
    const { invitation } = result.data
    // An acceptance counts as the visitor's own while the invitation still waits for material. If
    // material is already under review, the refusal stays.
    const isOwn = action === 'accept' ? isMaterialWanted(invitation) : invitation.state === 'rejected'
    return isOwn ? result.data.decision : decision
  }

  function settle(action: 'accept' | 'reject', decision: CastDecision, unknown: string): void {
    if (!acceptance) return
    acceptance = applyCastDecision(acceptance, inChinese(decision))
    const { phase, authorizationConfirmed, authorizationVersion, message } = acceptance
    // Looks at the record, not at the decision: an acceptance of an invitation that is already
    // closed leaves its phase unchanged and ends in the warning below.
    if (phase === 'accepted' && authorizationConfirmed && authorizationVersion !== null) return askForMaterial()
    // The kind has to be info, because respond() takes a warning for a failure.
    if (action === 'reject' && phase === 'rejected') return tell('已暂不参演', 'info')
    // The message is null after a pending decision, for instance, and then the text for an unknown
    // result is shown.
    tell(message || unknown, 'warning')
  }

  onLoad(load)
  useVisitor({
    // Reads without clearing first, so the page doesn't go blank during a refresh.
    read: () => void read(),
    isBusy: () => state.isBusy,
    forget: clear,
  })
  // The upload page lies above this one, or was left before it had an answer.
  watch(castSubmissionHandoff.read, (sent) => {
    // The handoff can hold material for another invitation, or nothing at all.
    if (sent?.invitationId !== link.invitationId) return
    // Shows the review at once, without asking the server again.
    Object.assign(state, { isMaterialWanted: false, standing: IN_REVIEW })
    tell(MATERIAL_RECEIVED, 'info')
  })

  return {
    state,
    accept: () => respond('accept'),
    reject: () => respond('reject'),
    async retry(): Promise<void> {
      // Pressing the button repeatedly during a load starts no further reads.
      if (!state.isLoading) await load()
    },
    async upload(): Promise<void> {
      // The name from the invitation goes before the one in the link, so the upload page shows the
      // same role as this one.
      const role = state.context.roleName || link.role
      await openPage('/pages/cast/cast-upload', castLinkQuery({ ...link, role }))
    },
    signIn: () => navigateToLogin(currentRouteForRedirect(page), { gate: true }),
    async leave(): Promise<void> {
      await goUp('/pages/h5/app-download')
    },
  }
}
