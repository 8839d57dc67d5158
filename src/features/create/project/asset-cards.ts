/*
 * Builds the cards that show a project's assets, one for each stage in the project's own order. A
 * card joins the stage's status, a summary line, details that only some stages have, and its
 * actions. The first action leads on to the next stage or repeats a failed one, and the second
 * goes back to the interview. Actions that start work get their disabled state from one shared
 * rule, while those that only show an asset bypass it. The project is read and not changed.
 */
import * as v from 'valibot'
import { trimmedOrEmpty } from '@/lib/decode'
import {
  backgroundDetails,
  methodOptionList,
  outlineChapterList,
  personProfileList,
  type BackgroundDetails,
  type MethodOption,
  type OutlineChapter,
  type PersonProfile,
} from './asset-details'
import {
  assetContent,
  assetStageOrder,
  assetStatus,
  hasAsset,
  hasBackgroundStage,
  hasFailedAt,
  isAssetConfirmed,
  isGenerationBusy,
  isNativeDirectionProject,
  type AssetStatus,
} from './asset-reading'
import { ASSET_CARD_TITLES, workingRevision, type AssetStage, type CreationProject } from './creation-project'

/**
 * The Record type makes a status without a label a type error. The same holds for the stage tables
 * below.
 */
export const ASSET_STATUS_LABELS: Readonly<Record<AssetStatus, string>> = {
  missing: '待补',
  draft: '草稿',
  confirmed: '已确认',
  needs_review: '待复核',
}

export const ASSET_STAGE_NAMES: Readonly<Record<AssetStage, string>> = {
  direction: '故事方向',
  background: '故事背景',
  characters: '人物侧写',
  method: '创作方式',
  outline: '大纲',
}

export const CONFIRM_LABELS: Readonly<Record<AssetStage, string>> = {
  direction: '确认故事方向',
  background: '确认故事背景',
  characters: '确认人物侧写',
  method: '确认创作方式',
  outline: '确认整本大纲',
}

export interface AssetAction {
  /**
   * An action that only shows an asset still has a `generate_` kind. Whoever handles it has to
   * look at `viewStage` first, or it would start a generation.
   */
  kind: string
  label: string
  disabled: boolean
  /** The action only shows this stage's asset. */
  viewStage?: AssetStage
}

export interface AssetCard {
  stage: AssetStage
  title: string
  status: AssetStatus
  statusLabel: string
  summary: string
  /** What is confirmed; null without a draft. */
  reviewedHash: string | null
  confirmLabel: string
  actions: AssetAction[]
  background?: BackgroundDetails
  people?: PersonProfile[]
  options?: MethodOption[]
  chapters?: OutlineChapter[]
}

/** What the page knows of the story's writing. */
export interface WritingProgress {
  completedNovel: boolean
  novelGenerating: boolean
}

export const assetCardTitle = (stage: AssetStage): string => ASSET_CARD_TITLES[stage]

/**
 * A running generation blocks all kinds but the two named here. A `disabled` that is already true
 * stays true for those as well.
 */
export const isAssetActionDisabled = (
  project: CreationProject | null | undefined,
  kind: string,
  disabled: boolean,
): boolean => disabled || (isGenerationBusy(project) && kind !== 'continue_interview' && kind !== 'resume_creation')

export function creationAssetCards(project: CreationProject, progress: WritingProgress): AssetCard[] {
  const isNative = isNativeDirectionProject(project)
  // Native direction projects keep only the actions that show something: an asset, or the finished
  // novel. Their "continue interview" action is dropped, so a card may be left with none.
  const isKept = ({ kind, viewStage }: AssetAction): boolean =>
    !isNative || viewStage !== undefined || (kind === 'generate_novel' && progress.completedNovel)
  return assetStageOrder(project).map((stage) => {
    const status = assetStatus(project, stage)
    const actions = [primaryAction(project, stage, progress), act(project, 'continue_interview', '继续采访')]
    return {
      stage,
      status,
      title: ASSET_CARD_TITLES[stage],
      statusLabel: ASSET_STATUS_LABELS[status],
      summary: assetSummaryLine(project, stage),
      reviewedHash: project.assets[stage]?.draft?.hash ?? null,
      confirmLabel: CONFIRM_LABELS[stage],
      actions: actions.filter(isKept),
      ...DETAILS[stage](project),
    }
  })
}

/**
 * Spread last into the card, so a field of the same name would override the common one. Stages
 * without an entry of a kind leave that field off the card.
 */
const DETAILS: Readonly<Record<AssetStage, (project: CreationProject) => Partial<AssetCard>>> = {
  direction: () => ({}),
  background: (project) => ({ background: backgroundDetails(project) }),
  characters: (project) => ({ people: personProfileList(project) }),
  method: (project) => ({ options: methodOptionList(project) }),
  outline: (project) => ({ chapters: outlineChapterList(project) }),
}

const act = (project: CreationProject, kind: string, label: string, disabled = false): AssetAction => ({
  kind,
  label,
  disabled: isAssetActionDisabled(project, kind, disabled),
})

/**
 * The keys are also the stages that `leadTo` and `retry` accept. A new target needs a label in
 * both tables.
 */
const VIEW_LABELS = { background: '查看故事背景', characters: '查看人物侧写', outline: '查看大纲' }
const MAKE_LABELS = { background: '生成故事背景', characters: '生成人物侧写', outline: '生成大纲' }

/** Leads to the next asset: shows it when it is there, else makes it. */
function leadTo(project: CreationProject, stage: keyof typeof VIEW_LABELS, mayMake: boolean, mayView = true) {
  const kind = `generate_${stage}`
  const hasFailed = hasFailedAt(project, stage)
  // A failed stage is offered for a retry even when an older asset exists. Showing does not go
  // through `act`, so it stays possible while a generation is running.
  if (mayView && !hasFailed && hasAsset(project, stage)) {
    return { kind, label: VIEW_LABELS[stage], disabled: false, viewStage: stage }
  }
  // After a failed background the label becomes "重试生成故事背景", else it is "生成故事背景". Without `mayMake`
  // the button is there but disabled.
  return act(project, kind, hasFailed ? `重试${MAKE_LABELS[stage]}` : MAKE_LABELS[stage], !mayMake)
}

const retry = (project: CreationProject, stage: keyof typeof VIEW_LABELS, disabled = false): AssetAction =>
  act(project, `generate_${stage}`, `重试${MAKE_LABELS[stage]}`, disabled)

/**
 * Picks the step that follows from this stage. For all stages but the direction, a failure of the
 * stage itself comes first, since there is nothing sound to build on until it is repeated.
 */
function primaryAction(project: CreationProject, stage: AssetStage, progress: WritingProgress): AssetAction {
  const isConfirmed = isAssetConfirmed(project, stage)
  switch (stage) {
    case 'direction':
      // Projects without a background stage go straight from the direction to the characters.
      return leadTo(project, hasBackgroundStage(project) ? 'background' : 'characters', isConfirmed)
    case 'background':
      if (hasFailedAt(project, 'background')) return retry(project, 'background')
      // Confirmation is asked for both making and viewing. With characters present but the
      // background unconfirmed, the card shows a disabled "生成人物侧写" instead of "查看人物侧写".
      return leadTo(project, 'characters', isConfirmed, isConfirmed)
    case 'characters': {
      // Characters build on the background, so their retry waits for its confirmation. Where the
      // project has no such stage, nothing holds it back.
      const lacksBackground = hasBackgroundStage(project) && !isAssetConfirmed(project, 'background')
      if (hasFailedAt(project, 'characters')) return retry(project, 'characters', lacksBackground)
      return act(project, 'discuss_method', methodLabel(project), !isConfirmed)
    }
    case 'method':
      // A failed discussion can be repeated without a confirmed method, because the default leaves
      // the action enabled.
      if (hasFailedAt(project, 'method')) return act(project, 'discuss_method', methodLabel(project))
      return leadTo(project, 'outline', isConfirmed)
    case 'outline':
      return writingAction(project, progress)
  }
}

function methodLabel(project: CreationProject): string {
  if (hasFailedAt(project, 'method')) return '重试讨论故事创作方式'
  return hasAsset(project, 'method') ? '继续讨论故事创作方式' : '讨论故事创作方式'
}

/**
 * The order decides. A failed outline is retried even when a finished novel exists, and a finished
 * novel goes before one that is being generated. A ready project can generate at once, while one
 * with only a confirmed outline first has its readiness assessed.
 */
function writingAction(project: CreationProject, { completedNovel, novelGenerating }: WritingProgress): AssetAction {
  if (hasFailedAt(project, 'outline')) return retry(project, 'outline')
  if (completedNovel) return act(project, 'generate_novel', '查看已有成稿')
  if (novelGenerating) return act(project, 'generate_novel', '生成中…', true)
  if (project.readiness.ready) return act(project, 'generate_novel', '生成故事')
  if (isAssetConfirmed(project, 'outline')) return act(project, 'assess_readiness', '准备生成故事')
  return act(project, 'generate_novel', '待补', true)
}

export function assetSummaryLine(project: CreationProject, stage: AssetStage): string {
  const content = assetContent(project, stage)
  // Asset content is untyped, so fields are read by name. A missing or misshapen list counts as 0
  // instead of throwing.
  const read = (name: string): string => v.parse(trimmedOrEmpty, content[name])
  const count = (name: string): number => (Array.isArray(content[name]) ? content[name].length : 0)
  const revision = workingRevision(project, stage)
  const script = revision?.script.trim() ?? ''
  switch (stage) {
    case 'direction': {
      // The first text that is not empty wins, with the script ahead of the content fields. A
      // revision without any of them is told apart from no revision at all.
      const told = script || read('summary') || read('promise') || read('scope')
      return told || (revision ? '方向草稿已保存，概括待整理。' : '还没有整理好的故事方向。')
    }
    case 'background':
      if (script) return script
      // Only reached without a script. Three entries give "已整理 3 条背景条目…", and none gives the line
      // that the background is not ready.
      return count('entries') > 0
        ? `已整理 ${count('entries')} 条背景条目，可查看年代、地点及来源。`
        : '故事背景还没有整理好。'
    case 'characters': {
      // The fallback also stands before the count: two people without a summary give "人物关系与经历仍在整理。
      // 已整理 2 位人物。".
      const summary = read('summary') || '人物关系与经历仍在整理。'
      return count('people') > 0 ? `${summary} 已整理 ${count('people')} 位人物。` : summary
    }
    case 'method':
      return titleOfMethod(project) || '创作方式还可以继续讨论。'
    case 'outline':
      return read('summary') || '整本大纲还在整理。'
  }
}

/**
 * Takes the selected option, else the first. An empty list gives an empty title, which the caller
 * replaces with its own line.
 */
function titleOfMethod(project: CreationProject): string {
  const options = methodOptionList(project)
  return (options.find(({ selected }) => selected) ?? options[0])?.title ?? ''
}
