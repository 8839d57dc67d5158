import { hasAsset, hasBackgroundStage, isAssetConfirmed, isNativeDirectionProject } from './asset-reading'
import { workingRevision, type AssetStage, type CreationProject } from './creation-project'

/** Offers the step to the next asset, in the chat. */
export interface StageAdvance {
  title: string
  text: string
  /** What the button says; it is also what it does. */
  action: string
}

const FOLLOWING: Partial<Record<AssetStage, AssetStage>> = {
  background: 'characters',
  characters: 'method',
  method: 'outline',
}

/** In a story that is confirmed summary by summary: the asset to be made after the present one. */
export function reviewAdvanceStage(project: CreationProject): AssetStage | undefined {
  const { mode, stage } = project.focus
  const next = stage && FOLLOWING[stage]
  if (!project.reviewLedger || mode !== 'creation' || !next) return undefined
  if (stage === 'background' && !hasBackgroundStage(project)) return undefined
  return isAssetConfirmed(project, stage) && !hasAsset(project, next) ? next : undefined
}

export function stageAdvanceOf(project: CreationProject | null | undefined): StageAdvance | null {
  const stage = doneStageOf(project)
  if (!project || !stage) return null
  const isFiveStep = project.assetFlow === 'five_assets'
  const isConfirmed = (stage: AssetStage): boolean => project.assets[stage]?.status === 'confirmed'
  if (stage === 'background') {
    return isConfirmed(stage)
      ? { title: '故事背景', text: '故事背景已确认，可以进入人物侧写。', action: '生成人物侧写' }
      : { title: '故事背景', text: '请先确认这份故事背景。', action: '确认故事背景' }
  }
  if (stage === 'characters') {
    const action = !isFiveStep || isConfirmed(stage) ? '生成创作方式' : '确认人物侧写'
    return { title: '人物侧写', text: '人物侧写已经齐了，随时可以进入下一步。', action }
  }
  if (stage === 'method') {
    const action = !isFiveStep || isConfirmed(stage) ? '生成大纲' : '确认创作方式'
    return { title: '创作方式', text: '创作方式已经选定了，随时可以进入下一步。', action }
  }
  return null
}

type DoneStage = 'background' | 'characters' | 'method'

/** The asset from which the next one can be reached. */
export function doneStageOf(project: CreationProject | null | undefined): DoneStage | null {
  if (!project || isNativeDirectionProject(project)) return null
  const { focus, assets, readiness } = project
  const isFiveStep = project.assetFlow === 'five_assets'
  if (project.reviewLedger) {
    const next = reviewAdvanceStage(project)
    if (next === 'characters') return isFiveStep ? 'background' : null
    return next === 'method' ? 'characters' : next === 'outline' ? 'method' : null
  }
  // The talk about an asset ends with the yes to it. The next step is offered all the same.
  const isDone = focus.stage !== undefined && isAssetConfirmed(project, focus.stage)
  if (focus.mode !== 'creation' && !isDone) return null
  const isOver = (stage: AssetStage, next: AssetStage): boolean =>
    focus.stage === stage && hasAsset(project, stage) && !hasAsset(project, next)
  if (focus.stage === 'background') return isFiveStep && isOver('background', 'characters') ? 'background' : null
  if (focus.stage === 'characters') {
    const isDrafted = readiness.ready && Boolean(assets.characters?.draft) && !assets.method?.draft
    return (isFiveStep ? isOver('characters', 'method') : isDrafted) ? 'characters' : null
  }
  if (focus.stage !== 'method') return null
  const selected = workingRevision(project, 'method')?.content.selectedOptionId
  const hasOutline = Boolean(assets.outline?.draft) || assets.outline?.status === 'confirmed'
  return typeof selected === 'string' && selected.trim() && !hasOutline ? 'method' : null
}
