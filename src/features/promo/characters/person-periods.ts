import { digestJson } from '../workbench/run-states'
import type { PromoRequirement } from '../workbench/records/workspace'

const AGE_STAGE = /(?:^|[\s（(·，,:：/])(幼年|少年|青年|中年|老年)(?:时期|阶段|期)?(?=$|[\s（）()·，,:：/])/

/** "青年时期" and "主角·青年" both tell of "青年"; "青年人" tells of nothing. */
export const ageStageOf = (label: string): string | undefined => AGE_STAGE.exec(label.trim())?.[1]

export const periodStageLabel = (label: string): string => ageStageOf(label) ?? '阶段未明确'

/** The period that is called so, or else one of the same age. */
export function findPeriodByLabel<Period extends { label: string }>(
  periods: readonly Period[],
  label: string,
): Period | undefined {
  const stage = ageStageOf(label)
  return (
    periods.find((period) => period.label === label) ??
    (stage ? periods.find((period) => ageStageOf(period.label) === stage) : undefined)
  )
}

/** Stays the same for one label, whichever period serves it. */
export function previewPeriodId(label: string, period?: { period_id: string; label: string }): string {
  if (!period) return `missing-${label}`
  return period.label === label ? period.period_id : digestJson(['person-period', label])
}

export type AssetKind = 'character' | 'prop' | 'scene'

const KIND_PREFIX = { prop: /^(?:关键道具|道具)\s*[·•|：:]\s*/, scene: /^场景\s*[·•|：:]\s*/ }
const KIND_NAME = { prop: '道具', scene: '场景' }
const BRACKETED = /[（(]([^（）()]*)[）)]/g
/** Where something stands in the picture, or when: of use to whoever draws it, not to whoever reads its name. */
const DRAWING_NOTE = /^(?:左起|从左|贯穿|与.+同款|\d{4}年(?:$|[，,\s]))/s

/** A name as people read it. */
export function cleanAssetName(name: string, kind: AssetKind): string {
  if (kind === 'character') return name.trim() || '人物'
  return (
    name
      .trim()
      .replace(KIND_PREFIX[kind], '')
      .replace(BRACKETED, (part, content: string) => (DRAWING_NOTE.test(content.trim()) ? '' : part))
      .split(/\s*[·•|]\s*/)
      .filter((piece) => piece.trim())
      .join('·')
      .trim() || KIND_NAME[kind]
  )
}

export const personPeriodTitle = (characterName: string, ageStage: string): string =>
  `${cleanAssetName(characterName, 'character')}（${periodStageLabel(ageStage)}）`

export function requirementAgeStage(requirement: PromoRequirement | null | undefined): string | null {
  const valueOf = (key: string) => requirement?.constraints.find((constraint) => constraint.key === key)?.value.trim()
  return valueOf('age_stage') || valueOf('age') || null
}

export const isSeparatelyFulfilled = ({ fulfillment_mode: mode }: PromoRequirement): boolean =>
  mode !== 'excluded' && mode !== 'embedded_in'

/** Whether it needs a look of its own. */
export const isVisuallyPlanned = ({ constraints }: PromoRequirement): boolean =>
  constraints.some(({ key }) => key === 'planned_anchor_prompt') ||
  !constraints.some(
    ({ key, origin, value }) =>
      key === 'planned_visual_confirmation' && origin === 'visual_derivation' && value === 'unspecified',
  )

/** What a role needs a person's pictures for. */
export const looksOfRole = (requirements: readonly PromoRequirement[], roleId: string): PromoRequirement[] =>
  requirements.filter((one) => one.entity_ref === roleId && one.kind === 'character_look' && isSeparatelyFulfilled(one))

/** The ages in which a role appears. */
export const requiredLabels = (requirements: readonly PromoRequirement[], roleId: string): string[] => [
  ...new Set(looksOfRole(requirements, roleId).flatMap((look) => requirementAgeStage(look) ?? [])),
]

/** Persons of a role that nobody will see are shown nowhere. */
export function isRoleSeen(requirements: readonly PromoRequirement[], roleId: string): boolean {
  const looks = looksOfRole(requirements, roleId)
  return looks.length === 0 || looks.some(isVisuallyPlanned)
}
