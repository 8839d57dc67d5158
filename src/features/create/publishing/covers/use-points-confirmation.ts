import { onScopeDispose, shallowRef } from 'vue'

/** Asks whether a cover may cost what it costs. A question that nobody has answered counts as a no when the next one comes. */
export function usePointsConfirmation() {
  /** The open question. */
  const message = shallowRef<string>()
  let answer: ((isAgreed: boolean) => void) | undefined

  function finish(isAgreed: boolean): void {
    message.value = undefined
    answer?.(isAgreed)
    answer = undefined
  }

  onScopeDispose(() => finish(false))

  return {
    message,
    finish,
    ask(points: number | null): Promise<boolean> {
      finish(false)
      message.value =
        points === null
          ? '本次费用按当前计费规则结算。确认生成新的封面候选吗？'
          : `本次最高应付 ${points} 积分，确认生成新的封面候选吗？`
      return new Promise((resolve) => (answer = resolve))
    },
  }
}
