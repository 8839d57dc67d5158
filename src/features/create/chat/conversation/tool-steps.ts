import type { StreamStep } from '../messages/display-message'

const TOOL_STEP_LABELS: Readonly<Record<string, string>> = {
  story_assess_material: '整理素材并评估',
  story_ingest: '整理刚才的讲述',
  story_status: '查看素材',
  story_p1: '查看故事卡',
  story_asset_generate: '整理故事内容',
  asset_read: '读取故事资产',
  asset_write: '保存故事资产',
  confirmation_resolve: '记录您的确认',
  material_overview: '通读采访概览',
  material_timeline: '梳理时间顺序',
  material_digest: '整理事件索引',
  material_scene_index: '定位讲述场景',
  material_scene: '核对场景原话',
  material_message: '回看采访原文',
  material_search: '检索相关原话',
  material_person_quotes: '整理人物原话',
  asset_cast: '整理人物名单',
  asset_export: '打包故事资产',
  plan_read: '读取小说规划',
  plan_write: '保存小说规划',
  plan_check: '检查小说大纲',
  subagent: '审查小说大纲',
}

/** No step of its own: the turn waits until the interview's material is ready. */
export const WAITING_TOOL = 'interview_materials_wait'

/** They go on working after the reply, so the turn may take longer. */
export const BACKGROUND_GENERATION_TOOLS: readonly string[] = ['story_asset_generate', 'story_asset_update']

/** The same tool twice in a row is one step. */
export function withToolStep(steps: readonly StreamStep[], tool: string): StreamStep[] {
  const label = TOOL_STEP_LABELS[tool]
  const isGoingOn = label !== undefined && steps.at(-1)?.name === label
  const before = isGoingOn ? steps.slice(0, -1) : steps
  return [...before, { type: 'tool_call', name: label ?? '处理内容', status: 'running' }]
}

export const finishedSteps = (steps: readonly StreamStep[] = []): StreamStep[] =>
  steps.map((step) => ({ ...step, status: 'done' }))
