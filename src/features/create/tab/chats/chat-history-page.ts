/*
 * Checks an untyped reply of the chat list and gives it a type, or throws. Beyond the fields, it
 * makes sure that the cursor can be followed.
 */
import * as v from 'valibot'
import { decode, filledText } from '@/lib/decode'

const itemSchema = v.object({
  chatId: filledText('chatId'),
  title: v.string(),
  createdAt: v.string(),
  stage: v.string(),
  storyId: v.nullable(v.string()),
})
const pageSchema = v.object({
  items: v.pipe(v.array(itemSchema), v.readonly()),
  hasMore: v.boolean(),
  nextCursor: v.nullable(v.string()),
})

export type ChatHistoryItem = v.InferOutput<typeof itemSchema>
export type ChatHistoryPage = v.InferOutput<typeof pageSchema>

/** A page that would lead round in a circle is as broken as one without its fields. */
export function decodeChatHistoryPage(value: unknown, sentCursor: string | null): ChatHistoryPage {
  const page = decode(pageSchema, value)
  const leadsOn =
    !page.hasMore || (page.nextCursor !== null && page.nextCursor !== '' && page.nextCursor !== sentCursor)
  if (!leadsOn) throw new Error('chat_history_page_invalid')
  // From here on a cursor is set exactly when there is more, and the controller relies on that.
  // With '2' sent, `hasMore` and '2' again throws; without `hasMore` that '2' becomes null.
  return page.hasMore ? page : { ...page, nextCursor: null }
}
