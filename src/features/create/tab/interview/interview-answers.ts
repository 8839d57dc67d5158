import { watch } from 'vue'
import type { M2Handoff } from '../../chat/interview/m2-handoff'
import type { ChatDisplayMessage } from '../../chat/messages/display-message'
import type { ComposerText } from '../turns/composer-text'
import type { TextTurn } from '../turns/text-turns'
import type { Visit } from '../visit/visit'

type History = NonNullable<M2Handoff['history']>

interface AnswerParts {
  composer: ComposerText
  /** What the handoff tells of the open chat. */
  history(): History
  /** All rows of the open chat, with those of the history. */
  rows(): readonly ChatDisplayMessage[]
}

/**
 * Keeps an answer to the handoff in the composer until the history tells it. It has no row with a button, so a lost call would
 * lose it otherwise.
 */
export function createInterviewAnswers(visit: Visit, { composer, history, rows }: AnswerParts) {
  let unheard: { turn: TextTurn; heardBefore: number; isSameVisit(): boolean } | undefined
  /** The entries that the history has told so far, in all chats. */
  const toldIds = new Set<string>()

  const countOf = (text: string): number =>
    history().filter((said) => said.role === 'user' && said.text === text).length

  /** Its teller may have left before the answer came, or has sent it with another phone. Then only the whole text goes. */
  function emptyComposer(): void {
    const lastSaid = rows()
      .filter(({ role }) => role === 'user')
      .at(-1)
    const entry = history().find(({ id }) => id === lastSaid?.id)
    const isNew = entry !== undefined && !toldIds.has(entry.id)
    if (isNew && composer.draft.value.trim() === entry.text.trim()) composer.replaceDraft('')
  }

  watch(
    history,
    (entries) => {
      emptyComposer()
      for (const { id } of entries) toldIds.add(id)
      // Only the answer of the server was lost.
      if (!unheard?.isSameVisit() || countOf(unheard.turn.text) <= unheard.heardBefore) return
      unheard.turn.letGo()
      unheard = undefined
    },
    { flush: 'sync' },
  )

  return {
    async take(turn: TextTurn, work: () => Promise<boolean>): Promise<boolean> {
      const isSameVisit = visit.captureVisit()
      const answer = { turn, heardBefore: countOf(turn.text), isSameVisit }
      unheard = undefined
      const isDone = await work()
      if (!isSameVisit() || !turn.isCurrent()) return false
      if (isDone) turn.letGo()
      else unheard = answer
      return isDone
    },
  }
}
