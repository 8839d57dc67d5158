import { computed, shallowRef } from 'vue'
import type { Acceptance } from './acceptance-gate'
import { GONE, refused, type StepResult } from './step-result'

export interface GuardedStep {
  key: string
  /** What is said when unsent words are in the way. */
  message?: string
  run(): Promise<StepResult>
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
  accepted(step: GuardedStep): Promise<Acceptance>
  onReleased(step: GuardedStep): void
}

/** For steps that turn to nothing else. */
export const BEFORE_GOING_ON = '还有没发出去的内容，先发送或清空，再继续这次操作。'
const IN_THE_WAY = '还有没发出去的内容，先发送或清空，再切换讨论对象。'
const STILL_THERE = '刚才的内容还没处理好，请稍后再试。'
const OTHER_SUBJECT = '讨论对象已经变化，请取消后重新操作。'
const NOT_TAKEN = '刚才的确认没有成功。再点一次，就不再等它。'
const NOT_TAKEN_YET = '刚才的确认还没有结果，有了结果会自动继续。'
const FAILED = '这次操作没有完成，请重试。'

export type InputGuard = ReturnType<typeof createInputGuard>

/** Keeps unsent words with what they are about: the talk turns to something else only once they are sent or thrown away. */
export function createInputGuard({ input, contextKey, accepted, onReleased }: GuardParts) {
  const waiting = shallowRef<WaitingStep | null>(null)
  /** Why the step that waits still wasn't taken after an answer. */
  const hindrance = shallowRef<string | null>(null)
  const isBusy = shallowRef(false)
  let latestRun = 0

  const hasInput = (): boolean => input.draft().trim() !== '' || Boolean(input.isVoiceRunning?.())

  function wait(next: WaitingStep | null): void {
    const previous = waiting.value
    waiting.value = next
    hindrance.value = null
    if (previous) onReleased(previous.step)
  }

  /** One run at a time. */
  async function occupy(work: (isLatest: () => boolean) => Promise<StepResult>): Promise<StepResult> {
    const own = ++latestRun
    const isLatest = (): boolean => own === latestRun
    isBusy.value = true
    const result = await work(isLatest).catch(() => refused(FAILED))
    if (!isLatest()) return GONE
    isBusy.value = false
    return result
  }

  /** Gets the words out of the way, then goes on with the step that waits. Its question closes once the step has begun. */
  async function goOn(clearAway: (isMeant: () => boolean) => Promise<boolean>): Promise<void> {
    const asked = waiting.value
    if (!asked || isBusy.value) return
    const result = await occupy(async (isLatest) => {
      const isMeant = (): boolean => isLatest() && waiting.value === asked && contextKey() === asked.contextKey
      const isCleared = !isMeant() || !hasInput() || (await clearAway(isMeant))
      if (!isMeant()) return refused(OTHER_SUBJECT)
      if (!isCleared) return refused(STILL_THERE)
      const acceptance = await accepted(asked.step)
      if (!isMeant()) return refused(OTHER_SUBJECT)
      if (acceptance !== 'taken') return refused(acceptance === 'refused' ? NOT_TAKEN : NOT_TAKEN_YET)
      return hasInput() ? refused(STILL_THERE) : asked.step.run()
    })
    if (waiting.value !== asked) return
    if (result.ok) wait(null)
    else hindrance.value = result.message || null
  }

  return {
    hasInput,
    waitingStep: computed(() => waiting.value?.step ?? null),
    isBusy: computed(() => isBusy.value),
    message: computed(() => waiting.value && (hindrance.value ?? waiting.value.step.message ?? IN_THE_WAY)),
    /** No words are in the way any more, and still the step wasn't taken. */
    isCleared: computed(() => hindrance.value !== null && !hasInput()),
    /** Runs the step now, or asks first what shall become of the unsent words. */
    async request(step: GuardedStep): Promise<StepResult> {
      if (waiting.value || isBusy.value) return GONE
      if (!hasInput()) return occupy(() => step.run())
      wait({ step, contextKey: contextKey() })
      return GONE
    },
    sendAndContinue: (): Promise<void> =>
      goOn(async (isMeant) => {
        if (input.isVoiceRunning?.() && !(await input.finishVoice?.())) return false
        return isMeant() && (input.draft().trim() === '' || input.sendDraft())
      }),
    clearAndContinue: (): Promise<void> =>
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
