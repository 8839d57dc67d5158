import { assetCardTitle } from '../../project/asset-cards'
import { outlineChapterList } from '../../project/asset-details'
import { hasAsset, isNativeDirectionProject } from '../../project/asset-reading'
import type { AssetStage, CreationProject } from '../../project/creation-project'
import type { CreateChatConversation } from '../../chat/conversation/conversation-types'

type MaybeProject = CreationProject | null

/** Names what is being talked about: whose story it is, which one, and which part of it. */
export const discussionContextKey = (ownerId: string, storyId: string | null, project: MaybeProject): string => {
  const { mode = 'interview', stage = '', chapterId = '' } = project?.focus ?? {}
  return JSON.stringify([ownerId, storyId, mode, stage, chapterId])
}

/** Whether an action says yes to the very thing that is being talked about. */
export function isDiscussedObject(
  project: MaybeProject,
  { action, stage, chapterId }: { action: string; stage: AssetStage; chapterId?: string },
): boolean {
  const { focus } = project ?? {}
  if (focus?.mode !== 'creation' || focus.stage !== stage) return false
  return action === 'confirm_asset' || (action === 'confirm_chapter' && focus.chapterId === chapterId)
}

export interface FocusSwitchOption {
  stage: AssetStage
  label: string
}

const SWITCH_LABELS = { characters: '人物侧写', method: '创作方式', outline: '大纲' } as const
const SWITCH_STAGES = ['characters', 'method', 'outline'] as const

/** What else the talk could be about. */
export function focusSwitchOptions(project: MaybeProject): FocusSwitchOption[] {
  if (!project || isNativeDirectionProject(project) || project.focus.mode !== 'creation') return []
  return SWITCH_STAGES.filter((stage) => stage !== project.focus.stage && hasAsset(project, stage)).map((stage) => ({
    stage,
    label: SWITCH_LABELS[stage],
  }))
}

type ChatStanding = Pick<
  CreateChatConversation,
  'foregroundPreparing' | 'activePreset' | 'planProgressComplete' | 'assetProgressComplete'
>

/** What the talk is about, in a few words; empty in an interview. */
export function focusLabelOf(chat: ChatStanding, project: MaybeProject): string {
  if (chat.foregroundPreparing.value) return '正在连接记者，故事已在后台创作'
  if (chat.activePreset.value === 'novel-architect') {
    return chat.planProgressComplete.value ? '小说规划已确认' : '小说规划中'
  }
  if (chat.activePreset.value === 'story-curator') {
    return chat.assetProgressComplete.value ? '故事资产已确认' : '故事资产整理中'
  }
  const { mode, stage, chapterId } = project?.focus ?? {}
  if (!project || mode !== 'creation' || !stage) return ''
  const chapter = chapterId && outlineChapterList(project).find(({ id }) => id === chapterId)
  return `正在讨论：${chapter ? chapter.title : assetCardTitle(stage)}`
}
