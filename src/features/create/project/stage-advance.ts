import { ASSET_STAGE_NAMES, CONFIRM_LABELS } from './asset-cards'
import {
  assetStageOrder,
  hasAsset,
  hasBackgroundStage,
  hasFailedAt,
  isAssetConfirmed,
  isGenerationBusy,
  isNativeDirectionProject,
  isReviewMode,
} from './asset-reading'
import { workingRevision, type AssetStage, type CreationProject } from './creation-project'

/** Offers the next step of a story, in the chat. */
export interface StageAdvance {
  title: string
  text: string
  /** What the button says; it is also what it does. */
  action: string
  /** What the button beside it says, which only shows the asset. */
  view?: string
}

/** The next step of a story: something is still to be said to an asset that is there, or another one can be made. */
export interface NextStep {
  /** The asset that the step starts from. */
  stage: AssetStage
  does: 'make' | 'confirm' | 'choose' | 'look'
  /** What is made, also right after the yes to the present one. */
  next?: Exclude<AssetStage, 'direction'>
}

const FOLLOWING: Partial<Record<AssetStage, NextStep['next']>> = {
  background: 'characters',
  characters: 'method',
  method: 'outline',
}

/** In a story that is confirmed summary by summary: the asset to be made after the present one. */
export function reviewAdvanceStage(project: CreationProject): NextStep['next'] {
  const { mode, stage } = project.focus
  const next = stage && FOLLOWING[stage]
  if (!project.reviewLedger || mode !== 'creation' || !next) return undefined
  if (stage === 'background' && !hasBackgroundStage(project)) return undefined
  return isAssetConfirmed(project, stage) && !hasAsset(project, next) ? next : undefined
}

function isMethodChosen(project: CreationProject): boolean {
  const selected = workingRevision(project, 'method')?.content.selectedOptionId
  return typeof selected === 'string' && selected.trim() !== ''
}

/** What the talk leads has no steps here, and while something is being made there is nothing to do. */
export function nextStepOf(project: CreationProject | null | undefined): NextStep | null {
  if (!project || isNativeDirectionProject(project) || isGenerationBusy(project)) return null
  const order = assetStageOrder(project)
  const made = order.filter((one) => hasAsset(project, one))
  const open = made.find((one) => !isAssetConfirmed(project, one))
  // An asset may have been left out while its story couldn't be read. Without it nothing is written.
  const missing = order.findIndex((one) => !hasAsset(project, one))
  const stage = open ?? order[missing - 1] ?? made.at(-1)
  if (!stage) return null
  if (isReviewMode(project)) {
    const next = reviewAdvanceStage(project)
    return next && project.focus.stage ? { stage: project.focus.stage, does: 'make', next } : null
  }
  const following = order[order.indexOf(stage) + 1]
  const next = following && following !== 'direction' && !hasAsset(project, following) ? following : undefined
  // Its summaries are confirmed in the talk about it.
  if (open && project.reviewLedger) return { stage, does: 'look' }
  if (stage === 'method' && (open || next) && !isMethodChosen(project)) return { stage, does: 'choose' }
  if (!open) return next ? { stage, does: 'make', next } : null
  if (project.assetFlow === 'five_assets' || stage === 'direction') return { stage, does: 'confirm' }
  // The older flow says yes on the way to the next asset.
  return stage === 'characters' && !project.readiness.ready ? { stage, does: 'look' } : { stage, does: 'confirm', next }
}

const CHARACTERS = '人物侧写已经齐了，随时可以进入下一步。'
const METHOD = '创作方式已经选定了，随时可以进入下一步。'
const TEXTS: Readonly<Record<AssetStage, { open: string; confirmed: string }>> = {
  direction: { open: '请先确认这个故事方向。', confirmed: '故事方向已确认，可以进入下一步。' },
  background: { open: '请先确认这份故事背景。', confirmed: '故事背景已确认，可以进入人物侧写。' },
  characters: { open: CHARACTERS, confirmed: CHARACTERS },
  method: { open: METHOD, confirmed: METHOD },
  outline: { open: '大纲已经写好了。确认时，全部章节会一起确认。', confirmed: '' },
}

export function stageAdvanceOf(project: CreationProject | null | undefined): StageAdvance | null {
  const step = nextStepOf(project)
  if (!project || !step) return null
  const { stage, does, next } = step
  const title = ASSET_STAGE_NAMES[stage]
  const view = `查看${title}`
  if (does === 'look') return { title, text: `${title}还没有确认，可以接着看。`, action: view }
  if (does === 'choose') return { title, text: '先选定一种创作方式，再确认。', action: '选择创作方式' }
  const text = TEXTS[stage][does === 'confirm' ? 'open' : 'confirmed']
  if (!next) return { title, text, action: CONFIRM_LABELS[stage], view }
  const retry = hasFailedAt(project, next) ? '重试' : ''
  return { title, text, action: `${retry}生成${ASSET_STAGE_NAMES[next]}`, view }
}
