import * as v from 'valibot'
import { decode, filledTrimmed, listOrEmpty } from '@/lib/decode'
import { ASSET_STAGES, workingRevision, type AssetStage, type CreationProject } from './creation-project'

export const filledTexts = listOrEmpty(filledTrimmed)

export type AssetStatus = 'missing' | 'draft' | 'confirmed' | 'needs_review'
type MaybeProject = CreationProject | null | undefined

/** Made by talking: the page sends no commands, it only shows. */
export const isNativeDirectionProject = (project: MaybeProject): boolean =>
  project?.executionPath === 'native_direction_v1'

export const hasBackgroundStage = (project: MaybeProject): boolean =>
  isNativeDirectionProject(project) || project?.assetFlow === 'five_assets'

export const assetStageOrder = (project: MaybeProject): readonly AssetStage[] =>
  hasBackgroundStage(project) ? ASSET_STAGES : ASSET_STAGES.filter((stage) => stage !== 'background')

export const assetStatus = (project: CreationProject, stage: AssetStage): AssetStatus =>
  project.assets[stage]?.status ?? 'missing'

export const assetContent = (project: CreationProject, stage: AssetStage): Record<string, unknown> =>
  workingRevision(project, stage)?.content ?? {}

export const hasAsset = (project: CreationProject, stage: AssetStage): boolean =>
  workingRevision(project, stage) !== null

export const isAssetConfirmed = (project: CreationProject, stage: AssetStage): boolean =>
  assetStatus(project, stage) === 'confirmed' && project.assets[stage]?.confirmed !== null

export const isGenerationBusy = (project: MaybeProject): boolean =>
  ['pending', 'running'].includes(project?.generation?.status ?? '')

export const isReviewMode = (project: MaybeProject): boolean =>
  project?.reviewLedger !== undefined && project.focus.mode === 'creation'

/** The making of an asset has failed. One with a revision to review hasn't, also if its generation has. */
export const hasFailedAt = (project: MaybeProject, stage: AssetStage): boolean =>
  hasGenerationFailedAt(project, stage) && !project?.generation?.reviewAssetRevisionId

export const hasGenerationFailedAt = (project: MaybeProject, stage: AssetStage): boolean =>
  project?.generation?.status === 'failed' && project.generation.stage === stage

/** With one of these the material is still to be assessed. */
export const UNASSESSED = ['readiness_not_assessed', 'outline_changed', 'outline_combo_changed']

/** Whether there is enough to write the story is still being found out. */
export function isReadinessAwaitingAssessment(project: MaybeProject): boolean {
  if (!project || !isAssetConfirmed(project, 'outline')) return false
  const { blockers, materialHash } = project.readiness
  return materialHash === '' || UNASSESSED.some((code) => blockers.includes(code))
}

export const readContent = <Schema extends v.GenericSchema>(
  project: CreationProject,
  stage: AssetStage,
  schema: Schema,
): v.InferOutput<Schema> => decode(schema, assetContent(project, stage))
