/*
 * Reads productions from the server and shapes them for display. For the list, each sent record is
 * decoded, described as a row with its stage and label, and checked against its owner before the
 * rows are sorted. Progress is asked for one production at a time and decoded only as far as its
 * stage requires. A list that cannot be read comes back as a failed result, whereas errors from
 * the client reach the caller in both cases.
 */
import * as v from 'valibot'
import { getConsumerApiClient } from '@/api/consumer-auth'
import type { RequestClient } from '@/api/request-client'
import { wholeNumber } from '@/lib/decode'
import { isObjectRecord } from '@/lib/object-record'
import { id, versionRef, workbenchDecoder } from '../workbench/records/fields'
import { decodePromoGenerationProgress } from '../workbench/records/generation-progress'
import { decodePromoCreation, type PromoCreationRecord } from './creation-record'
import { promoPreparationMessage } from './preparation'
import {
  PROMO_STAGE_LABELS,
  PROMO_STAGES,
  type PromoProductionRow,
  type PromoProgress,
  type PromoStage,
} from './production-row'

export type PromoListResult<T> = { ok: true; data: T[] } | { ok: false; kind?: string; message: string }
export const PROMO_POINTS_POLICY = { 'X-Promo-Points-Policy': 'per-stage-v1' } as const

const ROOT = '/api/v1/promo-creations'
const UNREADABLE = { ok: false, kind: 'blocked_by_env', message: '宣发制作记录暂不可用，请重试' } as const

const sequenceSchema = v.pipe(wholeNumber, v.minValue(1))
/**
 * Either sign is enough, since the flag can be set while the state still has another value.
 */
const isEnding = (record: PromoCreationRecord): boolean => record.revocation_pending || record.state === 'revoking'

/**
 * The order matters. A stored delivery makes canContinue false, so it must be tested before that
 * flag or it would lose its stage. 'unknown' means that the assets were handed over but the record
 * itself does not tell how far the work is.
 */
function stageOf(record: PromoCreationRecord, canContinue: boolean): PromoStage | undefined {
  const delivery = record.final_delivery?.state
  if (delivery === 'stored') return 'delivered'
  if (!canContinue) return undefined
  if (delivery === 'awaiting-content') return 'delivering'
  return record.asset_handoff_ready ? 'unknown' : undefined
}

/**
 * The first match wins, from the most final fact to the vaguest. An accepted production whose film
 * is on its way shows the label of its stage, not that of accepted material. A blocked assembly
 * shows only while there are neither requirements nor items.
 */
function statusOf(record: PromoCreationRecord, stage: PromoStage | undefined): string {
  const { state, requirements, items, assembly } = record
  if (state === 'abandoned') return '制作已结束'
  if (isEnding(record)) return '正在结束制作'
  if (stage) return PROMO_STAGE_LABELS[stage]
  if (state === 'failed') return '生成失败'
  if (state === 'accepted') return '素材已确认'
  if (state === 'feedback') return '素材调整中'
  if (requirements || items.length > 0) return '素材待确认'
  if (assembly?.state === 'blocked') return '制作暂时中断'
  if (assembly?.state === 'authorization_required') return '等待处理'
  return state === 'waiting_delivery' || state === 'waiting' ? '素材准备中' : '状态待确认'
}

/**
 * Needs the raw record beside the decoded one, because the schema does not list created_at and
 * display_sequence, and decoding drops keys it does not list.
 */
function describe(record: PromoCreationRecord, sent: Record<string, unknown>): PromoProductionRow {
  const { state, final_delivery: delivery } = record
  const isOpen = ['waiting_delivery', 'waiting', 'feedback', 'accepted'].includes(state)
  const canContinue = isOpen && !isEnding(record) && delivery?.state !== 'stored'
  const stage = stageOf(record, canContinue)
  // The id ends up in finalAssetId, by which mergePromoProductions pairs the row with its video. A
  // production that ended before its film was stored has no stage and so gets no id.
  const assetId = stage && stage !== 'unknown' ? delivery?.asset_id : undefined
  const created = typeof sent.created_at === 'string' ? sent.created_at : ''
  return {
    id: record.id,
    ownerUserId: record.owner_id,
    workId: record.work_id,
    versionId: record.version_id,
    state,
    canContinue,
    statusLabel: statusOf(record, stage),
    title: record.title.trim() || '宣发视频制作',
    description: promoPreparationMessage(record) || '素材与制作进度已保存',
    ...(canContinue && stage && { needsProgress: true }),
    ...(stage && { progress: { stage, ...(assetId && { assetId }) } }),
    ...(assetId && { finalAssetId: assetId }),
    ...(v.is(sequenceSchema, sent.display_sequence) && { sequence: sent.display_sequence }),
    createdAt: Number.isNaN(Date.parse(created)) ? null : created,
  }
}

/**
 * A row without a date counts as 0, the start of 1970, and so sorts behind rows with later dates.
 */
const timeOf = ({ createdAt }: PromoProductionRow): number => (createdAt ? Date.parse(createdAt) : 0)

/** One record that is unreadable, foreign or there twice costs the whole list. */
function readList(body: unknown, ownerId: string): PromoProductionRow[] | null {
  // Without an owner there is nothing to compare the rows with, so the list is refused. An empty
  // list of items is fine and gives no rows.
  if (!isObjectRecord(body) || !Array.isArray(body.items) || !ownerId) return null
  try {
    const rows = body.items.map((sent: unknown) =>
      describe(decodePromoCreation(sent), isObjectRecord(sent) ? sent : {}),
    )
    const isOwn = rows.every((row) => row.ownerUserId === ownerId)
    // Three rows with two distinct ids give a set of size 2, and the list is refused.
    return isOwn && new Set(rows.map((row) => row.id)).size === rows.length ? rows : null
  } catch {
    // The decoder throws at the first bad record; null lets the caller answer with a result
    // instead of an exception.
    return null
  }
}

/** The newest first. Rejects with what the client throws. */
export async function fetchPromoCreations(
  client: Pick<RequestClient, 'request'>,
  ownerId: string,
  activeOnly = false,
): Promise<PromoListResult<PromoProductionRow>> {
  const path = activeOnly ? `${ROOT}?active_only=true` : ROOT
  const { data } = await client.request(path, { responseMode: 'raw', headers: PROMO_POINTS_POLICY })
  const rows = readList(data, ownerId)
  // Sorting in place is harmless, as the array was just built. Rows with equal times keep the
  // order in which they were sent.
  return rows ? { ok: true, data: rows.sort((one, other) => timeOf(other) - timeOf(one)) } : UNREADABLE
}

/**
 * Only the stage is checked at once. The other fields pass as they are and are decoded when they
 * are needed, so an odd asset_id does no harm during an earlier stage.
 */
const progressSchema = v.object({
  stage: v.picklist(PROMO_STAGES),
  handoff: v.optional(v.unknown()),
  generation_progress: v.optional(v.unknown()),
  asset_id: v.optional(v.unknown()),
})

export async function fetchPromoProgress(productionId: string): Promise<PromoProgress> {
  // Encoding keeps the id within one path segment: a slash in it becomes %2F.
  const path = `${ROOT}/${encodeURIComponent(productionId)}/progress`
  const { data } = await getConsumerApiClient().request(path, { responseMode: 'raw' })
  const { stage, handoff, generation_progress: sent, asset_id: assetId } = workbenchDecoder(progressSchema)(data)
  const isThere = stage === 'delivering' || stage === 'delivered'
  // The handoff is decoded only when generation progress was sent, with null counting as not sent.
  // An asset id is demanded only for a film being delivered or already delivered.
  return {
    stage,
    ...(sent !== undefined &&
      sent !== null && { progress: decodePromoGenerationProgress(sent, workbenchDecoder(versionRef)(handoff)) }),
    ...(isThere && { assetId: workbenchDecoder(id)(assetId) }),
  }
}
