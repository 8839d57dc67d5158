/*
 * Receives older links and sends a signed-in author on to the application page of their drama. The
 * form itself appears only for a preview or when the link names no drama, and what is typed or
 * chosen in it lives in local refs. Pressing its button opens the application page if there is a
 * drama, and otherwise shows a toast.
 */
import { computed, shallowRef } from 'vue'
import { requireConsumerSession } from '@/features/account/session-guard'
import { currentRouteForRedirect } from '@/lib/routes/login-redirect'
import { showToast } from '@/platform/messages'
import { onLoad, redirectPage, usePage } from '@/platform/page-host'
import { launchPageOf, openLaunchTarget } from '../launch-targets'
import { buildApplyPageContext } from './apply-page-context'
import type { VoiceView } from './apply-view'
import type { CeremonyVoiceMode } from './draft-rules'
import type { PremiereSlotOffer } from './premiere-booking'

const EMPTY = buildApplyPageContext({ lead: '该兼容入口将转入正式申请页，档期和资格由服务端读取。' })

const sampleSlot = (slotId: string, startsAt: string, deadlineAt: string, label: string): PremiereSlotOffer => ({
  slotId,
  startsAt,
  deadlineAt,
  label,
  capacity: 1,
  reservedCount: 0,
})
/**
 * Each sample deadline lies 48 hours before its start.
 */
const SAMPLE = buildApplyPageContext({
  dramaTitle: '雨停之前别回头',
  dramaStatus: '已具备申请资格',
  eligibilityChip: '可发起',
  threshold: 60,
  creatorWords: '谢谢你愿意来。这部短剧写了三年，今晚交给你们。',
  curtainThanks: '灯亮了。谢谢每一个看到最后的人。',
  slots: [
    sampleSlot('sample-fri', '2026-07-24T20:00:00+08:00', '2026-07-22T20:00:00+08:00', '本周五 20:00'),
    sampleSlot('sample-sat', '2026-07-25T20:00:00+08:00', '2026-07-23T20:00:00+08:00', '本周六 20:00'),
    sampleSlot('sample-sun', '2026-07-26T20:00:00+08:00', '2026-07-24T20:00:00+08:00', '本周日 20:00'),
  ],
})

/** Only the application itself takes one. */
const NO_VOICE: VoiceView = {
  recorderState: { phase: 'idle', recording: null },
  hasUploadedSample: false,
  waveform: null,
  playbackProgress: 0,
  appRequired: true,
  canChooseAudio: false,
}

/** Where older links lead: on to the application, or, as a preview, to a form that keeps and sends nothing. */
export function useApplicationEntry() {
  const page = usePage()
  const dramaId = page.options.dramaId?.trim() ?? ''
  // Null for a missing or blank id, which later decides between going on and showing the form.
  const application = dramaId ? launchPageOf({ kind: 'conference-apply', dramaId }) : null
  const isPreview = page.options.visualSeed === '1'
  const isShown = shallowRef(false)
  const context = shallowRef(isPreview ? SAMPLE : EMPTY)
  const selectedSlotId = shallowRef<string | null>(null)
  const voiceMode = shallowRef<CeremonyVoiceMode>('standard')

  onLoad(async () => {
    // Without a session nothing is shown or opened here; the guard gets the current route for the
    // way back.
    if (!requireConsumerSession(currentRouteForRedirect(page))) return
    // The form stays hidden during the redirect, so it doesn't flash up first.
    if (application && !isPreview) await redirectPage(page, application)
    else isShown.value = true
  })

  return {
    isShown,
    view: computed(() => ({
      context: context.value,
      coverUrl: null,
      selectedSlotId: selectedSlotId.value,
      voice: NO_VOICE,
      voiceMode: voiceMode.value,
      ...(!isPreview && { statusMessage: '缺少服务端视频标识', statusKind: 'info' as const }),
    })),
    // A shallowRef notices only a new object. Writing into the old one would leave the view stale
    // and also change the shared SAMPLE or EMPTY for later visits.
    write: (field: 'creatorWords' | 'curtainThanks', text: string) =>
      void (context.value = { ...context.value, [field]: text }),
    updateVoiceMode: (mode: CeremonyVoiceMode) => void (voiceMode.value = mode),
    selectSlot: (slotId: string) => void (selectedSlotId.value = slotId),
    async submit(): Promise<void> {
      if (application) await openLaunchTarget({ kind: 'conference-apply', dramaId })
      else showToast({ text: '缺少合法视频标识' })
    },
  }
}
