import type { PersonRecord, PersonUseView, RoleBinding } from '@/features/promo/characters/person-records'
import type { Stage } from '../casting'

/** One age of somebody that is being drawn. */
export interface PortraitJob {
  operationKey: string
  stage: Stage
  periodId: string
  /** The look that it is for. */
  requirementId: string
  picture: string
}

/** Somebody who is drawn for a role: from nothing, or only in the ages that are missing. */
export interface PersonGeneration {
  operationKey: string
  preparationRef: string
  roleId: string
  personId: string
  name: string
  description: string
  creationMode: 'ai' | 'photo'
  startedAtMs: number
  jobs: PortraitJob[]
  /** Every age of the person that the role needs, also those that there were pictures of before. */
  ages: { periodId: string; stage: Stage; requirementId: string }[]
  isDoomed: boolean
  isPaused: boolean
}

/** Somebody who is made ready for a role. */
export interface Preparation {
  ref: string
  operationKey: string
  roleId: string
  personId: string
  name: string
  /** The person, if they are in the library already. */
  person?: PersonRecord
  /** What had been drawn until then, the newest last. */
  inherited: PortraitJob[]
}

/** Somebody who gets a role. */
export interface RoleUse {
  operationKey: string
  viewRef: string
  startedAtMs: number
  outcome?: { bindings: Record<string, RoleBinding> } | 'unbound'
}

/** Somebody as their creator saw them, and how often the role had been given until then. */
export type KeptView = PersonUseView & { display_name: string; expected_bindings: Record<string, number> }

export interface ProductionPersons {
  generations: PersonGeneration[]
  preparations: Preparation[]
  views: Map<string, KeptView>
  /** The views by the keys that asked for them. */
  viewRefs: Map<string, string>
  uses: RoleUse[]
}

export const newProductionPersons = (): ProductionPersons => ({
  generations: [],
  preparations: [],
  views: new Map(),
  viewRefs: new Map(),
  uses: [],
})
