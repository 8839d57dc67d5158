import { shallowRef } from 'vue'
import type { FlowOf } from './flow-core'

const MOST_ATTEMPTS = 3

interface BindingParts {
  flow: FlowOf<never>
  /** Somebody was chosen for everything that needs a choice. */
  isAllBound(): boolean
}

export type FlowBindings = ReturnType<typeof createFlowBindings>

/** Persons are bound at once, and then the server may hand over the assets by itself. It is asked about that a few times. */
export function createFlowBindings({ flow, isAllBound }: BindingParts) {
  const isNew = shallowRef(false)
  let tried = { key: '', count: 0 }

  function handoffKey(): string {
    const { capabilities, handoff_input: input, handoff_recovery: recovery } = flow.workspace ?? {}
    if (!capabilities?.automatic_asset_handoff) return ''
    if (isNew.value && isAllBound()) return 'person-binding'
    return input?.operation_key ?? (capabilities.automatic_object_assets ? (recovery?.operation_key ?? '') : '')
  }

  return {
    isNew: (): boolean => isNew.value,
    note(): void {
      isNew.value = true
      tried = { key: '', count: 0 }
    },
    forget: (): void => void (isNew.value = false),
    forgetAttempts: (): void => void (tried = { key: '', count: 0 }),
    mayCheckHandoff(): boolean {
      const key = handoffKey()
      if (key !== tried.key) tried = { key, count: 0 }
      return key !== '' && tried.count < MOST_ATTEMPTS
    },
    countCheck: (): void => void (tried.count += 1),
  }
}
