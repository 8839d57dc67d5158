/*
 * Defines how a production appears in lists and works out its title, labels, actions and route. A
 * row carries the server's state and, once asked for, a progress with its stage; the predicates
 * read the stage, while the actions go by the state. When a video is delivered, its own asset
 * decides whether the production's row has been settled.
 */
import { withQuery } from '@/lib/query'
import { promoReviewOf } from '@/features/create/works/promo-states'
import type { PromoVideoListItem } from '@/features/create/works/work-lists'
import { isOneOf } from '@/lib/text-values'
import { WORKBENCH_ID_PATTERN } from '../workbench/records/fields'
import type { PromoGenerationProgress } from '../workbench/records/generation-progress'

/** How far a video has come, from the first picture to the finished film. */
export const PROMO_STAGE_LABELS = {
  unknown: '制作进度待确认',
  assets_ready: '素材已确认',
  starting: '正在安排生成',
  generating: '宣发视频生成中',
  preparing_package: '剪辑准备中',
  editing: '剪辑中',
  postproduction: '后期制作中',
  checking: '正在核对进度',
  blocked: '制作暂时中断',
  delivering: '成片准备中',
  delivered: '成片已生成',
  ending: '正在结束制作',
  stopped: '制作已结束',
  failed: '生成失败',
} as const
export type PromoStage = keyof typeof PROMO_STAGE_LABELS
/**
 * The cast is needed because Object.keys returns plain strings. The order is that of the labels
 * above.
 */
export const PROMO_STAGES = Object.keys(PROMO_STAGE_LABELS) as PromoStage[]

export interface PromoProgress {
  /**
   * A key of PROMO_STAGE_LABELS, so a new stage can't be used without a label.
   */
  stage: PromoStage
  progress?: PromoGenerationProgress
  /** The finished video, once there is one. */
  assetId?: string
}

/** A production as lists show it. */
export interface PromoProductionRow {
  id: string
  ownerUserId: string
  workId: string
  versionId: string
  /** In the server's words. */
  state: string
  title: string
  statusLabel: string
  description: string
  canContinue: boolean
  /** How far it is must be asked for. */
  needsProgress?: boolean
  /** It was made, and can't be played. */
  isFilmLost?: boolean
  progress?: PromoProgress
  finalAssetId?: string
  /**
   * The number shown after the title, left out there when it is missing or 0.
   */
  sequence?: number
  createdAt: string | null
}

/**
 * An unknown stage is not final, since it may still turn out to be running.
 */
export const isPromoStageFinal = (stage: PromoStage): boolean =>
  isOneOf(stage, 'delivered', 'ending', 'stopped', 'failed')

/**
 * A delivered video is final and still counts as active here, while assets_ready and unknown are
 * neither. A row without progress is not active.
 */
export const isPromoProgressActive = ({ progress }: Pick<PromoProductionRow, 'progress'>): boolean =>
  progress !== undefined && !isOneOf(progress.stage, 'assets_ready', 'unknown', 'ending', 'stopped', 'failed')

/**
 * Only the fields that the checks below need, so a caller needn't have a whole list item.
 */
type PlayableAsset = Pick<PromoVideoListItem, 'finalCutState' | 'finalCutMediaId' | 'vodState' | 'reviewStatus'>

/**
 * All three are needed: a confirmed cut, its media id, and a video that is ready to be played.
 */
export const isPromoVideoPlayable = ({ finalCutState, finalCutMediaId, vodState }: PlayableAsset): boolean =>
  finalCutState === 'confirmed' && Boolean(finalCutMediaId) && vodState === 'ready'

/** From now on the video stands for its production. */
export const isPromoDeliverySettled = (row: PromoProductionRow, asset: PlayableAsset | undefined): boolean =>
  row.progress?.stage === 'delivered' &&
  asset !== undefined &&
  (isPromoVideoPlayable(asset) || promoReviewOf(asset.reviewStatus).phase !== 'open')

export type PromoContinueKind = 'continue' | 'check' | 'progress'

const ACTION_LABELS = {
  create: '生宣发视频',
  continue: '继续生宣发',
  check: '查询状态',
  progress: '宣发生成中',
} as const

/**
 * While busy, the kind makes no difference. Without arguments this is the label for a first video.
 */
export const promoActionLabel = (kind: PromoContinueKind | 'create' = 'create', isBusy = false): string =>
  isBusy ? '查询中…' : ACTION_LABELS[kind]

/**
 * For example, the title 旧伞 with sequence 2 becomes 旧伞 · 宣发视频2.
 */
export const promoProductionTitle = ({ title, sequence }: PromoProductionRow): string =>
  sequence ? `${title} · 宣发视频${sequence}` : title

export interface PromoProductionAction {
  kind: 'regenerate' | 'continue' | 'publish'
  label: string
  disabled: boolean
}

/**
 * A failed production can't be continued, so it offers regeneration in place of the other two.
 * Otherwise canContinue decides whether the continue button works.
 */
export const promoProductionActions = ({ state, canContinue }: PromoProductionRow): PromoProductionAction[] =>
  state === 'failed'
    ? [{ kind: 'regenerate', label: '重新生成', disabled: true }]
    : [
        { kind: 'continue', label: '继续创作', disabled: !canContinue },
        { kind: 'publish', label: '发布视频', disabled: true },
      ]

/** Opens the wizard on a production. */
export function promoCreationRoute(
  { id, workId, versionId }: PromoProductionRow,
  origin: 'create' | 'mine' = 'create',
): string | null {
  // A single malformed id is enough for null, so callers must be ready to have no route to open.
  if (![id, workId, versionId].every((one) => WORKBENCH_ID_PATTERN.test(one))) return null
  // The version goes under the name novelVersionId and the production under creationId, which the
  // page's address expects.
  return withQuery('/pages/trailer/promo-creation', {
    workId,
    novelVersionId: versionId,
    source: origin,
    creationId: id,
  })
}
