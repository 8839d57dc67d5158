/*
 * Puts the script of the current review item into the chat as an assistant message, once for each
 * script hash.
 */
import type { CreationWorld } from '../creation-world'
import { NATIVE_PATH } from './projects'
import type { Story } from './story-world'

/** Says the summary that is to be confirmed next, each version of it once. */
export function saySummary(creation: CreationWorld, { chatId, project, saidSummaries }: Story): void {
  const item = project?.reviewLedger?.items.find(({ id }) => id === project.currentReviewItem?.id)
  const isAsked = project?.focus.mode === 'creation' && project.executionPath !== NATIVE_PATH
  const chat = creation.chats.get(chatId)
  // A hash counts as said only when a message follows, so a call without a chat doesn't use it up.
  if (!chat || !item?.script || !isAsked || saidSummaries.has(item.scriptHash)) return
  saidSummaries.add(item.scriptHash)
  const createdAt = new Date().toISOString()
  chat.messages.push({ seq: chat.messages.length + 1, role: 'assistant', text: item.script, createdAt })
}
