/*
 * Builds the Chinese texts for a quote: quantity, unit price, deductions, what each edition
 * includes, and word count. The functions depend on their arguments alone and keep no state. Where
 * a figure is unknown, the quantity texts come out empty or leave that part out.
 */
import { formatPointCount, formatYuan, formatYuanShort } from '../../payments/money-texts'
import type { ProductionPackage, ProductionQuote } from '../production-quote'
import { PRODUCTION_EDITIONS } from '../production-terms'

const unitOf = ({ edition }: ProductionQuote): string => (edition ? PRODUCTION_EDITIONS[edition].unitLabel : '')

/** How much there is to film: "预计8集", or "计价10集" where nobody has estimated it. */
export function quantityText(quote: ProductionQuote): string {
  const { quantity, recommendedQuantity } = quote
  // The estimate wins over the billed quantity: 8 and 10 give "预计8集". Only null counts as unknown,
  // so a 0 is still shown.
  const count = recommendedQuantity ?? quantity
  return count === null ? '' : `${recommendedQuantity === null ? '计价' : '预计'}${count}${unitOf(quote)}`
}

/** Said when more is charged than there is to film. */
export function billedText(quote: ProductionQuote): string {
  const { quantity, recommendedQuantity } = quote
  // Both numbers must be known: 8 estimated against 10 billed gives "按10集计价", equal ones give
  // nothing.
  const isMore = quantity !== null && recommendedQuantity !== null && recommendedQuantity < quantity
  return isMore ? `按${quantity}${unitOf(quote)}计价` : ''
}

/** "30元/集-起订10集" */
export function unitPriceText(quote: ProductionQuote, { unitPriceMinor }: ProductionPackage): string {
  const unit = unitOf(quote)
  const least = quote.minimumQuantity === null ? '' : `-起订${quote.minimumQuantity}${unit}`
  // The "¥" goes because "元" already names the currency.
  return `${formatYuanShort(unitPriceMinor).replace('¥', '')}元/${unit}${least}`
}

/**
 * The sign is the typographic minus, not a hyphen, and 0 goes without it.
 */
export const deducted = (fen: number): string => `${fen === 0 ? '' : '−'}${formatYuan(fen)}`
export const discountOf = ({ originalAmountMinor, amountMinor }: ProductionPackage): number =>
  originalAmountMinor - amountMinor

/**
 * The sponsor note names the total given, the amount beside it what is taken off the price; these
 * are separate fields and may differ.
 */
export const deductionsOf = (pack: ProductionPackage) => [
  {
    title: '助力抵扣',
    note: `共 ${formatPointCount(pack.wantCount)} 次我想看，共抵扣 ${formatYuan(pack.wantDeductionMinor)}`,
    amount: deducted(pack.wantDeductionMinor),
  },
  {
    title: '赞助抵扣',
    note: `共 ${formatPointCount(pack.sponsorCount)} 位亲友赞助，共赞助 ${formatYuan(pack.sponsorTotalMinor)}`,
    amount: deducted(pack.sponsorDeductionMinor),
  },
]

/**
 * Both editions share this object, so a change here shows in both.
 */
const FILMING = { mark: '中', label: '中期', text: '按所选档位制作视频画面' }
/** What is made, and what the fee pays for. */
export const EDITION_TEXTS = {
  family: {
    style: '按纪录片方式改编，保留真实人物和事件的原貌。',
    stages: [
      { mark: '前', label: '前期', text: '梳理家人的真实经历，规划纪录片内容' },
      FILMING,
      { mark: '后', label: '后期', text: '将影像和旁白制作成回忆纪录片' },
    ],
  },
  reader: {
    style: '在原故事基础上扩写情节，通过场景和人物细节增强叙事表现。',
    stages: [
      { mark: '前', label: '前期', text: '梳理原著，规划改编和分集内容' },
      FILMING,
      { mark: '后', label: '后期', text: '按所选档位制作并交付成片' },
    ],
  },
}

/** "1.2万字" */
export function wordCountText(count: number): string {
  if (count <= 0) return ''
  // `Number` drops a trailing ".0": 12,345 gives "1.2万字", but 20,000 gives "2万字".
  return count < 10_000 ? `${formatPointCount(count)}字` : `${Number((count / 10_000).toFixed(1))}万字`
}
