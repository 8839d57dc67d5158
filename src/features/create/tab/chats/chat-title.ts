const MOST_CHARACTERS = 28
const CONTROL_CHARACTERS = /[\p{Cc}\u2028\u2029]/u

/** What is wrong with a chat's title; null when nothing is. */
export function validateChatTitle(title: string): string | null {
  if (!title) return '请输入对话名称'
  if (Array.from(title).length > MOST_CHARACTERS) return '采访名称最多 28 个字'
  return CONTROL_CHARACTERS.test(title) ? '对话名称不能包含换行或特殊控制字符' : null
}
