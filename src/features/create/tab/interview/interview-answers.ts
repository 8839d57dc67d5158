import { watch } from 'vue'
import type { M2Handoff } from '../../chat/interview/m2-handoff'
import type { TextTurn } from '../turns/text-turns'
import type { Visit } from '../visit/visit'

type History = NonNullable<M2Handoff['history']>

/** Keeps an answer to the handoff in the composer until the server has heard it. */
export function createInterviewAnswers(visit: Visit, history: () => History) {
  let unheard: { turn: TextTurn; heardBefore: number } | undefined

  const countOf = (text: string): number =>
    history().filter((said) => said.role === 'user' && said.text === text).length

  // Only the answer of the server was lost.
  watch(history, () => {
    if (!unheard || countOf(unheard.turn.text) <= unheard.heardBefore) return
    unheard.turn.letGo()
    unheard = undefined
  })

  return {
    async take(turn: TextTurn, work: () => Promise<boolean>): Promise<boolean> {
      const isSameVisit = visit.captureVisit()
      const answer = { turn, heardBefore: countOf(turn.text) }
      unheard = undefined
      const isDone = await work()
      if (!isSameVisit() || !turn.isCurrent()) return false
      if (isDone) turn.letGo()
      else unheard = answer
      return isDone
    },
  }
}
