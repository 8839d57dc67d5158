/*
 * Holds the state of one review and replaces it as a whole on every change, telling the page
 * through `changed`. A load reads the record and then its preview; the page reports the preview as
 * ready or failed by its token, and a decision is accepted only from 'ready'. After a decision the
 * record is read back, since that shows what really came of it. Hiding, disposing, a newer read or
 * a change of account outdates a running read, which then leaves the state alone.
 */
import { readSessionOwner } from '@/features/account/session-currency'
import { serverNowMs } from '@/platform/clock'
import {
  hasCastMaterial,
  isCastReviewable,
  matchesCastPreview,
  type CastMaterialPreview,
  type CastReviewRecord,
} from './review-record'
import { createReviewRequests, type AskServer, type CastReviewAction } from './review-requests'

export const REASON_MISSING = '请填写处理原因。'

export type CastPreviewStatus = 'none' | 'loading' | 'preparing' | 'ready' | 'failed' | 'expired'

export interface CastReviewState {
  item: CastReviewRecord | null
  /** The first read runs, and there is nothing to show yet. */
  loading: boolean
  /** A decision is on its way. */
  busy: boolean
  message: string
  /** It was to be declined without one. */
  isReasonMissing: boolean
  /** Nothing may be decided now. */
  blocked: boolean
  /**
   * Set while the status is 'preparing' or 'ready', and null in the other statuses.
   */
  preview: CastMaterialPreview | null
  previewStatus: CastPreviewStatus
  previewMessage: string
}

const NO_PREVIEW = { preview: null, previewStatus: 'none', previewMessage: '' } as const
export const INITIAL_CAST_REVIEW: CastReviewState = {
  item: null,
  loading: false,
  busy: false,
  message: '',
  isReasonMissing: false,
  blocked: true,
  ...NO_PREVIEW,
}

/** Longer waits overflow the timers of browsers, which then fire at once. */
const LONGEST_TIMER_MS = 2 ** 31 - 1

interface ReviewOptions {
  assetId: string
  invitationId: string
  changed(state: CastReviewState): void
  request?: AskServer
  /**
   * Names the account in use. An empty text counts as nobody being signed in, and then nothing is
   * read.
   */
  scope?(): string
}

/** What an author knows and decides of one invitation. They may only decide on what they see or hear. */
export function createCastReviewClient(options: ReviewOptions) {
  const { assetId, invitationId, changed, request, scope = readSessionOwner } = options
  const server = createReviewRequests({ assetId, invitationId }, request)
  let state = INITIAL_CAST_REVIEW
  /** Under which the record that is shown was read. */
  let recordScope = ''
  // Number of the latest read. Raising it without starting one is how a running read is cancelled.
  let reads = 0
  let isDisposed = false
  let isHidden = false
  let expiry: ReturnType<typeof setTimeout> | undefined

  const change = (changes: Partial<CastReviewState>): void => changed((state = { ...state, ...changes }))

  // Stops the timer together with the preview, so that an old timer can't end the next one.
  function dropPreview(previewStatus: CastPreviewStatus = 'none', previewMessage = ''): void {
    clearTimeout(expiry)
    change({ preview: null, previewStatus, previewMessage })
  }

  const expire = (): void => dropPreview('expired', '素材预览已过期，请重新读取后核对。')

  function awaitExpiry({ token, expiresAt }: CastMaterialPreview): void {
    // Measured against server time, because the phone's clock may be wrong.
    const leftMs = Date.parse(expiresAt) - serverNowMs()
    expiry = setTimeout(
      () => {
        // A timer of a preview that was replaced meanwhile must do nothing.
        if (state.preview?.token !== token) return
        // The wait was cut short, so the rest is measured anew. With 40 days left, the first timer
        // ends after about 24.8 days and a second one covers the remainder.
        if (leftMs > LONGEST_TIMER_MS) awaitExpiry(state.preview)
        else expire()
      },
      Math.min(Math.max(0, leftMs), LONGEST_TIMER_MS),
    )
  }

  /** Gives false when there is no record, or when somebody asked again meanwhile. */
  async function read(isAfterReview = false): Promise<boolean> {
    if (isDisposed) return false
    const ownScope = scope()
    const own = ++reads
    const isStale = (): boolean => isDisposed || own !== reads || scope() !== ownScope
    dropPreview()
    if (!assetId || !invitationId || !ownScope) {
      const message = '缺少作品或参演记录，请返回原入口打开。'
      change({ item: null, loading: false, blocked: true, message })
      return false
    }
    // A record read under the same account stays visible while it is read again. One from another
    // account is hidden at once.
    const shown = ownScope === recordScope ? state.item : null
    change({ item: shown, loading: !shown, blocked: true, message: '', isReasonMissing: false })
    const record = await server.fetchRecord()
    if (isStale()) return false
    if (!record) {
      const unread = '无法读取参演记录，请确认权限后重新加载。'
      const message = isAfterReview ? '操作结果待确认，请重新读取；请勿重复审核。' : unread
      change({ item: null, loading: false, blocked: true, message })
      return false
    }
    recordScope = ownScope
    const message = isAfterReview ? '已重新读取最新参演状态。' : ''
    change({ item: record, loading: false, blocked: false, message })
    // The result tells whether the record was read. While the page is hidden the preview is
    // skipped and this still gives true. The number of the read in the token keeps late reports
    // about an older preview from counting.
    return isHidden || !hasCastMaterial(record) || readPreview(record, `preview-${own}`, isStale)
  }

  async function readPreview(record: CastReviewRecord, token: string, isStale: () => boolean): Promise<boolean> {
    change({ previewStatus: 'loading', previewMessage: '正在读取素材预览…' })
    const sent = await server.fetchPreview(record)
    if (isStale()) return false
    if (!sent) {
      // The record stays and isn't blocked, but without a ready preview a decision is still
      // refused.
      dropPreview('failed', '素材预览暂不可用，请重新读取；仍无法预览时请通过原提交入口重新提交素材。')
      return true
    }
    const preview = { ...sent, token }
    const previewMessage = preview.kind === 'image' ? '正在加载照片…' : '正在准备音频…'
    change({ preview, previewStatus: 'preparing', previewMessage })
    awaitExpiry(preview)
    return true
  }

  /** A preview whose time is over ends when somebody asks for it. */
  function isCurrent(token: string | undefined): boolean {
    const { item, preview } = state
    const isShown = !isDisposed && preview?.token === token && scope() === recordScope
    if (!isShown || !item || !preview || !matchesCastPreview(item, preview)) return false
    if (Date.parse(preview.expiresAt) > serverNowMs()) return true
    expire()
    return false
  }

  async function load(): Promise<boolean> {
    isHidden = false
    // During a decision this just marks the page as shown. `submit` reads the record back itself,
    // and a second read would outdate that one.
    return state.busy ? false : read()
  }

  /** Gives what went wrong with a decision that was sent. */
  async function submit(action: CastReviewAction, reason = ''): Promise<string | undefined> {
    if (isDisposed) return undefined
    const ownScope = scope()
    if (ownScope !== recordScope) {
      // Outdates a read that may still be running, which could otherwise overwrite the message
      // below.
      reads += 1
      dropPreview()
      return void change({ item: null, loading: false, blocked: true, message: '账号已变化，请重新读取。' })
    }
    const { item, busy, blocked, previewStatus, preview } = state
    // Checked before the reason, so someone who can't decide yet isn't asked for one.
    const isReady = item && isCastReviewable(item) && !busy && !blocked && previewStatus === 'ready'
    if (!isReady || !isCurrent(preview?.token)) return undefined
    if (action !== 'accept' && !reason.trim()) return void change({ message: REASON_MISSING, isReasonMissing: true })
    // From here the preview can neither expire nor be reported on while the decision is under way.
    dropPreview()
    change({ busy: true, blocked: true, message: '', isReasonMissing: false })
    const problem = await server.sendDecision(item, action, reason.trim())
    if (isDisposed) return problem
    // The outcome belongs to the previous account, so nothing of it is shown or returned.
    if (scope() !== ownScope) return void change({ busy: false, item: null, blocked: true, message: '' })
    // Calls `read` directly, as `load` refuses while `busy` is set.
    await read(true)
    if (isDisposed) return problem
    change({ busy: false })
    // The page was left and shown again meanwhile, which ended that read.
    if (state.item && state.blocked && !isHidden) await load()
    // A changed review state counts as done even when the answer was lost. The problem is returned
    // if the state is the same as before, or if the record couldn't be read.
    const isDone = state.item !== null && state.item.creatorReviewState !== item.creatorReviewState
    return isDone ? undefined : problem
  }

  return {
    load,
    submit,
    /** While the page is hidden. The next `load` brings it back. */
    clearMaterialPreview(): void {
      if (isDisposed) return
      // Also keeps a read that finishes later from fetching a preview for a hidden page.
      isHidden = true
      reads += 1
      dropPreview()
    },
    previewReady(token: string): void {
      // Ignored unless the preview is being prepared, so a repeated report changes nothing.
      if (isCurrent(token) && state.previewStatus === 'preparing')
        change({ previewStatus: 'ready', previewMessage: '' })
    },
    previewFailed(token: string): void {
      if (isCurrent(token)) dropPreview('failed', '素材加载失败，请重新读取后再审核。')
    },
    dispose(): void {
      if (isDisposed) return
      // Set before the last change, so work still waiting for an answer finds it and stops.
      isDisposed = true
      clearTimeout(expiry)
      change(INITIAL_CAST_REVIEW)
    },
  }
}
