import { consumeLinkIntent, storePendingDeepLink, takePendingDeepLink } from '@/features/account/pending-deep-link'
import { withQuery } from '@/lib/query'
import { parseDeepLink, parseRouteAsLink, type DeepLinkIntent } from '@/lib/routes/deep-link'
import { showToast } from '@/platform/messages'
import { neighbours } from '../neighbours'
import { captureWhereabouts } from '../whereabouts'
import type { LaunchSource, LinkResolution, LinkTarget, SessionRestoreOutcome } from './launch-types'

const NO_LINK: LinkResolution = { intent: null }
const SIGN_IN_PAGE = 'pages/auth/login'

/** Decides which page a link opens, if any. A page that needs a sign-in waits until somebody has signed in. */
export async function resolveLink(source: LaunchSource, outcome: SessionRestoreOutcome): Promise<LinkResolution> {
  const now = Date.now()
  const receiptPrefix = neighbours.referrals?.receiptLinkPrefix
  if (__PHONE__ && receiptPrefix && source.rawUrl?.startsWith(receiptPrefix)) {
    return resolveInvitationReceipt(source.rawUrl, source, outcome)
  }
  const link = source.rawUrl ? parseLaunchLink(source.rawUrl, now) : null
  const resolved = link ? await resolveContractLink(link, source, outcome, now) : undefined
  if (resolved?.isFinal) return { intent: resolved.target }
  const waiting = outcome.hasSession ? takePendingDeepLink() : null
  return { intent: (waiting && consumeLinkIntent(waiting, now)) ?? resolved?.target ?? null }
}

interface LaunchLink {
  intent: DeepLinkIntent
  /** Where an invitation in the link was tapped. Links of the app's own scheme have none. */
  clickOrigin?: string
}

function parseLaunchLink(rawUrl: string, now: number): LaunchLink | null {
  const isRoute = rawUrl.startsWith('/') && !rawUrl.startsWith('//')
  const isScheme = rawUrl.startsWith('lumo://')
  const parsed = isRoute
    ? parseRouteAsLink(rawUrl, now)
    : parseDeepLink(rawUrl, { source: isScheme ? 'scheme' : 'https-link', now })
  if (!parsed.ok) return null
  if (isRoute || isScheme) return { intent: parsed.intent }
  return { intent: parsed.intent, clickOrigin: `https://${new URL(rawUrl).host}` }
}

/** A final target is opened as it is; otherwise a link that has waited for the sign-in goes first. */
interface ResolvedTarget {
  target: LinkTarget | null
  isFinal?: boolean
}

async function resolveContractLink(
  { intent, clickOrigin }: LaunchLink,
  source: LaunchSource,
  outcome: SessionRestoreOutcome,
  now: number,
): Promise<ResolvedTarget> {
  const { inv: inviterCode, ...params } = intent.params
  if (__PHONE__ && !outcome.hasSession && inviterCode && clickOrigin) {
    const clickedAt = source.receivedAt ?? now
    const receipt = await neighbours.referrals?.reportClick(inviterCode, clickOrigin, { clickedAt })
    if (receipt && intent.screenId === 'app-download') {
      return { target: { routePath: SIGN_IN_PAGE, params: {} }, isFinal: true }
    }
  }
  if (isOutdated(source)) return { target: null, isFinal: true }

  const keepsInviter = !__PHONE__ && intent.screenId === 'app-download'
  const target = { ...intent, params: keepsInviter ? intent.params : params }
  if (!intent.requiresAuth || outcome.hasSession) return { target: consumeLinkIntent(target, now) }
  storePendingDeepLink(target)
  isWaitedFor = captureWhereabouts()
  return { target: signInFirst(target, Boolean(inviterCode)) }
}

let isWaitedFor = (): boolean => false

/**
 * The link of somebody whose session was restored after it had come. Once they have gone on by themselves, it waits for a sign-in.
 */
export function takeWaitingLink(): LinkTarget | null {
  const waiting = isWaitedFor() ? takePendingDeepLink() : null
  return waiting && consumeLinkIntent(waiting)
}

/** Some screens are worth a sign-in at once; the others wait quietly behind the home tab. */
function signInFirst(intent: DeepLinkIntent, isInvited: boolean): LinkTarget | null {
  const asksAtOnce =
    intent.screenId === 'points-tasks' ||
    intent.screenId === 'points-referrals' ||
    (intent.screenId === 'add-friend' && isInvited)
  if (!asksAtOnce) return null
  return { routePath: SIGN_IN_PAGE, params: { gate: '1', redirect: withQuery(`/${intent.routePath}`, intent.params) } }
}

async function resolveInvitationReceipt(
  link: string,
  source: LaunchSource,
  outcome: SessionRestoreOutcome,
): Promise<LinkResolution> {
  const tell = (text: string): LinkResolution => {
    if (!isOutdated(source)) showToast({ text })
    return NO_LINK
  }
  if (!neighbours.referrals?.parseInviteReceipt(link)) return tell('邀请已失效，请重新打开好友的链接')
  if (outcome.recoveryState === 'retryable') return tell('暂时无法确认登录状态，请稍后从邀请页重新打开')
  if (outcome.recoveryState !== 'anonymous') return NO_LINK
  const isAccepted = await neighbours.referrals.acceptReceipt(link)
  if (!isAccepted) return tell('邀请未生效，请确认 App 版本后重新打开邀请链接')
  return { intent: { routePath: SIGN_IN_PAGE, params: {} } }
}

function isOutdated(source: LaunchSource): boolean {
  return source.isLatest?.() === false
}
