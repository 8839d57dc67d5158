/*
 * Turns a production record into what the preparation screen shows and allows: a status, a
 * message, a retry label, the actions open for an item and the rows of requirements. These are
 * pure functions of the record. Their checks run in a fixed order, and the first that fits
 * decides, so moving one changes what is shown when several apply.
 */
import { isOneOf } from '@/lib/text-values'
import type { PromoCreationRecord, PromoItem } from './creation-record'

export type PromoPreparationStatus = 'stopped' | 'ready' | 'unavailable' | 'blocked' | 'preparing' | 'unknown'

/**
 * An ended production is stopped whatever else it holds, and items make it ready even if the
 * assembly is blocked. Requirements alone count only after the blocked and running states have
 * been ruled out.
 */
export function promoPreparationStatus(creation: PromoCreationRecord): PromoPreparationStatus {
  const { state, revocation_pending: isEnding, items, assembly, requirements } = creation
  if (state === 'abandoned' || isEnding) return 'stopped'
  if (items.length > 0) return 'ready'
  if (assembly?.state === 'authorization_required') return 'unavailable'
  if (assembly?.state === 'blocked') return 'blocked'
  if (isOneOf(assembly?.state, 'queued', 'preparing', 'waiting_requirements')) return 'preparing'
  if (requirements) return 'ready'
  // Waiting for candidates means preparing only while there are neither items nor requirements.
  return assembly?.state === 'waiting_candidates' ? 'preparing' : 'unknown'
}

/**
 * The value type includes undefined, so a code that isn't listed has to be dealt with by the
 * caller.
 */
const ISSUE_MESSAGES: Readonly<Record<string, string | undefined>> = {
  creation_hard_budget_exceeded: '准备已暂停：原任务达到预算上限，需处理预算限制后再检查',
  video_project_budget_exceeded: '准备已暂停：制作预算已用尽，需处理预算限制后再检查',
  creation_shared_budget_conflict: '准备已暂停：原任务与当前配置不一致，需恢复原任务配置',
  creation_shared_budget_scope: '准备已暂停：原任务的预算配置需要核对',
  invalid_extraction_output: '准备已暂停：分镜已完成，资产需求整理未通过检查，需修复原提取结果',
  requirement_plan_locked: '准备已暂停：已有需求计划与本次整理结果不同，需核对原计划',
  creation_original_unresolved: '准备已暂停：原创作任务尚未完成，需先处理原任务',
  storyboard_draft_invalid: '准备已暂停：原分镜草稿未通过交付校验，原稿已保留；可核对原稿后沿原任务继续',
  storyboard_delivery_missing: '准备已暂停：原任务缺少可用的分镜草稿，需先处理交付问题',
  storyboard_recovery_exit_unconfirmed: '准备已暂停：原执行尚未确认结束，需先核对原执行状态',
  storyboard_recovery_changed: '准备已暂停：原稿或固定版本已变化，需先核对原任务',
}

/**
 * A planned next attempt outweighs the issue code, since the system will go on by itself. Then
 * comes the code's own message, and last a general one that depends on the state.
 */
function pausedMessage({
  state,
  issue_code: issue,
  next_attempt_at: next,
}: NonNullable<PromoCreationRecord['assembly']>) {
  if (next !== null) return '准备服务暂时中断，系统会稍后自动检查；已有成果已保留'
  const message = ISSUE_MESSAGES[issue ?? '']
  if (message) return message
  return state === 'authorization_required'
    ? '准备已暂停：服务配置或访问权限需要恢复，已有成果已保留'
    : '准备已暂停，已有成果已保留；问题处理后可重新检查准备'
}

/** Empty when there is nothing to say. */
export function promoPreparationMessage(creation: PromoCreationRecord): string {
  // Ending and ended come first, so no progress is announced for a production that is closing.
  const { state, revocation_pending: isEnding, items, assembly, requirements } = creation
  if (isEnding || state === 'revoking') return '本次制作正在结束，进度已保留'
  if (state === 'abandoned') return '本次制作已结束'
  // Both paused states get their message here, so the checks below see only an assembly that isn't
  // paused, or none.
  if (assembly && isOneOf(assembly.state, 'authorization_required', 'blocked')) return pausedMessage(assembly)
  if (assembly?.state === 'workbench_ready') return '故事资产工作台已就绪，可以选用素材或生成资产'
  if (assembly?.issue_code === 'creation_saved_draft_pending') {
    return '正在核对原分镜草稿并补交，已有成果和原任务编号已保留'
  }
  // Both must be missing. Items without requirements already give something to work on.
  if (!requirements && items.length === 0) return '正在等待故事资产需求，可保存后稍后继续'
  if (requirements?.preparation_only) return '故事需求已整理，资产制作功能升级中'
  // One item under revision is enough to show this, even if others are waiting to be accepted.
  if (items.some((item) => item.state === 'feedback')) return '修改意见已提交，正在等待新的候选'
  return items.length > 0 ? '' : '故事需求已整理，候选资产尚未就绪'
}

export const promoPreparationRetryLabel = ({ assembly }: PromoCreationRecord): string =>
  assembly?.issue_code === 'storyboard_draft_invalid' ? '核对原稿并继续' : '重新检查准备'

/**
 * An item can be acted on only while it waits and its production is neither ending, ended nor
 * limited to preparation.
 */
const isOpen = (creation: PromoCreationRecord, item: PromoItem): boolean =>
  !creation.revocation_pending &&
  creation.state !== 'abandoned' &&
  !creation.requirements?.preparation_only &&
  item.state === 'waiting'

/**
 * An identity can be accepted without media, while everything else needs at least one medium to
 * look at.
 */
export const canAcceptPromoItem = (creation: PromoCreationRecord, item: PromoItem): boolean =>
  isOpen(creation, item) && (item.subject.kind === 'character_identity' || item.subject.media.length > 0)

/**
 * Feedback needs exactly one medium, so that it is clear what the comment refers to. Characters
 * are left out.
 */
export const canSendPromoFeedback = (creation: PromoCreationRecord, item: PromoItem): boolean =>
  isOpen(creation, item) && isOneOf(item.subject.kind, 'prop', 'scene') && item.subject.media.length === 1

const NAMES = { character: '角色', prop: '道具', scene: '场景' } as const

/** What the story asks for, numbered by its kind. Identities and looks are counted together. */
export function promoRequirementRows({ requirements, items }: PromoCreationRecord) {
  // Without requirements the items stand in for them, flattened to the same shape so that one loop
  // serves both.
  const wanted = requirements?.bindings ?? items.map(({ item_ref, subject }) => ({ item_ref, ...subject }))
  const counts = { character: 0, prop: 0, scene: 0 }
  return wanted.map((binding) => {
    // Identities and looks both fall to character and so share its counter. An identity, a look
    // and a prop in this order become 角色 1, 角色造型 2 and 道具 1.
    const kind = binding.kind === 'prop' || binding.kind === 'scene' ? binding.kind : ('character' as const)
    // Rows made from items have no requirement id, so their required and fulfillment end up as
    // null.
    const summary =
      'requirement_id' in binding
        ? requirements?.summary?.find((entry) => entry.requirement_id === binding.requirement_id)
        : undefined
    // Raised before the name is built, so numbering starts at 1.
    counts[kind] += 1
    return {
      itemRef: binding.item_ref,
      kind,
      name: `${binding.kind === 'character_look' ? '角色造型' : NAMES[kind]} ${counts[kind]}`,
      description: binding.definition,
      required: summary?.required ?? null,
      fulfillment: summary?.fulfillment_mode ?? null,
      item: items.find((item) => item.item_ref === binding.item_ref) ?? null,
    }
  })
}
export type PromoRequirementRow = ReturnType<typeof promoRequirementRows>[number]
