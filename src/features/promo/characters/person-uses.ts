import { ref, shallowRef } from 'vue'
import { sameCanonical } from '@/lib/canonical'
import { keepUnchanged } from '@/lib/keep-unchanged'
import { latestCompletedGenerations, personGenerationOutcome } from './generated-persons'
import type { PersonUse } from './person-records'
import { isUseSettled, withoutBindingState } from './role-binding'

export type PersonUses = ReturnType<typeof createPersonUses>

/** All that was done with persons in this production, as far as it is known. */
export function createPersonUses() {
  const uses = shallowRef<readonly PersonUse[]>([])
  /** The last one of each person that was drawn, also when the server no longer lists it. */
  const generations = shallowRef<readonly PersonUse[]>([])
  /** Whether the server was asked for them. */
  const restored = ref(false)

  /** Whoever was drawn anew takes the last place. All others keep theirs, in whatever order they are told again. */
  function addGenerations(more: readonly PersonUse[]): void {
    const latest = latestCompletedGenerations([...generations.value, ...more])
    const places = new Map(generations.value.map((use, place) => [use.operation_key, place]))
    const placeOf = (use: PersonUse): number => places.get(use.operation_key) ?? places.size
    const sorted = latest.sort((one, other) => placeOf(one) - placeOf(other))
    generations.value = keepUnchanged(generations.value, sorted)
  }

  function set(next: readonly PersonUse[]): void {
    uses.value = keepUnchanged(uses.value, next.map(withoutBindingState))
    addGenerations(next)
  }

  const find = (operationKey: string): PersonUse | undefined =>
    uses.value.find((use) => use.operation_key === operationKey)

  return {
    uses,
    generations,
    restored,
    set,
    find,
    /** What is new of an operation takes the last place. */
    put(use: PersonUse): void {
      const told = withoutBindingState(use)
      if (sameCanonical(find(use.operation_key), told)) return
      set([...uses.value.filter((one) => one.operation_key !== use.operation_key), told])
    },
    addGenerations,
    addOlderGenerations(older: readonly PersonUse[]): void {
      generations.value = latestCompletedGenerations([...older, ...generations.value])
    },
    generationOf: (personId: string): PersonUse | undefined =>
      generations.value.find((use) => use.person_id === personId),
    findGeneration: (operationKey: string): PersonUse | undefined =>
      generations.value.find((use) => use.operation_key === operationKey),
    isSettled(operationKey: string): boolean {
      const use = find(operationKey)
      return use !== undefined && isUseSettled(use)
    },
    hasFailed(operationKey: string): boolean {
      const use = find(operationKey)
      return use !== undefined && personGenerationOutcome(use) === 'failed'
    },
    /** The server has it, and didn't give it up. */
    isAccepted: (operationKey: string): boolean => ['pending', 'completed'].includes(find(operationKey)?.state ?? ''),
    reset(): void {
      uses.value = []
      generations.value = []
      restored.value = false
    },
  }
}
