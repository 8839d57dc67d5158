/*
 * Decides whether a story can go on to be written, and words the failure of an asset's generation.
 * The first obstacle found becomes the reason, and both flags follow from there being none. The
 * two parts share no state.
 */
import { chineseTextOr } from '@/lib/chinese-text'
import { ASSET_STAGE_NAMES, type WritingProgress } from './asset-cards'
import {
  assetStageOrder,
  hasFailedAt,
  isAssetConfirmed,
  isGenerationBusy,
  isNativeDirectionProject,
} from './asset-reading'
import type { CreationProject } from './creation-project'

export type ContractBlocker =
  | 'no_project'
  | 'native_handoff_required'
  | 'outline_retry'
  | 'completed_novel'
  | 'novel_generating'
  | 'asset_generation_busy'
  | 'assets_not_confirmed'
  | 'not_ready'

export interface ContractAvailability {
  visible: boolean
  enabled: boolean
  /** Why the story can't be written yet. */
  reason: ContractBlocker | null
}

export function creationContractAvailability(
  project: CreationProject | null | undefined,
  progress: WritingProgress,
): ContractAvailability {
  const reason = findBlocker(project, progress)
  return { visible: reason === null, enabled: reason === null, reason }
}

/**
 * The order is the priority, as only the first match is reported. A failed outline is named before
 * running generation or unconfirmed assets, and readiness counts only once everything else has
 * passed.
 */
function findBlocker(
  project: CreationProject | null | undefined,
  { completedNovel, novelGenerating }: WritingProgress,
): ContractBlocker | null {
  if (!project) return 'no_project'
  if (isNativeDirectionProject(project)) return 'native_handoff_required'
  if (hasFailedAt(project, 'outline')) return 'outline_retry'
  if (completedNovel) return 'completed_novel'
  if (novelGenerating) return 'novel_generating'
  if (isGenerationBusy(project)) return 'asset_generation_busy'
  if (!assetStageOrder(project).every((stage) => isAssetConfirmed(project, stage))) return 'assets_not_confirmed'
  return project.readiness.ready ? null : 'not_ready'
}

const BAD_OUTPUT = ['invalid_model_output', 'model_invalid_json', 'invalid_json']

export function generationFailureText({ error, stage }: NonNullable<CreationProject['generation']>): string {
  // Without a stage there is no asset name to put in the sentence, so even a listed code falls
  // through to the general text.
  const isBadOutput = stage !== undefined && BAD_OUTPUT.includes(error?.code ?? '')
  if (isBadOutput) return `${ASSET_STAGE_NAMES[stage]}暂时没有整理好，可以重试。`
  // A missing error cuts the whole chain short, trim included, and leaves undefined for the
  // fallback sentence.
  return chineseTextOr(error?.message.trim(), '生成暂时没有完成，请重试。')
}
