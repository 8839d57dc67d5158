import { computed, ref, shallowRef } from 'vue'
import { sameCanonical } from '@/lib/canonical'
import { keepUnchanged } from '@/lib/keep-unchanged'
import { latestCompletedGenerations, personGenerationOutcome, type LatestGenerations } from './generated-persons'
import { joinSequences, newestFirst, turnsOf } from './operation-turns'
import type { PersonUse } from './person-records'
import { isUseSettled, withoutBindingState } from './role-binding'

export type PersonUses = ReturnType<typeof createPersonUses>

const isDrawing = ({ kind, state }: PersonUse): boolean => kind === 'person-generation' && state === 'completed'

/** All that was done with persons in this production, as far as it is known. */
export function createPersonUses() {
  const uses = shallowRef<readonly PersonUse[]>([])
  /** All drawings that were completed, by their keys, also when the server no longer lists them. */
  const drawings = shallowRef<ReadonlyMap<string, PersonUse>>(new Map())
  /** The keys of everything, in the order in which it was ordered. */
  const sequence = shallowRef<readonly string[]>([])
  const turns = computed(() => turnsOf(sequence.value))
  const generations = computed((before?: LatestGenerations): LatestGenerations => {
    const latest = latestCompletedGenerations(drawings.value.values(), turns.value)
    return before && isSameList([...before.values()], [...latest.values()]) ? before : latest
  })
  /** Whether the server was asked for them. */
  const restored = ref(false)

  function keepDrawings(more: readonly PersonUse[]): void {
    const known = drawings.value
    const news = more
      .filter(isDrawing)
      .map((use) => keepUnchanged(known.get(use.operation_key), withoutBindingState(use)))
      .filter((use) => known.get(use.operation_key) !== use)
    if (news.length > 0) drawings.value = new Map([...known, ...news.map((use) => [use.operation_key, use] as const)])
  }

  const setSequence = (next: readonly string[]): void => {
    sequence.value = keepUnchanged(sequence.value, next)
  }
  /** What no list has told yet was begun a moment ago. */
  const noteBegun = (items: readonly PersonUse[]): void =>
    setSequence([...new Set([...sequence.value, ...items.map((use) => use.operation_key)])])

  /** What came in a list of the server's brings its sequence. */
  function learn(items: readonly PersonUse[], told: readonly string[] = []): void {
    setSequence(joinSequences(sequence.value, told))
    noteBegun(items)
    keepDrawings(items)
  }
  function set(next: readonly PersonUse[], told?: readonly string[]): void {
    learn(next, told)
    uses.value = keepUnchanged(uses.value, next.map(withoutBindingState))
  }

  const find = (operationKey: string): PersonUse | undefined =>
    uses.value.find((use) => use.operation_key === operationKey)

  return {
    uses,
    generations,
    restored,
    set,
    find,
    newestFirst: (some: readonly PersonUse[]): PersonUse[] => newestFirst(some, turns.value),
    put(use: PersonUse): void {
      const told = withoutBindingState(use)
      if (sameCanonical(find(use.operation_key), told)) return
      set([...uses.value.filter((one) => one.operation_key !== use.operation_key), told])
    },
    learn,
    /** Whom the server has drawn by itself, before anybody could ask for another drawing. */
    learnFirst(use: PersonUse): void {
      const { operation_key: key, person_id: personId } = use
      const keys = sequence.value
      const place = keys.findIndex((known) => drawings.value.get(known)?.person_id === personId)
      if (place >= 0 && !keys.includes(key)) setSequence([...keys.slice(0, place), key, ...keys.slice(place)])
      learn([use])
    },
    generationOf: (personId: string): PersonUse | undefined => generations.value.get(personId),
    findGeneration: (operationKey: string): PersonUse | undefined => drawings.value.get(operationKey),
    /** Somebody is being drawn once more: anew, or in the ages that a role needs. Other roles may need them, too. */
    drawingOf: (personId: string): PersonUse | undefined =>
      uses.value.find(
        (use) =>
          use.kind === 'person-generation' &&
          use.person_id === personId &&
          !isUseSettled(use) &&
          personGenerationOutcome(use) !== 'failed',
      ),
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
      drawings.value = new Map()
      sequence.value = []
      restored.value = false
    },
  }
}

const isSameList = <Entry>(one: readonly Entry[], other: readonly Entry[]): boolean =>
  one.length === other.length && one.every((entry, place) => entry === other[place])
