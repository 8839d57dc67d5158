import { readonly, ref, shallowRef } from 'vue'
import { usePageVisit } from '@/features/account/page-visit'
import { hasConsumerSession, requireConsumerSession } from '@/features/account/session-guard'
import { useNativeSharePanel, type NativeSharePayload } from '@/features/share/panel/use-native-share-panel'
import { createLatestRequestRunner } from '@/lib/latest-request'
import { currentRouteForRedirect } from '@/lib/routes/login-redirect'
import type { PublicPath } from '@/lib/routes/public-pages'
import { onHide, onShow, onUnload, openPage, usePage, type PageMotion } from '@/platform/page-host'
import { issuePremiereSignature } from '../../apply/premiere-application-api'
import { fetchPremierePublicDetail } from '../../premiere-entry-api'
import type { PremierePublicDetail } from '../../tickets/entry-records'
import { buildSignedInviteUrl } from '../../tickets/signed-invite'

interface InvitePage {
  premiereId: string
  /** What friends open. */
  landingPage: PublicPath
  /** Said when the server doesn't sign. */
  refusal: string
  load(): void
  /** Somebody else is signed in, or nobody. */
  forget(): void
}

/**
 * What both pages need from which an author invites to a premiere. The server signs each invitation, and a signature is kept
 * no longer than the page is shown to the same person.
 */
export function useSignedInvite({ premiereId, landingPage, refusal, load, forget }: InvitePage) {
  const page = usePage()
  const sharing = useNativeSharePanel()
  const isAllowed = ref(false)
  const isBusy = ref(false)
  const problem = ref('')
  /** What anybody sees of the premiere. Its cover goes with the invitation, but nobody has to wait for it. */
  const publicDetail = shallowRef<PremierePublicDetail | null>(null)
  const runner = createLatestRequestRunner()
  onUnload(runner.abort)
  let isShown = false
  let token = ''

  function drop(): void {
    token = ''
    isBusy.value = false
  }

  async function loadPublicDetail(): Promise<void> {
    if (!premiereId) return
    const { current, value } = await runner.run((signal) => fetchPremierePublicDetail({ premiereId, signal }))
    if (current && value.ok) publicDetail.value = value.data
  }

  function begin(): void {
    load()
    void loadPublicDetail()
  }

  const visit = usePageVisit(() => {
    drop()
    forget()
    if (isShown && hasConsumerSession()) begin()
  })
  onShow(() => {
    isShown = true
    isAllowed.value = requireConsumerSession(currentRouteForRedirect(page))
    if (isAllowed.value) begin()
  })
  onHide(() => {
    isShown = false
    drop()
  })

  async function sign(): Promise<boolean> {
    const isCurrent = visit.capture()
    problem.value = ''
    isBusy.value = true
    const signature = await issuePremiereSignature({ premiereId, purpose: 'participate' })
    if (!isCurrent()) return false
    isBusy.value = false
    if (signature.ok) token = signature.data.token
    else problem.value = refusal
    return signature.ok
  }

  async function share(content: Pick<NativeSharePayload, 'title' | 'subtitle'>): Promise<void> {
    if (isBusy.value || !(await sign())) return
    const shareUrl = buildSignedInviteUrl(landingPage, premiereId, token) ?? ''
    const shareCover = publicDetail.value ?? undefined
    sharing.open({ ...content, shareUrl, shareCover, premiereId, kindLabel: '首映邀请' })
  }

  /** Opens what friends will see. */
  async function preview({ keepsSignature = false, motion }: { keepsSignature?: boolean; motion?: PageMotion } = {}) {
    if (isBusy.value) return
    const isSigned = (keepsSignature && token !== '') || (await sign())
    if (isSigned) await openPage(landingPage, { premiereId, sig: token }, motion)
  }

  return { isAllowed: readonly(isAllowed), isBusy: readonly(isBusy), problem, publicDetail, sharing, share, preview }
}
