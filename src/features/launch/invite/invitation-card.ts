/*
 * Builds a complete, frozen invitation card from a partial draft and writes its message if the
 * draft has none. Blank slots and inviters fall back to samples, and the tier ends up as one of
 * two values. The default message can also be asked for by itself, so it has its own fallbacks for
 * the slot and the guest's name.
 */
import { titleInMarks, titleWithoutMarks } from '@/lib/work-title'

export type InvitationTier = 'family' | 'guest'

interface InvitationCounters {
  supportCount: number
  watchReserveCount: number
  revision: number
}

/** What an author tells friends before they look at the letter. */
export interface InvitationCard {
  readonly premiereId: string
  readonly dramaTitle: string
  readonly inviterName: string
  readonly slotText: string
  readonly tier: InvitationTier
  readonly guestName: string
  readonly message: string
  readonly localShareIntentCount: number
  readonly counters: Readonly<InvitationCounters>
}

/**
 * The tier may be any text here; the builder narrows it.
 */
type CardDraft = Partial<Omit<InvitationCard, 'tier' | 'counters'>> & {
  tier?: string
  counters?: Partial<InvitationCounters>
}

const SAMPLE_INVITER = '沈小满'
const SAMPLE_SLOT = '6月21日 周日 20:00'

const atLeastZero = (count: number): number => Math.max(0, count)

/** Fills in what is missing. A changed card is built from the fields of the old one. */
export function buildInvitationCard(draft: CardDraft): InvitationCard {
  const { premiereId = '', dramaTitle = '', localShareIntentCount = 0 } = draft
  // These defaults replace only undefined, so a count of 0 stays 0. The texts below are trimmed
  // and fall back when empty as well.
  const { supportCount = 48, watchReserveCount = 0, revision = 1 } = draft.counters ?? {}
  // Anything but exactly 'guest' is treated as family.
  const tier = draft.tier === 'guest' ? 'guest' : 'family'
  const slotText = draft.slotText?.trim() || SAMPLE_SLOT
  const guestName = draft.guestName?.trim() ?? ''
  // Object.freeze reaches one level deep, so the counters are frozen separately. A draft copied
  // from a finished card brings its message along: a new title or tier changes the text only if
  // the message is left out or blank.
  return Object.freeze({
    premiereId,
    dramaTitle,
    slotText,
    tier,
    guestName,
    inviterName: draft.inviterName?.trim() || SAMPLE_INVITER,
    message: draft.message?.trim() || defaultInvitationMessage({ dramaTitle, slotText, tier, guestName }),
    localShareIntentCount: atLeastZero(localShareIntentCount),
    counters: Object.freeze({
      supportCount: atLeastZero(supportCount),
      watchReserveCount: atLeastZero(watchReserveCount),
      revision: atLeastZero(revision),
    }),
  })
}

export function defaultInvitationMessage({
  dramaTitle,
  slotText,
  tier,
  guestName,
}: {
  dramaTitle: string
  slotText?: string
  tier?: InvitationTier
  guestName?: string
}): string {
  // Marks are taken off before they are put on, so 雨夜 and 《雨夜》 both come out as 《雨夜》.
  const drama = titleInMarks(titleWithoutMarks(dramaTitle))
  // A call without a tier gets the text for friends and family below.
  if (tier === 'guest') {
    const guest = guestName?.trim() || '您'
    return `${guest}，诚挚邀请您出席${drama}线上首映礼。这将是一场只为懂这个故事的人准备的仪式，期待与您一同见证它亮相。`
  }
  return `我把一个关于真实记忆的故事拍成了视频，想在 ${slotText || SAMPLE_SLOT} 办一场线上首映礼。愿邀你以亲友团身份入座，一起见证${drama}正式亮相。`
}
