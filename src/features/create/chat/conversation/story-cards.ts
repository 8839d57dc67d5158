import type { StoryCard, TurnResult } from '../api/chat-records'
import { isNewerRevision } from '../story-revision'
import type { Rows } from '../messages/row-list'

/** Marks the card that the server has just made or changed. */
export function decideStoryCards(
  cards: readonly StoryCard[] = [],
  decision: TurnResult['storyCardDecision'],
): readonly StoryCard[] {
  if (!decision?.storyId || decision.type === 'no_op') return cards
  const presentationKind = decision.type === 'update_existing' ? 'updated' : 'new'
  return cards.map((card) => (card.storyId === decision.storyId ? { ...card, presentationKind } : card))
}

/**
 * Shows each story's card once: at the first row that carries it, in its newest revision. Cards that no row carries go to
 * the last reply.
 */
export function projectStoryCards(rows: Rows, extraCards: readonly StoryCard[]): Rows {
  const newest = new Map<string, StoryCard>()
  const places = new Map<string, string>()
  const place = (card: StoryCard, rowId: string): void => {
    if (!places.has(card.storyId)) places.set(card.storyId, rowId)
    if (isNewerRevision(newest.get(card.storyId), card)) newest.set(card.storyId, card)
  }
  for (const { kind, id, storyCards = [] } of rows)
    if (kind !== 'welcome') storyCards.forEach((card) => place(card, id))
  const lastReply = rows.filter(({ role, kind }) => role === 'assistant' && kind !== 'welcome').at(-1)
  if (lastReply) extraCards.forEach((card) => place(card, lastReply.id))

  return rows.map((row) => {
    const storyCards = [...newest.values()].filter(({ storyId }) => places.get(storyId) === row.id)
    const before = row.storyCards ?? []
    const isSame = before.length === storyCards.length && before.every((card, index) => card === storyCards[index])
    return isSame ? row : { ...row, storyCards }
  })
}
