import type { PromoRequirement } from '../workbench/records/promo-workspace'
import { isSeparatelyFulfilled, isVisuallyPlanned, requirementAgeStage } from '../workbench/requirement-rules'
import { digestJson } from '../workbench/run-states'
import { cleanAssetName } from '../workbench/tiles/asset-names'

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

/** One id for each label, also when another period serves it. */
export function previewPeriodId(label: string, period?: { period_id: string; label: string }): string {
  if (!period) return `missing-${label}`
  return period.label === label ? period.period_id : digestJson(['person-period', label])
}

export const personPeriodTitle = (characterName: string, ageStage: string): string =>
  `${cleanAssetName(characterName, 'character')}（${periodStageLabel(ageStage)}）`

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
