/*
 * Reads the facts of a premiere that still needs support and lets its author send or preview a
 * signed link. Signing, the share panel and the page's visits are left to useSignedInvite, which
 * calls back to load when the page is shown and to forget when the person changes. The link that
 * was read is the gate: without it neither share nor preview does anything.
 */
import { ref, shallowRef } from 'vue'
import { captureSessionCurrency } from '@/features/account/session-currency'
import { createLatestRequestRunner } from '@/lib/latest-request'
import { titleInMarks, titleWithoutMarks } from '@/lib/work-title'
import { onUnload, usePage } from '@/platform/page-host'
import { fetchSupportLink, type SupportLink } from '../../apply/my-premieres'
import { exactStringField } from '../../launch-targets'
import { SUPPORT_INVITATION_PAGE } from '../../tickets/signed-invite'
import { useSignedInvite } from './use-signed-invite'

const SAMPLE_PREMIERE = 'prem-1'

/** Where an author asks friends to support a premiere, so that it takes place. */
export function useSupportInvitePage() {
  const { options } = usePage()
  const visualSeed = options.visualSeed === '1'
  // A real id wins over the sample's, which is used only with the visual seed.
  const premiereId = exactStringField(options, 'premiereId') || (visualSeed ? SAMPLE_PREMIERE : '')
  const link = shallowRef<SupportLink | null>(null)
  const isLoading = ref(premiereId !== '')

  const runner = createLatestRequestRunner()
  onUnload(runner.abort)
  const invite = useSignedInvite({
    premiereId,
    landingPage: SUPPORT_INVITATION_PAGE,
    refusal: '签名链接签发未确认，请稍后重试',
    load: () => void load(),
    forget() {
      link.value = null
      isLoading.value = premiereId !== ''
    },
  })
  const { problem } = invite
  if (!premiereId) problem.value = '缺少合法首映 ID'

  /** Read once for each person. */
  async function load(): Promise<void> {
    // Loading is asked for each time the page is shown, and a link that is there ends it here.
    // After a failure the link is still null, so the next call tries again.
    if (!premiereId || link.value) return
    problem.value = ''
    isLoading.value = true
    const isSamePerson = captureSessionCurrency()
    const { current, value: result } = await runner.run((signal) =>
      fetchSupportLink({ premiereId, visualSeed, signal }),
    )
    // An outdated answer changes nothing, not even the loading flag, which may belong to a newer
    // request or another person.
    if (!current || !isSamePerson()) return
    isLoading.value = false
    if (result.ok) link.value = result.data
    problem.value = result.ok ? '' : '首映邀请信息暂不可用，请返回后重试'
  }

  async function share(): Promise<void> {
    if (!link.value) return
    const { dramaTitle, goldenQuote } = link.value
    // A title that is empty without its marks becomes 首映礼. One like 《雨》和《夜》 isn't wrapped a second
    // time.
    const title = `${titleInMarks(titleWithoutMarks(dramaTitle) || '首映礼')}邀请你参与`
    await invite.share({ title, subtitle: goldenQuote || '一起见证首映礼' })
  }

  // The share and preview below the spread replace those of the invite, which don't look for a
  // link.
  return {
    ...invite,
    link,
    isLoading,
    canRetry: premiereId !== '',
    load,
    share,
    async preview(): Promise<void> {
      if (link.value) await invite.preview()
    },
  }
}
