/*
 * Lets the owner of an interview create an invitation and hand its link to the native share panel.
 * What the screen shows sits in one `view` object, replaced as a whole because a shallowRef reacts
 * only to a new value. Showing the page runs `load`, `send` needs the phase "ready" that a load
 * sets, and a created link goes straight to `share`. A request number and a captured scope decide
 * together whether a late answer may still touch the view.
 */
import { onScopeDispose, shallowRef } from 'vue'
import { requireConsumerSession } from '@/features/account/session-guard'
import { tellFailure } from '@/features/account/tell-failure'
import { useNativeSharePanel } from '@/features/share/panel/use-native-share-panel'
import type { Failure } from '@/lib/result'
import { currentRouteForRedirect } from '@/lib/routes/login-redirect'
import { buildPublicShareUrl } from '@/lib/share-url'
import { titleInMarks } from '@/lib/work-title'
import { serverNowMs } from '@/platform/clock'
import { onHide, onShow, onUnload, usePage } from '@/platform/page-host'
import { isInterviewUnavailable } from '../invitation/interview-failure'
import { captureInterviewScope, subscribeInterviewScope, type InterviewScope } from '../invitation/interview-scope'
import { createInterviewInvite, fetchOwnedInterview } from '../invitation/invitation-api'
import { EMPTY_INVITE_FORM, inviteFormOf, SAMPLE_INTERVIEW, type InviteChannel, type InviteForm } from './invite-form'

/**
 * 7 × 24 × 3,600,000 = 604,800,000 ms, which is seven days.
 */
const INVITATION_LIFE_MS = 7 * 24 * 3_600_000
const SEND = '发送采访邀请'
const CHANGED = '登录状态已更新，请重新读取采访记录'

interface InviteView {
  form: InviteForm
  /** "ready" once the interview was read. */
  phase: 'unread' | 'loading' | 'ready' | 'sending'
  label: string
  error: string
  /** To the invitation that was made last. */
  link: string
}

const blankView = (error = ''): InviteView => ({
  form: EMPTY_INVITE_FORM,
  phase: 'unread',
  label: SEND,
  error,
  link: '',
})

const isGone = ({ kind, status }: Failure<string>): boolean => isInterviewUnavailable(kind, status)

/** The page on which an interview's owner invites somebody to answer. Call it in the page's setup. */
export function useInvitePage() {
  const page = usePage()
  const interviewId = (page.options.interviewId ?? '').trim()
  const isSample = page.options.visualSeed === '1'
  const isSignedIn = shallowRef(false)
  const view = shallowRef<InviteView>({ ...blankView(), phase: 'loading' })
  const sharing = useNativeSharePanel()
  let scope: InterviewScope | undefined
  // Number of the newest request. A request that holds a lower one has been overtaken or was ended
  // by `reset`.
  let requests = 0

  const change = (changes: Partial<InviteView>): void => void (view.value = { ...view.value, ...changes })

  /** Answers that are under way no longer count. */
  function reset(error?: string): void {
    requests += 1
    scope = undefined
    view.value = blankView(error)
  }

  // Returns a check to call after an await. When it gives false, the caller just returns: either
  // something newer owns the view, or the check has already reset it because the scope changed.
  function beginRequest(): () => boolean {
    const own = ++requests
    return () => {
      if (own !== requests) return false
      if (scope?.current()) return true
      reset(CHANGED)
      return false
    }
  }

  async function load(): Promise<void> {
    // Loading now would raise the request number, and the link that is being made would be dropped
    // on arrival.
    if (view.value.phase === 'sending') return
    isSignedIn.value = requireConsumerSession(currentRouteForRedirect(page))
    if (!isSignedIn.value) return reset()
    scope = captureInterviewScope()
    if (isSample) return change({ form: inviteFormOf(SAMPLE_INTERVIEW), phase: 'ready' })
    if (!interviewId) return change({ phase: 'unread', error: '缺少采访记录，无法发送邀请', label: '无法发送' })
    // A link that was made stays: reading the interview anew is no reason to make another one.
    change({ phase: 'loading', error: '', label: SEND })
    // Must follow the capture of the scope, since the check fails without one.
    const isFresh = beginRequest()
    const result = await fetchOwnedInterview(interviewId)
    if (!isFresh()) return
    if (result.ok) change({ form: inviteFormOf(result.data), phase: 'ready' })
    else if (isGone(result)) reset(result.message)
    else change({ phase: 'unread', error: result.message, label: '读取失败' })
  }

  async function send(): Promise<void> {
    const { phase, error } = view.value
    // After a failed send the phase is "ready" again but the error stays, so nothing is sent until
    // that error is cleared.
    if (phase !== 'ready' || error) return
    if (!scope?.current()) return reset(CHANGED)
    change({ phase: 'sending' })
    const isFresh = beginRequest()
    // Needed for a check that only compares numbers; calling `isFresh` may also reset the view.
    const own = requests
    const result = await tellFailure(
      titleInMarks(view.value.form.title || '采访邀请'),
      createInvite(),
      () => own === requests,
    )
    if (!isFresh()) return
    if (!result.ok && isGone(result)) return reset(result.message)
    if (!result.ok) return change({ phase: 'ready', error: result.message, label: '发送失败，请重试' })
    const link = buildPublicShareUrl('/pages/h5/h5-accept', { inviteId: result.data.invitationId })
    // By now the invitation exists at the server, but without a link `pickFriends` would go to
    // `send`, and the error set here stops it.
    if (!link) return change({ phase: 'ready', error: '公开邀请域名配置无效，未创建分享链接' })
    change({ phase: 'ready', label: '邀请已创建', link })
    share()
  }

  async function createInvite(): ReturnType<typeof createInterviewInvite> {
    if (isSample) return { ok: true, data: { invitationId: 'sample-invite' } }
    // Counted from the server's time, so the life of the invitation doesn't depend on how the
    // phone's clock is set.
    const expiresAt = new Date(serverNowMs() + INVITATION_LIFE_MS).toISOString()
    return createInterviewInvite({ interviewId, expiresAt })
  }

  function share(): void {
    const { form, link } = view.value
    sharing.open({ title: form.title, subtitle: form.intro, shareUrl: link })
  }

  // Each visit reads the interview anew, and forgets a link that was made before.
  onShow(load)
  onHide(() => reset())
  onUnload(() => reset())
  // Without a scope nothing was loaded, or it was reset already, so a change of account needs no
  // message then.
  onScopeDispose(subscribeInterviewScope(() => void (scope && !scope.current() && reset(CHANGED))))

  return {
    isSignedIn,
    view,
    sharing,
    load,
    send,
    /** Changes what is highlighted, not what is sent. */
    selectChannel: (channel: InviteChannel): void => change({ form: { ...view.value.form, channel } }),
    /** Another invitation is made only when there is none yet. */
    pickFriends: (): void => void (view.value.link ? share() : send()),
  }
}
