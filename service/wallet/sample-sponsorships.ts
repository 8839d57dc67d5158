/*
 * Builds 24 sponsorships for one sample person, showing each state a sponsorship can be in before
 * filling up with old paid ones. The position in the list decides the age, channel, amount and
 * video, and samplePayment makes the payment. They are built newest first and then turned round,
 * because the sponsor code adds new orders at the end.
 */
import { promoVideos } from '../catalogue/promo-videos'
import { stories } from '../catalogue/stories'
import { findSamplePerson } from '../people'
import { orderNoOf, type KeptSponsorship } from './finance'
import { samplePayment } from './sample-payments'

const DAY_MS = 24 * 3_600_000
/**
 * The order matters, since amounts go round by index and have to fit the refunds in FATES:
 * refunding is at index 6, 6 % 4 = 2, which gives the 6600 it owes.
 */
const AMOUNTS_MINOR = [1800, 600, 6600, 16_800]
const VIDEOS = ['promo-sword', 'promo-whale', 'promo-key', 'promo-moon']

/**
 * A state inside fate wins over the payment's state when the sponsorship is described. Disputed
 * and charged-back leave it out, so they show as chargeback from the payment.
 */
const FATES: readonly [name: string, payment: KeptSponsorship['payment']['state'], more?: Partial<KeptSponsorship>][] =
  [
    ['pending', 'pending'],
    ['unknown', 'pending', { fate: { state: 'unknown' } }],
    ['paid', 'succeeded'],
    ['used', 'succeeded', { usedMinor: 600 }],
    ['failed', 'failed'],
    ['review', 'succeeded', { fate: { state: 'refund_review', refundDueMinor: 600 } }],
    ['refunding', 'succeeded', { fate: { state: 'refunding', refundDueMinor: 6600 } }],
    ['refunded', 'refunded'],
    ['disputed', 'chargeback', { fate: { refundDueMinor: 1800, chargebackMinor: 600 } }],
    ['charged-back', 'chargeback', { fate: { chargebackMinor: 600 } }],
  ]
/** Enough for more than one page. */
const COUNT = 24

/** What somebody has given for other people's stories, newest last. */
export function sampleSponsorships(): KeptSponsorship[] {
  const ownerId = findSamplePerson('linwan')?.userId ?? ''
  return Array.from({ length: COUNT }, (_order, index): KeptSponsorship => {
    const [name, state, more] = FATES[index] ?? ['old', 'succeeded']
    const orderId = `sponsorship-${name}${index < FATES.length ? '' : `-${index}`}`
    // Index 0 is made now, so the pending one can still be paid when the program starts; the next
    // are 3 and 6 days old.
    const createdAtMs = Date.now() - 3 * index * DAY_MS
    const channel = index % 2 ? 'alipay' : 'wechat'
    const amountMinor = AMOUNTS_MINOR[index % AMOUNTS_MINOR.length] ?? 600
    const payable = { ownerId, payableType: 'sponsorship', payableId: orderId, fundsScope: 'real' } as const
    const releaseId = VIDEOS[index % VIDEOS.length] ?? ''
    // The title takes two steps: the video leads to its storyId, which is then looked up as the
    // releaseId of a story.
    const storyId = promoVideos.find((video) => video.releaseId === releaseId)?.storyId
    const storyTitle = stories.find((story) => story.releaseId === storyId)?.title ?? ''
    return {
      orderId,
      ownerId,
      key: orderId,
      createdAtMs,
      channel,
      usedMinor: 0,
      releaseId,
      storyTitle,
      orderNo: orderNoOf('SP', createdAtMs, index),
      payment: samplePayment({ ...payable, channel, amountMinor }, createdAtMs, state),
      ...more,
    }
  }).reverse()
}
