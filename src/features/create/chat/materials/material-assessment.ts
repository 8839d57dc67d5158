/*
 * Holds the vocabulary of material assessments and the small functions that read and translate it.
 * The tables serve as data and as the source of types: the names of dimensions and richness levels
 * are taken from their keys. A reason is looked up in three tables before its own text is
 * considered. Text helpers at the end trim what comes in and drop what is empty, for the error
 * codes as well as for lists of reasons.
 */
import { chineseTextOr } from '@/lib/chinese-text'
import { isObjectRecord } from '@/lib/object-record'

export const MATERIAL_DIMENSION_LABELS = {
  person: '人物',
  event: '事件',
  emotion: '情感',
  conflict: '冲突',
  detail: '细节',
} as const
export type MaterialDimension = keyof typeof MATERIAL_DIMENSION_LABELS
/**
 * Object.keys is typed as string[], hence the cast. The order is that of the table above, so
 * moving a label there moves it here.
 */
export const MATERIAL_DIMENSIONS = Object.keys(MATERIAL_DIMENSION_LABELS) as MaterialDimension[]

export const MATERIAL_RICHNESS_COPY = {
  missing: '还没有来源',
  sparse: '有来源，但仍有可补充的丰富度缺口',
  sufficient: '已可识别，即使还有可选缺口',
  rich: '当前已评估信号没有剩余缺口，不表示素材已经全面',
} as const
/**
 * A level added to the table widens this type and the list below with it.
 */
export type MaterialRichness = keyof typeof MATERIAL_RICHNESS_COPY
export const MATERIAL_RICHNESS_LEVELS = Object.keys(MATERIAL_RICHNESS_COPY) as MaterialRichness[]

/** What an assessment came to, with the server's name for it. */
export const MATERIAL_ASSESSMENT_CODES = {
  ready_for_card: 'material_assessment_ready_for_card',
  needs_key_confirmation: 'needs_key_confirmation',
  ineligible: 'material_assessment_ineligible',
  snapshot_unreadable: 'snapshot_unreadable',
  snapshot_version_mismatch: 'snapshot_version_mismatch',
  unparseable: 'material_assessment_unparseable',
  endpoint_unavailable: 'creation_material_assessment_unavailable',
} as const

export const STORY_CARD_NOT_READY_MESSAGE = '本轮还不能确认生成故事卡，请先继续采访或等待复核。'
/**
 * Also a key of ASSESSMENT_GAP_LABELS; the two have to change together, or the gap loses its
 * label.
 */
export const INVITE_VOLUNTARY_ORDER_GAP = 'invite-voluntary-order'

// The server gives its reasons in English; these are the ones that people see.
export const ASSESSMENT_SOURCED_REASONS: Readonly<Record<string, string>> = {
  'sourced person bound to the assessment snapshot': '当前评估快照已绑定到来源人物',
  'sourced event bound to the assessment snapshot': '当前评估快照已绑定到来源事件',
}

export const ASSESSMENT_GAP_LABELS: Readonly<Record<string, string>> = {
  process: '决策过程',
  completeness: '经过完整度',
  'boundary-scope': '长期范围',
  'boundary-definition': '边界含义',
  'schedule-detail': '安排细节',
  'emotion-cause': '情绪原因',
  'necessity-reason': '必要性理由',
  'arrangement-background': '安排背景',
  aftermath: '事后发展',
  'earlier-experience': '更早经历',
  'emotion-timing': '情绪时机',
  'invite-voluntary-order': '邀请与自愿时序',
}

/**
 * Keys are matched whole and with their case, so a server text that changes by one letter is no
 * longer found.
 */
export const ASSESSMENT_REASON_COPY: Readonly<Record<string, string>> = {
  'necessary facts are sourced; richness gaps stay optional': '必要事实已有来源；丰富度缺口保持可选',
  'no sourced person': '还没有可绑定的来源人物',
  'no sourced event': '还没有可绑定的来源事件',
  insufficient_materials: '当前素材还不够',
  'key facts hold; low richness must not reject': '关键事实成立；低丰富度不得拒卡',
  'same-person/event sourced this-incident voluntary refusal; optional unknown earlier-experience deepening':
    '同一人物与事件已绑定这次自愿拒绝；更早经历仍可选用补充',
}

/** A reason that is Chinese already is shown as it is; an unknown English one is not. */
export function localizeAssessmentReason(reason: string, fallback = ''): string {
  const text = reason.trim()
  // A blank reason gives '' even when there is a fallback; that is meant for texts that can't be
  // shown.
  if (!text) return ''
  const tables = [ASSESSMENT_SOURCED_REASONS, ASSESSMENT_GAP_LABELS, ASSESSMENT_REASON_COPY]
  // Object.hasOwn keeps a reason such as 'constructor' from finding something inherited. The first
  // table that has the text wins.
  const known = tables.find((table) => Object.hasOwn(table, text))?.[text]
  return known ?? chineseTextOr(text, fallback)
}

export type AssessmentErrorCode = 'snapshot_unreadable' | 'snapshot_version_mismatch' | 'endpoint_unavailable'

/** Failures carry their code in one of several places. `normalize` knows the codes of the conversation's snapshots. */
export function assessmentErrorCode(
  failure: unknown,
  normalize: (code: unknown) => AssessmentErrorCode | null,
): AssessmentErrorCode | null {
  if (!isObjectRecord(failure)) return null
  const { code, errorCode, serverCode, error, kind } = failure
  // The order is the priority: the first place whose code `normalize` knows decides. If it knows
  // 'b' but not 'a', { code: 'a', error: { code: 'b' } } gives what it makes of 'b'. The last
  // place hands over the code of a system error untrimmed and whatever its type.
  const places = [
    trimmedTextOrNull(code),
    trimmedTextOrNull(errorCode),
    trimmedTextOrNull(serverCode),
    typeof error === 'string' ? error : null,
    isObjectRecord(error) ? trimmedTextOrNull(error.code) : null,
    kind === 'system_error' ? code : null,
  ]
  for (const place of places) {
    // Empty places are passed on as null, so `normalize` has to cope with that.
    const found = normalize(place)
    if (found) return found
  }
  return null
}

export const isAssessmentObject = isObjectRecord

export function trimmedTextOrNull(value: unknown): string | null {
  // `||` and not `??`, so that a text of blanks becomes null as well.
  return typeof value === 'string' ? value.trim() || null : null
}

export function joinReasons(reasons: readonly unknown[]): string {
  // Only filled texts are joined: [' a ', null, 'b'] gives 'a；b', and a list without any gives ''.
  return filledTexts(reasons).join('；')
}

export function uniqueTrimmed(values: readonly unknown[]): string[] {
  // Trimmed before they are compared, so 'a' and 'a ' are one. A Set keeps the order of first
  // appearance.
  return [...new Set(filledTexts(values))]
}

/**
 * The functions above read this constant only when they run, so they must not be called while the
 * module is still loading.
 */
const filledTexts = (values: readonly unknown[]): string[] =>
  values.map(trimmedTextOrNull).filter((text) => text !== null)
