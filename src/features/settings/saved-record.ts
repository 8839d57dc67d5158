import { shallowRef } from 'vue'
import { readSessionOwner, subscribeSessionChanges } from '@/features/account/session-currency'
import { tellFailure } from '@/features/account/tell-failure'
import type { Failure } from '@/lib/result'

export interface SavedRecordState<Data, Part extends string> {
  /** Null before it was read. */
  readonly data: Data | null
  /** After "error" and "conflict" nothing can be changed until it was read anew. */
  readonly status: 'loading' | 'ready' | 'saving' | 'conflict' | 'error'
  readonly message: string
  /** What is being changed. */
  readonly saving: Part | null
}

interface SavedRecordOptions<Data> {
  /** What somebody hears of who has gone on before a change has failed. */
  name: string
  /** Must not fail. */
  read(): Promise<{ ok: true; data: Data } | Failure<string>>
}
/** "conflict": another phone has changed it meanwhile. */
export type Saved<Data> = { ok: true; data: Data } | { ok: false; isConflict?: boolean }

const UNREAD = { data: null, status: 'loading', message: '', saving: null } as const
const PROBLEMS = {
  error: '保存结果暂未确认，请重新读取后再操作。',
  conflict: '设置已被其他设备更新，请重新读取后再保存。',
}

/**
 * Settings that the server keeps for the signed-in person, and that all pages show alike. Each change is saved at once. One whose
 * answer was lost may have been saved: only reading them again tells.
 */
export function createSavedRecord<Data, Part extends string = string>({ name, read }: SavedRecordOptions<Data>) {
  const state = shallowRef<SavedRecordState<Data, Part>>(UNREAD)
  let owner = ''
  /** What began under an earlier one counts no more. */
  let round = 0
  let reading: Promise<void> | undefined
  let isListening = false

  function forgetOthers(): void {
    const now = readSessionOwner()
    if (now === owner) return
    owner = now
    round += 1
    reading = undefined
    state.value = UNREAD
  }

  async function readAnew(isCurrent: () => boolean): Promise<void> {
    const outcome = await read()
    if (!isCurrent()) return
    if (outcome.ok) state.value = { ...UNREAD, data: outcome.data, status: 'ready' }
    else if (state.value.status !== 'ready') state.value = { ...state.value, status: 'error', message: outcome.message }
  }

  return {
    state,
    /** To be called before it is shown: it may be somebody else's. */
    forgetOthers,
    /** What is shown stays while it is read again, also when that fails. */
    load(isForced = false): Promise<void> {
      if (!isListening) subscribeSessionChanges(forgetOthers)
      isListening = true
      forgetOthers()
      if (state.value.status === 'saving') return Promise.resolve()
      if (reading && !isForced) return reading
      if (!state.value.data) state.value = UNREAD
      const own = (round += 1)
      const run = readAnew(() => own === round).finally(() => {
        if (reading === run) reading = undefined
      })
      reading = run
      return run
    },
    /** `send` must not fail. */
    async save(saving: Part, send: (data: Data) => Promise<Saved<Data>>): Promise<void> {
      forgetOthers()
      const { data, status } = state.value
      if (!data || status !== 'ready') return
      const own = (round += 1)
      reading = undefined
      state.value = { data, status: 'saving', message: '', saving }
      const sending = send(data).then((saved) => {
        if (saved.ok) return saved
        const status = saved.isConflict ? 'conflict' : 'error'
        return { ok: false, status, message: PROBLEMS[status] } as const
      })
      const saved = await tellFailure(name, sending, () => true)
      if (own !== round) return
      if (saved.ok) state.value = { ...UNREAD, data: saved.data, status: 'ready' }
      else state.value = { ...UNREAD, data, status: saved.status, message: saved.message }
    },
  }
}
