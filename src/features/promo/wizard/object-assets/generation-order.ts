import { encodeUtf8 } from '@/lib/encoding'
import { sha256Hex } from '@/lib/sha256'
import type { PromoAssetWorkbenchApi } from '../../workbench/api/create-asset-workbench-api'
import type { PromoOperation } from '../../workbench/records/operation'
import type { PromoWorkspace } from '../../workbench/records/promo-workspace'
import { tileLibraryVersion, type PromoAssetTile } from '../../workbench/tiles/asset-tile'
import { activeGeneration, haltedGeneration, latestTaskGeneration } from '../../workbench/tiles/generations'
import type { PromoStageRequirement } from '../../workbench/tiles/stage-requirement'
import { PromoWorkbenchError } from '../../workbench/workbench-error'

/** A photo that was checked and made ready for the server. */
export interface PromoGenerationPhoto {
  sha256: string
  byte_count: number
  content_base64: string
  portrait_authorized?: boolean
}

/** What was drawn for a requirement before, and what still may bring pictures. */
interface EarlierWork {
  task: PromoOperation | null
  active: PromoOperation | null
  /** The newest one, which has failed and can be taken up again. */
  halted: PromoOperation | null
}

interface Ordering {
  workbench: PromoAssetWorkbenchApi
  requirement: PromoStageRequirement
  /** The picture that is looked at. */
  tile: PromoAssetTile | null
}

const workOf = (operations: readonly PromoOperation[], id: string): EarlierWork => ({
  task: latestTaskGeneration(operations, id),
  active: activeGeneration(operations, id),
  halted: haltedGeneration(operations, id),
})

/** The server knows best: somebody may have begun on another phone. */
export async function readEarlierWork(
  { workbench, requirement: { id, kind }, tile }: Ordering,
  known: PromoWorkspace | null,
): Promise<EarlierWork> {
  const task = kind === 'scene' && !tile ? latestTaskGeneration(known?.operations ?? [], id) : null
  if (task) {
    const operation = await workbench.generation(task.operation_key)
    if (operation.requirement_id !== id || operation.task?.id !== task.task?.id) {
      throw new PromoWorkbenchError('当前生成任务已变化，请刷新生成进度后重试')
    }
    const active = activeGeneration([operation], id)
    if (active) return { task: operation, active, halted: null }
  }
  return workOf((await workbench.workspace(true)).operations, id)
}

/** What is drawn takes after the picture that is looked at, unless it is drawn anew. */
function referenceOf(tile: PromoAssetTile | null, task: PromoOperation | null, isRedraw: boolean) {
  const outdated = () => new PromoWorkbenchError('当前任务或参考结果已变化，请刷新生成进度后重试')
  if (isRedraw && !task) throw outdated()
  if (!tile || isRedraw) return {}
  const version = tileLibraryVersion(tile)
  if (version) return { library_version: version }
  const { generation, result } = tile
  if (!generation || !result) return {}
  if (!generation.task || generation.task.id !== task?.task?.id) throw outdated()
  const { candidate_set_ref, candidate_key } = result
  return { source_result: { operation_key: generation.operation_key, candidate_set_ref, candidate_key } }
}

interface Wish extends Ordering {
  description: string
  task: PromoOperation | null
  isRedraw: boolean
  /** The first result becomes the choice. */
  isUsed: boolean
}

/** The order as it is sent. A photo is added to it once it is uploaded. */
export function buildGenerationOrder({ requirement, tile, description, task, isRedraw, isUsed }: Wish) {
  const reference = referenceOf(tile, task, isRedraw)
  return {
    requirement_id: requirement.id,
    description,
    ...(task?.task && {
      parent_operation_key: reference.source_result?.operation_key ?? task.operation_key,
      expected_task_revision: task.task.revision,
    }),
    ...reference,
    ...(isUsed && { use_on_success: true, expected_binding_revision: 0 }),
  }
}

/** One photo has one key for one requirement, however often it is sent. */
export function uploadGenerationPhoto(
  workbench: PromoAssetWorkbenchApi,
  requirementId: string,
  { portrait_authorized: isAuthorized, ...photo }: PromoGenerationPhoto,
  givenUp: AbortSignal,
): Promise<string> {
  const operation_key = `photo-${sha256Hex(encodeUtf8(`${requirementId}|${photo.sha256}`))}`
  const order = { operation_key, requirement_id: requirementId, ...photo }
  return workbench.uploadPhoto({ ...order, ...(isAuthorized && { portrait_authorized: true }) }, givenUp)
}
