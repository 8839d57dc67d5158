interface PromoReviewRow {
  /** On the video itself. */
  label: string
  /** Beside the story that it was made from. */
  storyLabel: string
  /** Tells its owner what comes next. */
  advice: string
  /** "under-way": it may move on by itself. */
  phase: 'open' | 'under-way' | 'published' | 'refused'
  /** What its owner can do with it. */
  offers: 'publishing' | 'sharing' | 'nothing'
  /** Nobody may change its cover meanwhile. */
  isLocked: boolean
}

/** How far a promo video is with its review. */
export const PROMO_REVIEWS = {
  draft: {
    label: '未发布',
    storyLabel: '未发布',
    advice: '请先完善信息并申请发布。',
    phase: 'open',
    offers: 'publishing',
    isLocked: false,
  },
  pending: {
    label: '审核中',
    storyLabel: '审核中',
    advice: '已提交审核，通过且转码就绪后自动发布。',
    phase: 'under-way',
    offers: 'nothing',
    isLocked: true,
  },
  approved: {
    label: '待发布',
    storyLabel: '审核通过',
    advice: '审核已通过，转码就绪后自动发布。',
    phase: 'under-way',
    offers: 'nothing',
    isLocked: false,
  },
  published: {
    label: '已发布',
    storyLabel: '已发布',
    advice: '',
    phase: 'published',
    offers: 'sharing',
    isLocked: false,
  },
  rejected: {
    label: '审核未通过',
    storyLabel: '审核失败',
    advice: '审核未通过，请修改后重新申请。',
    phase: 'refused',
    offers: 'publishing',
    isLocked: false,
  },
} as const satisfies Record<string, PromoReviewRow>

export type KnownReviewStatus = keyof typeof PROMO_REVIEWS
export const PROMO_REVIEW_STATUSES = Object.keys(PROMO_REVIEWS) as KnownReviewStatus[]
/** "unknown": the server says something that this version of the app doesn't know. */
export type PromoReviewStatus = KnownReviewStatus | 'unknown'
export function readPromoReviewStatus(sent: unknown): PromoReviewStatus {
  const status = sent === 'reviewing' ? 'pending' : sent
  return PROMO_REVIEW_STATUSES.find((known) => known === status) ?? 'unknown'
}

const UNKNOWN_REVIEW = { label: '状态待确认', advice: '', phase: 'open', offers: 'nothing', isLocked: false } as const
export const promoReviewOf = (status: PromoReviewStatus): Omit<PromoReviewRow, 'storyLabel'> =>
  status === 'unknown' ? UNKNOWN_REVIEW : PROMO_REVIEWS[status]

interface PromoVodRow {
  /** Told to its owner as long as it can't be played. */
  processing: string
  /** It may move on by itself. */
  isUnderWay: boolean
}

/** How far the server is with the film of a promo video. */
export const PROMO_VOD = {
  none: { processing: '', isUnderWay: false },
  uploaded: { processing: '转码中…', isUnderWay: true },
  registered: { processing: '转码中…', isUnderWay: true },
  transcoding: { processing: '转码中…', isUnderWay: true },
  ready: { processing: '', isUnderWay: false },
  failed: { processing: '转码失败', isUnderWay: false },
} as const satisfies Record<string, PromoVodRow>

export type PromoVodState = keyof typeof PROMO_VOD
export const PROMO_VOD_STATES = Object.keys(PROMO_VOD) as PromoVodState[]
export const promoVodOf = (state: PromoVodState | 'unknown'): PromoVodRow =>
  PROMO_VOD[state === 'unknown' ? 'none' : state]
