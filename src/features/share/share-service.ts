/*
 * Hands a share to WeChat or to the phone's own share panel and reports how it went.
 * shareWithTimeout is the outer layer: it lets one share run at a time, races it against a time
 * limit and tells the user the result. By default it calls dispatchNativeShare, which checks
 * session, platform, link and WeChat before handOver builds the card. The session is checked again
 * after each wait, since the user may have signed out meanwhile.
 */
import { ref, type Ref } from 'vue'
import { parseAbsoluteUrl } from '@/lib/absolute-url'
import { DEFAULT_WECHAT_SHARE_IMAGE_URL } from '@/lib/share-url'
import { showToast } from '@/platform/messages'
import { createShareRuntime, type ShareRuntime } from '@/platform/share'
import {
  classifyShareFailure,
  SHARE_PROBLEMS,
  shareOutcomeText,
  type ShareChannel,
  type ShareOutcome,
  type ShareRequest,
} from './share-outcome'

const TIMEOUT_MS = 15_000

/**
 * Both hooks run through attempt, so an error that they throw does not change the outcome.
 */
export interface ShareHooks {
  /** The phone has taken the share; nobody has chosen anything yet. */
  onInvoked?(): void
  /**
   * Runs once the phone's call has resolved, even if the session has changed by then.
   */
  onHandedOff?(): void
}

/** One share on one channel. Each failure becomes an outcome; it never rejects. */
export async function dispatchNativeShare(
  request: ShareRequest,
  runtime: ShareRuntime = createShareRuntime(),
  isCurrent: () => boolean = () => true,
  hooks: ShareHooks = {},
): Promise<ShareOutcome> {
  // A check that throws counts as "not current", so the share stops when in doubt.
  const isStillCurrent = (): boolean => attempt(isCurrent) === true
  const href = request.href.trim()
  if (!isStillCurrent()) return SHARE_PROBLEMS.contextChanged
  if (runtime.platform !== 'app') return SHARE_PROBLEMS.appOnly
  if (parseAbsoluteUrl(href)?.scheme !== 'https') return SHARE_PROBLEMS.invalidLink
  if (request.channel !== 'system') {
    // A phone that fails to answer is treated as one without WeChat. The system channel skips this
    // question.
    const providers = await runtime.getShareProviders().catch((): string[] => [])
    if (!isStillCurrent()) return SHARE_PROBLEMS.contextChanged
    if (!providers.includes('weixin')) return SHARE_PROBLEMS.wechatUnavailable
  }
  try {
    // onInvoked is held back when the session is no longer the one that started the share.
    await handOver({ ...request, href }, runtime, () => isStillCurrent() && attempt(hooks.onInvoked))
    // This comes before the session check because the other app already has the share; only the
    // outcome is withheld from a new session.
    attempt(hooks.onHandedOff)
    return isStillCurrent() ? { kind: 'handed_off', channel: request.channel } : SHARE_PROBLEMS.contextChanged
  } catch (failure) {
    return isStillCurrent() ? classifyShareFailure(failure) : SHARE_PROBLEMS.contextChanged
  }
}

function handOver(request: ShareRequest, runtime: ShareRuntime, onInvoked: () => void): Promise<void> {
  const { channel, href } = request
  const [title, summary] = [request.title.trim(), request.summary.trim()]
  // The system gets text and link only. An empty summary is replaced by the title, which would
  // otherwise be lost.
  if (channel === 'system') return runtime.shareWithSystem({ type: 'text', summary: summary || title, href }, onInvoked)
  const scene = channel === 'wechat-chat' ? 'WXSceneSession' : 'WXSceneTimeline'
  const imageUrl = request.imageUrl?.trim() || DEFAULT_WECHAT_SHARE_IMAGE_URL
  return runtime.share({ provider: 'weixin', scene, type: 0, title, summary, href, imageUrl }, onInvoked)
}

/** What callers do on the side must not break a share. */
function attempt<T>(action?: () => T): T | undefined {
  try {
    return action?.()
  } catch {
    return undefined
  }
}

export interface ShareServiceOptions {
  invoke?(request: ShareRequest): Promise<ShareOutcome>
  notify?(text: string): void
  timeoutMs?: number
  onHandoff?(outcome: ShareOutcome): void
}

export interface ShareService {
  readonly pending: Readonly<Ref<boolean>>
  share(channel: ShareChannel, card: Omit<ShareRequest, 'channel'>): Promise<ShareOutcome>
}

/** Shares one thing at a time, and tells the user when the other app doesn't answer. */
export function shareWithTimeout(options: ShareServiceOptions = {}): ShareService {
  // The default invoke receives just the request, so it runs with its own runtime, no hooks and a
  // session check that always passes.
  const { invoke = dispatchNativeShare, notify = (text) => void showToast({ text }), onHandoff } = options
  // Zero, negative numbers, NaN and Infinity all fall back to 15 seconds.
  const limitMs = Number.isFinite(options.timeoutMs) && Number(options.timeoutMs) > 0 ? options.timeoutMs : TIMEOUT_MS
  const pending = ref(false)

  async function share(channel: ShareChannel, card: Omit<ShareRequest, 'channel'>): Promise<ShareOutcome> {
    // There is no await between this check and the assignment, so two calls in a row can't both
    // get through.
    if (pending.value) return SHARE_PROBLEMS.pending
    pending.value = true
    let timer: ReturnType<typeof setTimeout> | undefined
    const timeout = new Promise<ShareOutcome>((resolve) => {
      timer = setTimeout(() => resolve(SHARE_PROBLEMS.timeout), limitMs)
    })
    try {
      const result = invoke({ ...card, channel }).catch((): ShareOutcome => SHARE_PROBLEMS.failed)
      // The race does not stop invoke. An answer that comes after the limit is dropped: no second
      // message, no onHandoff.
      const outcome = await Promise.race([result, timeout])
      notify(shareOutcomeText(outcome))
      if (outcome.kind === 'handed_off') onHandoff?.(outcome)
      return outcome
    } finally {
      // Runs even when notify or onHandoff throws; otherwise pending would stay true and block
      // later shares.
      clearTimeout(timer)
      pending.value = false
    }
  }

  return { pending, share }
}
