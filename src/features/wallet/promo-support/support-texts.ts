/*
 * Turns counts, amounts, statuses and orders into short Chinese lines. Nothing is fetched or kept
 * here: a value goes in and a string comes out, with '' where there is nothing to say.
 */
import type { PromoSponsorshipStatus, PromoWantStatus } from './promo-support-calls'
import { sponsorshipChannelLabel, sponsorshipStateLabel, type SponsorshipOrder } from './sponsorship-order'
import { validOrderNo } from '../payments/order-details'

const number = new Intl.NumberFormat('zh-CN', { maximumFractionDigits: 2 })
export const formatCount = (count: number): string => number.format(count)
/** "19.9", without its sign */
export const formatAmount = (fen: number): string => number.format(fen / 100)

/**
 * The limit outranks a stop: 3 of 3 ends in '，已达上限' even where canContribute is false.
 */
export function wantLine({ viewerCount, limit, canContribute }: PromoWantStatus): string {
  const end = canContribute ? '' : '，该视频已停止收集'
  return `已贡献 ${viewerCount}/${limit} 次我想看${viewerCount >= limit ? '，已达上限' : end}`
}

const REASONS = new Map([
  ['owner', '你是这部故事的作者'],
  ['full', '该故事赞助名额已满'],
  ['expired', '该宣发视频的赞助已截止'],
  ['production_paid', '该故事已支付承制费'],
  ['already_sponsored', '你已赞助过这条宣发视频'],
  ['pending', '已有赞助订单正在确认'],
])
/**
 * A reason that the map lacks, or none, gets the general line.
 */
export const unavailabilityLine = ({ canSponsor, reason }: PromoSponsorshipStatus): string =>
  canSponsor ? '' : (REASONS.get(reason ?? '') ?? '当前暂不可赞助')

export function resultTitle(order: SponsorshipOrder | null): string {
  if (!order) return '支付结果待查询'
  if (order.state === 'paid') return '支付完成'
  return order.state === 'failed' ? '支付失败' : sponsorshipStateLabel(order)
}

/**
 * Empty parts are filtered out, so no separator is left dangling.
 */
export const orderMetaLine = (order: SponsorshipOrder): string =>
  [sponsorshipChannelLabel(order), validOrderNo(order.orderNo)].filter(Boolean).join(' · ')
