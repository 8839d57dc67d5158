interface Constraint {
  key: string
  value: string
  origin: string
}
interface Constrained {
  constraints?: readonly Constraint[]
}

/** How old a character is in this look, in the words of its story. */
export function requirementAgeStage(requirement: Constrained | null | undefined): string | null {
  const valueOf = (key: string) => requirement?.constraints?.find((one) => one.key === key)?.value.trim()
  return valueOf('age_stage') || valueOf('age') || null
}

/** It needs a picture of its own. */
export const isSeparatelyFulfilled = ({ fulfillment_mode: mode }: { fulfillment_mode: string }): boolean =>
  mode !== 'excluded' && mode !== 'embedded_in'

/** Its story says what it looks like. */
export function isVisuallyPlanned({ constraints = [] }: Constrained): boolean {
  const isOpen = ({ key, value, origin }: Constraint) =>
    key === 'planned_visual_confirmation' && origin === 'visual_derivation' && value === 'unspecified'
  return constraints.some(({ key }) => key === 'planned_anchor_prompt') || !constraints.some(isOpen)
}
