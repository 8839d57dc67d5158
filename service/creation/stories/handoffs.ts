/*
 * Records offers to write a story in a map kept on the creation world, keyed by nativeHandoffId.
 * offerWriting adds an entry, and newestHandoff finds the latest one of a story again.
 */
import { randomUUID } from 'node:crypto'
import type { CreationWorld } from '../creation-world'
import type { Story, Writing } from './story-world'

/** An offer to write a story, and what became of it. */
export interface Handoff {
  nativeHandoffId: string
  offerId: string
  story: Story
  projectVersion: number
  userMessageEventId: string
  approvedBy?: string
  writing?: Writing
}

interface WithHandoffs {
  handoffs?: Map<string, Handoff>
}
/**
 * The map is made on first use and stored on the world, so later calls share the same one.
 */
export const handoffsOf = (creation: CreationWorld & WithHandoffs): Map<string, Handoff> =>
  (creation.handoffs ??= new Map())

export const proposalOf = ({ nativeHandoffId, userMessageEventId }: Handoff) => ({
  nativeHandoffId,
  userMessageEventId,
  sourceRpcId: `${nativeHandoffId}-source`,
})

/**
 * Stories are compared by identity, so a copied story finds nothing. A Map keeps insertion order,
 * which makes the last match the newest.
 */
export function newestHandoff(creation: CreationWorld, story: Story): Handoff | undefined {
  return [...handoffsOf(creation).values()].filter((handoff) => handoff.story === story).at(-1)
}

export function offerWriting(creation: CreationWorld, story: Story): Handoff {
  const messages = creation.chats.get(story.chatId)?.messages ?? []
  // The offer refers to the last user message; without one, or without an event id on it, a random
  // id takes its place.
  const asked = messages.filter(({ role }) => role === 'user').at(-1)
  const handoff: Handoff = {
    nativeHandoffId: randomUUID(),
    offerId: randomUUID(),
    story,
    projectVersion: story.project?.version ?? 0,
    userMessageEventId: asked?.userMessageEventId ?? randomUUID(),
  }
  handoffsOf(creation).set(handoff.nativeHandoffId, handoff)
  return handoff
}
