import { computed, shallowReactive, shallowRef } from 'vue'
import { beginRelationAction, initialRelationAction, type RelationAction, type RelationKind } from './relation-action'

/** What a second tap is answered with. */
type Refusals = Record<'already_confirmed' | 'duplicate_click', string>

/**
 * One action for each person or request of a list, so that what became of one row is never told of another. The newest words
 * about a row stand in `notice` until that row is tried again, or has worked.
 */
export function createRowActions(kind: RelationKind, refusals: Refusals) {
  const actions = shallowReactive(new Map<string, RelationAction>())
  const told = shallowRef({ subjectId: '', text: '' })

  const say = (subjectId: string, text: string): void => void (told.value = { subjectId, text })
  function hush(subjectId: string): void {
    if (told.value.subjectId === subjectId) say('', '')
  }

  return {
    notice: computed(() => told.value.text),
    asking: computed(() => [...actions.values()].flatMap((one) => (one.phase === 'submitting' ? one.subjectId : []))),
    say,
    clearNotice: () => say('', ''),
    /** Nothing when it has been begun, or done, before. */
    begin(subjectId: string): RelationAction | null {
      const begun = beginRelationAction(actions.get(subjectId) ?? initialRelationAction({ kind, subjectId }))
      if (!begun.ok) {
        say(subjectId, refusals[begun.reasonCode])
        return null
      }
      hush(subjectId)
      actions.set(subjectId, begun.state)
      return begun.state
    },
    /** An empty text when it has worked. */
    end(action: RelationAction, text: string): void {
      actions.set(action.subjectId, action)
      if (text) say(action.subjectId, text)
      else hush(action.subjectId)
    },
    /** A list that was read since offers them again. */
    renew(subjectIds: readonly string[]): void {
      for (const id of subjectIds) if (actions.get(id)?.phase !== 'submitting') actions.delete(id)
    },
    clear(): void {
      actions.clear()
      say('', '')
    },
  }
}
