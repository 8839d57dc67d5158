import { createUuid } from '@/platform/random'

/** Ids that this phone makes for windows and for conversations that the server doesn't know yet. */
export const isChatLocalId = (value: unknown): value is string =>
  typeof value === 'string' && value.trim() !== '' && value.length <= 256

export const newChatLocalId = (): string => createUuid()
