/*
 * Keeps the chosen size of the chat text in storage, and checks its name against
 * `CHAT_FONT_SCALES` when saving as well as when reading. Storage errors don't reach the caller: a
 * read falls back to the standard size, and a save answers with `ok: false` and a message.
 */
import { storage } from '@/platform/storage'

const KEY = 'lumo.create.chat-font-scale.v2'

export const CHAT_FONT_SCALES = [
  { scale: 'small', label: '小号', fontSizePx: 16 },
  { scale: 'standard', label: '标准', fontSizePx: 22 },
  { scale: 'large', label: '大号', fontSizePx: 26 },
] as const

/** How large the words of a chat are, in design units. */
export type ChatFontScale = (typeof CHAT_FONT_SCALES)[number]

/**
 * Taken by position, so an entry put before it would change the default.
 */
export const STANDARD_CHAT_FONT: ChatFontScale = CHAT_FONT_SCALES[1]

const find = (name: unknown): ChatFontScale | undefined => CHAT_FONT_SCALES.find(({ scale }) => scale === name)

export function readChatFontScale(): ChatFontScale {
  try {
    return find(storage.get(KEY)) ?? STANDARD_CHAT_FONT
  } catch {
    return STANDARD_CHAT_FONT
  }
}

export type SavedFontScale = { ok: true; data: ChatFontScale } | { ok: false; message: string }

export function saveChatFontScale(scale: string): SavedFontScale {
  const data = find(scale)
  if (!data) return { ok: false, message: '请选择有效字号' }
  try {
    // Only the name is stored, so a changed `fontSizePx` also reaches those who chose before.
    storage.set(KEY, data.scale)
    return { ok: true, data }
  } catch {
    return { ok: false, message: '字号保存失败，请稍后重试' }
  }
}
