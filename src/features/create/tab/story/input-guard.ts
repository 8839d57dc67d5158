import { computed, shallowRef } from 'vue'

export interface GuardedStep {
  key: string
  /** What is said when unsent words are in the way. */
  message?: string
  /** False when it wasn't done. */
  run(): boolean | Promise<boolean>
}

/** The composer, and the microphone beside it. */
export interface GuardedInput {
  draft(): string
  clearDraft(): void
  sendDraft(): Promise<boolean>
  /** Somebody is being recorded, or what they said is being written down. */
  isVoiceRunning?(): boolean
  /** Sends what is being said. */
  finishVoice?(): Promise<boolean>
  cancelVoice?(): Promise<boolean>
}

interface WaitingStep {
  readonly step: GuardedStep
  /** What was being talked about when the step was asked for. */
  readonly contextKey: string
}

interface GuardParts {
  input: GuardedInput
  contextKey(): string
  /** Waits until the server has taken what was sent before the step. */
  accepted(step: GuardedStep): Promise<boolean>
  onReleased(step: GuardedStep): void
}

/** For steps that turn to nothing else. */
export const BEFORE_GOING_ON = '还有没发出去的内容，先发送或清空，再继续这次操作。'
const IN_THE_WAY = '还有没发出去的内容，先发送或清空，再切换讨论对象。'

export type InputGuard = ReturnType<typeof createInputGuard>

/** Keeps unsent words with what they are about: the talk turns to something else only once they are sent or thrown away. */
export function createInputGuard({ input, contextKey, accepted, onReleased }: GuardParts) {
  const waiting = shallowRef<WaitingStep | null>(null)
  const isBusy = shallowRef(false)
  let latestRun = 0

  const hasInput = (): boolean => input.draft().trim() !== '' || Boolean(input.isVoiceRunning?.())

  function wait(next: WaitingStep | null): void {
    const previous = waiting.value
    waiting.value = next
    if (previous) onReleased(previous.step)
  }

  /** One run at a time. Whatever fails in it counts as not done. */
  async function occupy(work: (isLatest: () => boolean) => Promise<boolean>): Promise<boolean> {
    const own = ++latestRun
    const isLatest = (): boolean => own === latestRun
    isBusy.value = true
    const isDone = await work(isLatest).catch(() => false)
    if (isLatest()) isBusy.value = false
    return isDone && isLatest()
  }

  /** Gets the words out of the way, then goes on with the step that waits. */
  async function goOn(clearAway: (isMeant: () => boolean) => Promise<boolean>): Promise<boolean> {
    const asked = waiting.value
    if (!asked || isBusy.value) return false
    return occupy(async (isLatest) => {
      const isMeant = (): boolean => isLatest() && waiting.value === asked && contextKey() === asked.contextKey
      if (!isMeant() || (hasInput() && !(await clearAway(isMeant)))) return false
      if (!isMeant() || hasInput() || !(await accepted(asked.step))) return false
      if (!isMeant() || hasInput() || !(await asked.step.run())) return false
      if (isLatest() && waiting.value === asked) wait(null)
      return true
    })
  }

  return {
    hasInput,
    waitingStep: computed(() => waiting.value?.step ?? null),
    isBusy: computed(() => isBusy.value),
    message: computed(() => waiting.value && (waiting.value.step.message ?? IN_THE_WAY)),
    /** Runs the step now, or asks first what shall become of the unsent words. True when it was done. */
    async request(step: GuardedStep): Promise<boolean> {
      if (waiting.value || isBusy.value) return false
      if (!hasInput()) return occupy(async () => step.run())
      wait({ step, contextKey: contextKey() })
      return false
    },
    sendAndContinue: (): Promise<boolean> =>
      goOn(async (isMeant) => {
        if (input.isVoiceRunning?.() && !(await input.finishVoice?.())) return false
        return isMeant() && (input.draft().trim() === '' || input.sendDraft())
      }),
    clearAndContinue: (): Promise<boolean> =>
      goOn(async () => {
        const draft = input.draft()
        if (input.isVoiceRunning?.() && !(await input.cancelVoice?.())) return false
        if (input.draft() !== draft) return false
        input.clearDraft()
        return true
      }),
    cancel(): void {
      if (!isBusy.value) wait(null)
    },
    /** What it was asked for is over. */
    invalidate(): void {
      latestRun += 1
      isBusy.value = false
      wait(null)
    },
  }
}
