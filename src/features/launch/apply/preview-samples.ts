/*
 * Supplies fixed data for previews, in the shapes that the decoders give for real replies. The
 * slots are one shared list, while the other samples are built anew around the id that the caller
 * passes, so a page finds the premiere it asked for.
 */
import type { PremiereLockSnapshot, PremiereSlotOffer } from './premiere-booking'

/** What pages show that are opened as a preview: nothing is asked of the server. */
export const SAMPLE_SLOTS: readonly PremiereSlotOffer[] = [
  {
    slotId: 'slot-fri-2000',
    startsAt: '2026-07-25T20:00:00+08:00',
    deadlineAt: '2026-07-24T20:00:00+08:00',
    capacity: 1,
    reservedCount: 0,
    label: '本周五 20:00',
  },
  {
    slotId: 'slot-sat-2000',
    startsAt: '2026-07-26T20:00:00+08:00',
    deadlineAt: '2026-07-25T20:00:00+08:00',
    capacity: 1,
    reservedCount: 0,
    label: '本周六 20:00',
  },
]

/**
 * Shows a booking under way: 48 of 60 supporters leave 12 missing. The null `reservationCount`
 * stands for a count that isn't known.
 */
export const sampleLockSnapshot = (premiereId: string): PremiereLockSnapshot => ({
  premiereId,
  state: 'booking',
  assistCount: 48,
  threshold: 60,
  revision: 1,
  slotLabel: '6月21日 周日 20:00',
  dramaTitle: 'vorevar',
  deadlineAt: '06-19 20:00',
  locked: false,
  cancelReason: null,
  reservationCount: null,
})

/**
 * `as const` keeps the purpose a literal; as a plain string it wouldn't fit `PremiereSignature`.
 */
export const sampleSignature = (premiereId: string) => ({
  signatureId: 'visual-sig',
  token: 'sample-approval-ticket',
  premiereId,
  purpose: 'participate' as const,
  expiresAt: '2099-12-31T12:00:00.000Z',
})

/**
 * It has no declared type of its own, so a missing field shows up as a type error in
 * `fetchSupportLink`, which returns it as a `SupportLink`.
 */
export const sampleSupportLink = (premiereId: string) => ({
  premiereId,
  inviterName: '林晚',
  dramaTitle: 'vorevar',
  slotLabel: '6月21日 周日 20:00',
  deadlineAt: '06-19 20:00',
  expiresAt: '2099-12-31T12:00:00.000Z',
  threshold: 60,
  assistCount: 48,
  goldenQuote: '有些故事，只有讲给懂的人听，才算真正完成。',
})
