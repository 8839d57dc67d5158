/*
 * Turns a project's readiness into a sentence for the teller and into a coarse state that can
 * serve as part of a key. The sentence comes from a chain of checks in which the first match wins,
 * from specific blockers down to a general text.
 */
import { isReadinessAwaitingAssessment, UNASSESSED } from '../../project/asset-reading'
import type { CreationProject } from '../../project/creation-project'
import { readTexts } from './contract-lines'

const CHECKING = '正在核对素材，稍后这里会出现确认卡。'
const NOT_CHECKED = '这次没能完成素材核对，可以稍后再试一次。'

type Test = (blocker: string) => boolean
const is =
  (...codes: string[]): Test =>
  (blocker) =>
    codes.includes(blocker)

const ISSUES: readonly [Test, string][] = [
  [is('materials_unavailable'), '暂时读不到你的采访素材，稍后再试一次。'],
  [is('readiness_unavailable', 'readiness_not_verified'), NOT_CHECKED],
  [is('readiness_not_assessed'), CHECKING],
  [(blocker) => blocker.endsWith('_not_confirmed'), '还有资产没有确认完，可以回到对应阶段确认。'],
]
const OTHER_ISSUE = '还有写作要求或事实待核对；补充意见可以优先用于正文，无需同步修改大纲。'

/** Why a story can't be written yet, as its teller is told. */
export function readinessIssueText(
  project: CreationProject | null | undefined,
  { assessmentStalled = false } = {},
): string | null {
  if (!project || project.readiness.ready) return null
  if (isReadinessAwaitingAssessment(project)) return assessmentStalled ? NOT_CHECKED : CHECKING
  // Without blockers there is nothing to explain, so the result is null even though the story
  // isn't ready.
  const blockers = [...new Set(readTexts(project.readiness.blockers))]
  if (blockers.length === 0) return null
  if (blockers.includes('outline_scenes_missing')) return '大纲还没有安排正文场景，请先完善大纲后再开始写故事。'
  if (blockers.some((blocker) => blocker.startsWith('readiness_mapping_incomplete:'))) return NOT_CHECKED
  const scenes = new Set(blockers.map(sceneWithoutMaterial).filter(Boolean))
  if (scenes.size > 0) return `还有 ${scenes.size} 个场景缺少你讲过的细节支撑，可以在对话里补充。`
  // The order of ISSUES decides, not that of the blockers.
  return ISSUES.find(([test]) => blockers.some(test))?.[1] ?? OTHER_ISSUE
}

/**
 * Reads the scene id from two spellings: 'scene_material_missing: scene-1' and 'scene-1：…' both
 * give 'scene-1', which the caller's set counts once.
 */
const sceneWithoutMaterial = (blocker: string): string | undefined =>
  /^scene_material_missing:\s*(\S+)/.exec(blocker)?.[1] ?? /^(scene[-_][\w-]+)\s*[:：]/.exec(blocker)?.[1]

export function contractReadinessState({ readiness }: CreationProject): 'ready' | 'blocked' | 'pending' {
  if (readiness.ready) return 'ready'
  const isAssessed = !readiness.blockers.some((blocker) => UNASSESSED.includes(blocker))
  // 'blocked' needs a finished assessment with both hashes; if either is missing, the state is
  // still 'pending'.
  return isAssessed && readiness.materialHash && readiness.outlineHash ? 'blocked' : 'pending'
}
