import { watch } from 'vue'
import type { M2Handoff } from '../../chat/interview/m2-handoff'
import type { ComposerText } from '../turns/composer-text'
import type { TextTurn } from '../turns/text-turns'
import type { Visit } from '../visit/visit'

type History = NonNullable<M2Handoff['history']>

/** Keeps an answer to the handoff in the composer until the server has heard it. */
export function createInterviewAnswers(visit: Visit, composer: ComposerText, history: () => History) {
  let unheard: { text: string; revision: number; heardBefore: number } | undefined

  const countOf = (text: string): number =>
    history().filter((said) => said.role === 'user' && said.text === text).length

  function letGo(revision: number): void {
    if (composer.draftRevision.value === revision) composer.replaceDraft('')
  }

  // Only the answer of the server was lost.
  watch(history, () => {
    if (!unheard || countOf(unheard.text) <= unheard.heardBefore) return
    letGo(unheard.revision)
    unheard = undefined
  })

  return {
    async take(turn: TextTurn, work: () => Promise<boolean>): Promise<boolean> {
      const isSameVisit = visit.captureVisit()
      const answer = { text: turn.text, revision: composer.draftRevision.value, heardBefore: countOf(turn.text) }
      unheard = undefined
      const isDone = await work()
      if (!isSameVisit() || !turn.isCurrent()) return false
      if (isDone) letGo(answer.revision)
      else unheard = answer
      return isDone
    },
  }
}
