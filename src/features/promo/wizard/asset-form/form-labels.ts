/*
 * Picks the form's title and the text of its action from the asset's kind, its origin and the
 * progress flags. In `assetFormAction` the first match wins, so the order of its checks decides
 * which of several flags is shown.
 */
import { kindNoun } from '../../workbench/tiles/asset-names'
import type { PromoAssetKind } from '../../workbench/tiles/stage-requirement'
import type { PromoAssetOrigin } from './asset-draft'

export function assetFormTitle(kind: PromoAssetKind, origin: PromoAssetOrigin): string {
  if (kind === 'character') return origin === 'photo' ? '创建真人角色资产' : 'AI生成角色资产'
  return origin === 'photo' ? `上传${kindNoun(kind)}照片` : `AI生成${kindNoun(kind)}资产`
}

export interface AssetFormProgress {
  submitting?: boolean
  checkingGeneration?: boolean
  retryGeneration?: boolean
  generationRecoveryLabel?: string
  generating?: boolean
  personGenerationStage?: string
  useOnSuccess?: boolean
}

export const isAssetFormWorking = ({ checkingGeneration, generating, submitting }: AssetFormProgress): boolean =>
  Boolean(checkingGeneration || generating || submitting)

export function assetFormAction(kind: PromoAssetKind, progress: AssetFormProgress): string {
  const isWorking = isAssetFormWorking(progress)
  if (progress.checkingGeneration) return '核对中…'
  // Running work outranks a retry: with `retryGeneration` and `submitting` set and no person
  // stage, the text is 提交中…. An empty recovery label is kept, as `??` replaces only a missing one.
  if (progress.retryGeneration && !isWorking) return progress.generationRecoveryLabel ?? '重试'
  if (progress.personGenerationStage === 'preparing') return '正在准备人物…'
  if (progress.personGenerationStage === 'loading') return '正在加载结果…'
  if (progress.generating) return `正在生成${kindNoun(kind)}…`
  // Checking and generating have returned by now, so only `submitting` can be left.
  if (isWorking) return '提交中…'
  if (progress.useOnSuccess && kind !== 'character') return '创建并使用'
  return `生成${kind === 'character' ? '角色' : kindNoun(kind)}资产`
}
