/*
 * Follows one operation key at a time for the display, and remembers for many keys which the form
 * began, which the server took up and how they ended. begin sets the key, goOn and report switch
 * its running state, and the stage is derived from that and the matching use. forget lets go of
 * the followed key only, while reset clears the records too.
 */
import { computed, ref } from 'vue'
import { jobsOf } from './generated-persons'
import type { FormGenerationOutcome, PersonLibraryContext } from './person-library-types'
import type { PersonUse } from './person-records'
import type { PersonUses } from './person-uses'

export type FormGeneration = ReturnType<typeof createFormGeneration>

/** Follows what was begun in the wizard's form, and tells it once how that ended. */
export function createFormGeneration(
  context: Pick<PersonLibraryContext, 'formOpen' | 'generationStarted' | 'generationFinished'>,
  uses: PersonUses,
) {
  const key = ref('')
  const isRunning = ref(false)
  const started = new Set<string>()
  const accepted = new Set<string>()
  const outcomes = new Map<string, FormGenerationOutcome>()

  const running = computed(() => key.value !== '' && isRunning.value && context.formOpen())

  return {
    running,
    stage: computed((): 'preparing' | 'generating' | 'loading' | null => {
      if (!running.value) return null
      const use = uses.find(key.value)
      // Still running although the server is done: the stage stays at 'loading' until an outcome
      // is reported for the key.
      if (use?.state === 'completed') return 'loading'
      return use && jobsOf(use).length > 0 ? 'generating' : 'preparing'
    }),
    /** Somebody waits for it, in the form or elsewhere. */
    begin(operationKey: string, isOfForm: boolean): void {
      if (isOfForm) {
        started.add(operationKey)
        // Forgetting a failure lets the same outcome be told again after a new attempt.
        // 'completed' is kept, so that it isn't told twice.
        if (outcomes.get(operationKey) !== 'completed') outcomes.delete(operationKey)
        context.generationStarted(operationKey)
      }
      key.value = operationKey
      isRunning.value = true
    },
    /** The server has begun with it. */
    accept(use: PersonUse): void {
      const isGoingOn = use.state === 'pending' || use.state === 'completed'
      if (started.has(use.operation_key) && isGoingOn) accepted.add(use.operation_key)
    },
    isAccepted: (operationKey: string): boolean => accepted.has(operationKey),
    isToBeShown: (operationKey: string): boolean =>
      started.has(operationKey) && outcomes.get(operationKey) !== 'completed',
    goOn(operationKey: string): void {
      if (operationKey === key.value) isRunning.value = true
    },
    stop: (): void => void (isRunning.value = false),
    report(operationKey: string, outcome: FormGenerationOutcome): void {
      // Comes before the test below, because a key begun outside the form must stop running too.
      if (operationKey === key.value) isRunning.value = false
      const known = outcomes.get(operationKey)
      // After 'failed', a second 'failed' is silent but 'unknown' is told; after 'completed'
      // nothing more is.
      if (!started.has(operationKey) || known === 'completed' || known === outcome) return
      outcomes.set(operationKey, outcome)
      context.generationFinished(operationKey, outcome)
    },
    forget(): void {
      key.value = ''
      isRunning.value = false
    },
    reset(): void {
      key.value = ''
      isRunning.value = false
      for (const known of [started, accepted, outcomes]) known.clear()
    },
  }
}
