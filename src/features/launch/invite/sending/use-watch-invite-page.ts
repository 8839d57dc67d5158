/*
 * Prepares the invitation to a premiere for one friend after another: the author picks a tier,
 * names a guest and may change the words. The card is computed from these choices and from what
 * the server says of the premiere, and sharing takes its title and text from the card. The
 * premiere is read again whenever the page is shown. useSignedInvite does the signing and calls
 * load and forget from here; isReady holds back share and preview until a reading has succeeded.
 */
import { computed, ref, shallowRef } from 'vue'
import { captureSessionCurrency } from '@/features/account/session-currency'
import { keptText } from '@/features/account/kept-words'
import { codePointLength, cutToLength } from '@/lib/code-points'
import { formatPremiereTimeOrDash } from '@/lib/date-time'
import { createLatestRequestRunner } from '@/lib/latest-request'
import { titleInMarks, titleWithoutMarks } from '@/lib/work-title'
import { onUnload, usePage } from '@/platform/page-host'
import { isPassingFailure } from '../../apply/application-result'
import { fetchPremiereLockSnapshot } from '../../apply/premiere-application-api'
import { exactStringField } from '../../launch-targets'
import { WATCH_INVITATION_PAGE } from '../../tickets/signed-invite'
import { buildInvitationCard, type InvitationCard, type InvitationTier } from '../invitation-card'
import { useSignedInvite } from './use-signed-invite'

const LONGEST_MESSAGE = 200

type PremiereFacts = Pick<InvitationCard, 'dramaTitle' | 'slotText' | 'counters'>

/**
 * Replaced as a whole and never written to, so forgetting can simply put it back.
 */
const UNKNOWN: PremiereFacts = {
  dramaTitle: '',
  slotText: '档期待确认',
  counters: { supportCount: 0, watchReserveCount: 0, revision: 0 },
}

/** Where an author invites friends to watch a premiere whose evening is fixed. */
export function useWatchInvitePage() {
  const { options } = usePage()
  const premiereId = exactStringField(options, 'premiereId')
  const facts = shallowRef(UNKNOWN)
  // An unknown count appears on the card as 0, and only this flag tells it from a real 0.
  const isReservationCountKnown = ref(false)
  const tier = ref<InvitationTier>('family')
  const guestName = ref('')
  /** Nothing: the usual text is sent. It stays for the next friend: sharing leads into another app, and phones may close this one. */
  const typed = keptText('premiere-invitation', () => premiereId)
  const isLoading = ref(premiereId !== '')
  const isReady = ref(false)

  const runner = createLatestRequestRunner()
  onUnload(runner.abort)
  const invite = useSignedInvite({
    premiereId,
    landingPage: WATCH_INVITATION_PAGE,
    refusal: '签名邀请签发未确认，请稍后重试',
    load: () => void load(),
    forget,
  })
  const { problem, publicDetail } = invite
  if (!premiereId && options.visualSeed !== '1') problem.value = '缺少服务端首映礼标识'

  // The title has to follow the spread, or the empty one in the facts would win. The cover's
  // request may bring a title before the premiere's own does, and 首映作品 is the last resort.
  const card = computed(() =>
    buildInvitationCard({
      premiereId,
      inviterName: '创作者',
      tier: tier.value,
      guestName: guestName.value,
      message: typed.value,
      ...facts.value,
      dramaTitle: facts.value.dramaTitle || publicDetail.value?.title || '首映作品',
    }),
  )

  function forget(): void {
    facts.value = UNKNOWN
    isReady.value = false
    isLoading.value = premiereId !== ''
  }

  async function load(): Promise<void> {
    if (!premiereId) return
    // Once ready, a new reading runs quietly: the old facts stay on show, and so does a problem,
    // until the answer comes.
    if (!isReady.value) problem.value = ''
    isLoading.value = !isReady.value
    const isSamePerson = captureSessionCurrency()
    const { current, value: snapshot } = await runner.run((signal) => fetchPremiereLockSnapshot({ premiereId, signal }))
    // A newer reading, or another person, has taken over, and the flags are theirs to set.
    if (!current || !isSamePerson()) return
    isLoading.value = false
    // A passing failure leaves a ready page as it was. On a first reading isReady is already false
    // and stays so, whatever the failure, and the problem is shown.
    if (!snapshot.ok) {
      // What is known already is good enough while the network is gone.
      isReady.value &&= isPassingFailure(snapshot)
      if (!isReady.value) problem.value = '邀请信息暂不可用，请返回后重试'
      return
    }
    const { dramaTitle, slotLabel, assistCount, reservationCount, revision } = snapshot.data
    facts.value = {
      dramaTitle,
      slotText: formatPremiereTimeOrDash(slotLabel),
      counters: { supportCount: assistCount, watchReserveCount: reservationCount ?? 0, revision },
    }
    isReservationCountKnown.value = reservationCount !== null
    isReady.value = true
    // Also takes away a refusal that was left from signing.
    problem.value = ''
  }

  /** Why it can't be sent as it is. */
  function faultOf({ tier: kind, guestName: guest, message }: InvitationCard): string {
    // Counted in code points, so a rare character or a simple emoji is one: 陈默 has 2 and passes, a
    // single character doesn't. Family cards aren't held to this.
    const guestLength = codePointLength(guest)
    if (kind === 'guest' && (guestLength < 2 || guestLength > 8)) return '嘉宾姓名需为 2～8 个字'
    return codePointLength(message) > LONGEST_MESSAGE ? '邀请文案需为 1～200 个字' : ''
  }

  async function share(): Promise<void> {
    if (!isReady.value) return
    const { dramaTitle, message: subtitle } = card.value
    // Checked before the invite is asked, so that no signature is requested for a card that can't
    // go out.
    problem.value = faultOf(card.value)
    if (problem.value) return
    await invite.share({ title: `${titleInMarks(titleWithoutMarks(dramaTitle))}邀请你来看`, subtitle })
  }

  return {
    ...invite,
    card,
    /** With the blanks that somebody is typing. */
    message: computed(() => (typed.value.trim() ? typed.value : card.value.message)),
    isLoading,
    isReady,
    isReservationCountKnown,
    canRetry: premiereId !== '',
    load,
    share,
    async preview(): Promise<void> {
      // Opens with the signature of the last share if there is one, and signs only without it.
      // Neither the words nor the guest's name are checked, as the page that opens gets just the
      // id and the signature.
      if (isReady.value) await invite.preview({ keepsSignature: true, motion: 'slide-in-right' })
    },
    // The words typed so far don't carry over to the other tier. Choosing the same tier again
    // clears them too.
    setTier(chosen: InvitationTier): void {
      tier.value = chosen
      typed.value = ''
      problem.value = ''
    },
    setGuestName: (name: string): void => void (guestName.value = name),
    // Cuts what is too long while it is typed, so the field never holds more than is allowed. An
    // empty text isn't refused: the card falls back to its usual words.
    setMessage: (text: string): void => void (typed.value = cutToLength(text, LONGEST_MESSAGE)),
  }
}
