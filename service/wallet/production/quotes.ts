/*
 * Prices the production packages for a story from its length, the pricing revision and what
 * viewers and friends have contributed. Each quote is computed anew and carries a hash of its own
 * terms; orderProduction quotes again and compares, so a changed price makes an old quote
 * unusable. The code also finds the live orders of a story, which serves both to stop a second
 * pending order and to keep sponsor money from being promised twice.
 */
import { createHash } from 'node:crypto'
import { promoVideos } from '../../catalogue/promo-videos'
import { findManuscript, manuscriptsOf } from '../../creation/stories/manuscripts'
import type { CreationWorld } from '../../creation/creation-world'
import { Refusal } from '../../replies'
import type { World } from '../../world'
import { fundsScopeOf } from '../finance'
import { describeWant } from '../promo-wants'
import { settleSponsorship } from '../sponsorships'
import type { KeptProduction, ProducedStory, ProductionOffer } from './kept-production'

const WISH_MINOR = 500
const LEAST = 10

/**
 * Family stories are offered the first entry alone, so the order matters. The unit prices are
 * those of pricing revision 1.
 */
const PACKAGES = [
  { packageId: 'production-premium', sku: 'production.reader.premium', title: '精品定制', unitPrice: 6800 },
  { packageId: 'production-standard', sku: 'production.reader.standard', title: '标准定制', unitPrice: 3000 },
  { packageId: 'production-studio', sku: 'production.reader.studio', title: '影棚定制', unitPrice: 12_800 },
]
const DESCRIPTIONS = new Map([
  ['production-premium', '导演把关分镜，角色形象全片一致，配乐与旁白单独制作'],
  ['production-standard', '按故事章节改编，两周内交付成片'],
  ['production-studio', '真人演员参与配音，交付前可修改三次'],
])

const hasEnded = ({ state, fate }: KeptProduction): boolean =>
  state === 'cancelled' || ['rejected', 'refunded', 'closed'].includes(fate ?? '')

/**
 * Orders are matched by asset and not by version, so one for an earlier version of the same story
 * still counts.
 */
const productionsOf = ({ finance }: World, story: ProducedStory): KeptProduction[] =>
  finance.productions.filter((one) => one.story.assetId === story.assetId && !hasEnded(one))

/** One that waits for its buyer stands in the way of the next. */
export const findPendingProduction = (world: World, story: ProducedStory): KeptProduction | undefined =>
  productionsOf(world, story).find(({ state }) => state === 'awaiting_payment')

export function requireProducedStory(creation: CreationWorld, ownerId: string, versionId: string): ProducedStory {
  const manuscripts = manuscriptsOf(creation, ownerId)
  // Only a release that is online and has exactly this version qualifies; a draft without a
  // release is passed over.
  const found = manuscripts.find(({ release }) => release?.isOnline && release.versionId === versionId)
  if (!found?.release) throw new Refusal(404, 'source_version_not_found', '故事版本不可用')
  const { assetId, title, release } = found
  return { assetId, versionId, releaseId: release.releaseId, title }
}

/** What friends have given for the story, and what of it no bill has used yet. */
function sponsoringOf(world: World, story: ProducedStory) {
  const videos = promoVideos.filter(({ storyId }) => storyId === story.releaseId)
  const paid = world.finance.sponsorships
    .filter(({ releaseId }) => videos.some((video) => video.releaseId === releaseId))
    .map((one) => settleSponsorship(one))
    .filter(({ payment }) => payment.state === 'succeeded')
  const total = paid.reduce((sum, { payment }) => sum + payment.amountMinor, 0)
  // Orders that still await payment count too, so their share is held back until they end: of 5000
  // given, with 3000 in a live order, 2000 are left.
  const used = productionsOf(world, story).reduce((sum, { offer }) => sum + offer.sponsorDeductionMinor, 0)
  // Only the total is read here, and that does not depend on the user id.
  const wantCount = videos.reduce((sum, video) => sum + describeWant(world, '', video).totalCount, 0)
  return { wantCount, count: paid.length, total, left: Math.max(0, total - used) }
}

/** Lets nobody pay another price than the one that they have seen. */
const tokenOf = (story: ProducedStory, offer: ProductionOffer): string =>
  createHash('sha256')
    .update(JSON.stringify([story.versionId, offer]))
    .digest('hex')

/** All prices for a story as they are now. */
export function quoteStory(world: World, ownerId: string, story: ProducedStory) {
  const { pricingRevision } = world.finance
  const manuscript = findManuscript(world, ownerId, story.assetId)
  const isFamily = manuscript?.tags.includes('家书') === true
  const [edition, unit] = isFamily ? (['family', 'minutes'] as const) : (['reader', 'episodes'] as const)
  const recommendedQuantity = Math.max(1, manuscript?.chapters.length ?? 1)
  // A story of 8 chapters has 8 recommended but is priced for 10; one of 14 chapters uses 14 for
  // both.
  const quantity = Math.max(LEAST, recommendedQuantity)
  const sponsoring = sponsoringOf(world, story)
  // Nobody chooses how their own family is filmed.
  const packages = isFamily ? PACKAGES.slice(0, 1) : PACKAGES
  const items = packages.map(({ packageId, sku, title, unitPrice }) => {
    const unitPriceCnyMinor = unitPrice + (pricingRevision - 1) * 100
    const originalPriceCnyMinor = unitPriceCnyMinor * quantity
    // Each want takes off 500, up to a twentieth of the original price. For 10 units at 3000 that
    // price is 30000 and the cap 1500, so a fourth want changes nothing.
    const wantDeductionMinor = Math.min(sponsoring.wantCount * WISH_MINOR, Math.floor(originalPriceCnyMinor / 20))
    // Limited to what the wants have left over, so the final price can reach 0 but never falls
    // below it.
    const sponsorDeductionMinor = Math.min(sponsoring.left, originalPriceCnyMinor - wantDeductionMinor)
    const offer: ProductionOffer = {
      packageId,
      title,
      edition,
      unit,
      quantity,
      recommendedQuantity,
      pricingRevision,
      unitPriceCnyMinor,
      originalPriceCnyMinor,
      wantDeductionMinor,
      sponsorDeductionMinor,
      priceCnyMinor: originalPriceCnyMinor - wantDeductionMinor - sponsorDeductionMinor,
    }
    return {
      offer,
      item: {
        ...offer,
        sku: isFamily ? sku.replace('reader', 'family') : sku,
        description: DESCRIPTIONS.get(packageId),
        quoteToken: tokenOf(story, offer),
        wantCount: sponsoring.wantCount,
        sponsorCount: sponsoring.count,
        sponsorTotalMinor: sponsoring.total,
      },
    }
  })
  const answer = {
    sourceVersionId: story.versionId,
    pricingRevision,
    edition,
    unit,
    quantity,
    recommendedQuantity,
    minimumQuantity: LEAST,
    // As the capability tells it: nobody knows which funds are in use while none are taken.
    fundsScope: world.finance.funding === 'none' ? null : fundsScopeOf(world.finance),
    pendingOrderId: findPendingProduction(world, story)?.orderId ?? null,
    items: items.map(({ item }) => item),
  }
  // orderProduction needs the bare offers in items to store one with the order; the quote route
  // sends out answer alone.
  return { answer, items }
}
