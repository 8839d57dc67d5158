/*
 * Builds sample states for the premiere application screen. The page context comes from the app's
 * own builder, fed with a drama and three bookable slots, and is combined with a cover and a voice
 * recorder view into a base that most states spread. The loading and failed states skip that base
 * and call the builder without arguments.
 */
import { buildApplyPageContext } from '@/features/launch/apply/apply-page-context'
import type { VoiceView } from '@/features/launch/apply/apply-view'
import type { PremiereSlotOffer } from '@/features/launch/apply/premiere-booking'
import { sampleOf } from '../screen-sample'

/**
 * The deadline falls two days before the start: day '26' gives the 24th and '31' the 29th. Number
 * drops a leading zero, so day must be 12 or later for the date to keep two digits.
 */
const slot = (slotId: string, day: string, more: Partial<PremiereSlotOffer> = {}): PremiereSlotOffer => ({
  slotId,
  startsAt: `2026-12-${day}T20:00:00+08:00`,
  deadlineAt: `2026-12-${Number(day) - 2}T20:00:00+08:00`,
  capacity: 1,
  reservedCount: 0,
  label: `2026-12-${day} 20:00`,
  ...more,
})
/**
 * Slot b has one reservation for a capacity of 1 and is therefore full, while a and c still have
 * room.
 */
const context = buildApplyPageContext({
  dramaTitle: '井水不说谎',
  dramaStatus: '已具备申请资格',
  eligibilityChip: '可发起',
  threshold: 60,
  creatorWords: '写第一集的时候，我还在便利店上夜班。谢谢你们今晚来。',
  curtainThanks: '灯亮了。谢谢每一个看到最后的人。',
  slots: [slot('a', '26'), slot('b', '27', { reservedCount: 1 }), slot('c', '31')],
})
const voice: VoiceView = {
  recorderState: { phase: 'idle', recording: null },
  hasUploadedSample: false,
  waveform: null,
  playbackProgress: 0,
  appRequired: false,
  canChooseAudio: true,
}
const recording = {
  savedFilePath: 'take.m4a',
  durationMs: 18_000,
  sizeBytes: 140_000,
  fileExtension: 'm4a',
  mimeType: 'audio/mp4',
} as const
/**
 * The sine makes 30 bar heights between 0 and 0.9 without randomness, so the picture is the same
 * each time: index 0 gives 0 and index 1 about 0.89.
 */
const spoken = (phase: 'playing' | 'recording'): VoiceView => ({
  ...voice,
  recorderState: { phase, recording },
  playbackProgress: 0.4,
  waveform: Array.from({ length: 30 }, (_, index) => Math.abs(Math.sin(index * 1.7)) * 0.9),
})
const coverUrl = '/service/films/stills/lanterns-cover-1.jpg'
const given = { context, coverUrl, voice }

/**
 * The spoken state selects 'c', which must remain the id of a slot in context. The speaking state
 * clears the waveform again, as it shows a recording still under way.
 */
export default {
  ConferenceApplyScreen: sampleOf(() => import('@/features/launch/apply/ConferenceApplyScreen.vue'), {
    route: 'pages/launch/conference-apply',
    shell: { bodyMode: 'overlay', insetTop: 'chrome' },
    states: {
      ready: { ...given, canDeleteDraft: true },
      long: { ...given, context: { ...context, dramaTitle: '旧书店不打烊，以及一封写了三十年还没有寄出的信' } },
      spoken: { ...given, voiceMode: 'custom', selectedSlotId: 'c', maximumPoints: 21, voice: spoken('playing') },
      speaking: { ...given, voiceMode: 'custom', voice: { ...spoken('recording'), waveform: null } },
      submitting: { ...given, submitting: true, submissionPhase: 'uploading' },
      loading: { context: buildApplyPageContext(), loading: true },
      failed: {
        context: buildApplyPageContext(),
        loadFailed: true,
        statusKind: 'warning',
        statusMessage: '首映礼资格读取失败',
      },
      'not read again': { ...given, canReload: true, statusKind: 'warning', statusMessage: '首映礼资格读取失败' },
    },
  }),
}
