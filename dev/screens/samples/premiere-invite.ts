/*
 * Prepares sample states for sending watch invitations and for the invite settings screen.
 * Invitation cards come from the app's own builder, with defaults that a state may override, and
 * the card's message is passed on beside it. The settings states instead vary one sample support
 * link, or pass null where there is none.
 */
import { sampleSupportLink } from '@/features/launch/apply/preview-samples'
import { buildInvitationCard } from '@/features/launch/invite/invitation-card'
import { sampleOf } from '../screen-sample'

/**
 * The parameter type is taken from the builder itself, so an override it would not accept fails
 * type checking here.
 */
const cardOf = (more: Parameters<typeof buildInvitationCard>[0]) => {
  // Overrides come after the defaults: the refused state replaces the title and keeps the slot and
  // the counters.
  const card = buildInvitationCard({
    premiereId: 'p',
    dramaTitle: '雨停之前别回头',
    slotText: '2026-12-27 20:00',
    counters: { supportCount: 61, watchReserveCount: 128, revision: 3 },
    ...more,
  })
  // The message is read from the finished card, so the two agree even when a state changes the
  // title or the guest.
  return { card, message: card.message }
}
const LONG_TITLE = '旧书店不打烊，以及一封写了三十年还没有寄出的信'
/**
 * Spread into four of the five watch states; the guest state leaves it out and so shows the
 * screen's own defaults.
 */
const closed = { canSelectGuest: false, canRetry: true }
/**
 * The slot is a UTC timestamp here, and 12:00Z is the same moment as the 20:00 on the card in
 * UTC+8.
 */
const link = { ...sampleSupportLink('p'), dramaTitle: '雨停之前别回头', slotLabel: '2026-12-27T12:00:00Z' }
const shell = { bodyMode: 'overlay', insetTop: 'chrome' } as const

export default {
  LaunchWatchInviteScreen: sampleOf(() => import('@/features/launch/invite/sending/LaunchWatchInviteScreen.vue'), {
    route: 'pages/launch/my-launch-invite-watch',
    shell,
    states: {
      ready: { ...cardOf({}), ...closed },
      refused: { ...cardOf({ dramaTitle: LONG_TITLE }), ...closed, statusMessage: '签名邀请签发未确认，请稍后重试' },
      guest: { ...cardOf({ tier: 'guest', guestName: '小满' }), reservationCountKnown: false, sharing: true },
      loading: { ...cardOf({}), ...closed, loading: true, actionsEnabled: false },
      failed: { ...cardOf({}), ...closed, actionsEnabled: false, statusMessage: '邀请信息暂不可用，请返回后重试' },
    },
  }),
  LaunchInviteSettingsScreen: sampleOf(
    () => import('@/features/launch/invite/sending/LaunchInviteSettingsScreen.vue'),
    {
      route: 'pages/launch/launch-invite-settings',
      shell,
      states: {
        ready: { link },
        bare: { link: { ...link, dramaTitle: LONG_TITLE, assistCount: null, goldenQuote: '', deadlineAt: '' } },
        loading: { link: null, loading: true },
        failed: { link: null, statusMessage: '首映邀请信息暂不可用，请返回后重试', canRetry: true },
      },
    },
  ),
}
