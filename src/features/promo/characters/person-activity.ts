import { computed, ref, shallowRef, type Ref } from 'vue'
import { isAccessDenied, toPromoWorkbenchError } from '../workbench/workbench-error'
import type { PersonSheetAction } from './person-library-types'

export const STILL_BUSY = '当前人物仍在处理中，请稍后再试'
export const PERSON_CHANGED = '人物资料已变化，请重新打开预览后再生成'

export type PersonActivity = ReturnType<typeof createPersonActivity>

/** What the creator waits for, and what they are told when it goes wrong. */
export function createPersonActivity(invalidate: (failure: unknown) => void) {
  /** Names what is under way; 0 when nothing is. */
  const attempt = ref(0)
  let attempts = 0
  const resuming = ref(false)
  const restarting = ref(false)
  const recoverable = ref(false)
  const error = ref('')
  const action = shallowRef<PersonSheetAction | null>(null)

  /** True when there is nothing left to tell, because all persons are gone. */
  function revoke(failure: unknown): boolean {
    if (!isAccessDenied(failure)) return false
    invalidate(failure)
    return true
  }

  return {
    busy: computed(() => attempt.value !== 0),
    resuming,
    restarting,
    /** The creator may have the last step tried again. */
    recoverable: recoverable as Readonly<Ref<boolean>>,
    markRecoverable: (isRecoverable: boolean): void => void (recoverable.value = isRecoverable),
    error: error as Readonly<Ref<string>>,
    say: (message: string): void => void (error.value = message),
    clearError: (): void => void (error.value = ''),
    /** The step that is asked about or under way. */
    action: action as Readonly<Ref<PersonSheetAction | null>>,
    takeAction: (own: PersonSheetAction): void => void (action.value = own),
    /** Gives the way to end it, which does nothing once something else has begun. */
    begin(): () => void {
      const own = (attempts += 1)
      attempt.value = own
      error.value = ''
      return () => {
        if (attempt.value === own) attempt.value = 0
      }
    },
    revoke,
    report(failure: unknown): void {
      if (!revoke(failure)) error.value = toPromoWorkbenchError(failure).message
    },
    /** With `own`, only if nothing else has taken its place. */
    dropAction(own = action.value): void {
      if (action.value === own) action.value = null
    },
    stop(): void {
      attempt.value = 0
      resuming.value = false
      restarting.value = false
    },
    reset(): void {
      attempt.value = 0
      action.value = null
      error.value = ''
      for (const flag of [resuming, restarting, recoverable]) flag.value = false
    },
  }
}
