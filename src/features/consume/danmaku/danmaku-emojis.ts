/** Offered above the keyboard in the home feed. */
export const QUICK_EMOJIS = ['😂', '👏', '😍', '🔥', '❤\uFE0F', '😭', '👍'] as const

/** What moves a premiere's audience, sent with one tap. */
export const EMOTIONS = [
  { emoji: '😢', word: '感动' },
  { emoji: '✨', word: '精彩' },
  { emoji: '💘', word: '戳中' },
  { emoji: '😭', word: '泪目' },
  { emoji: '🫶', word: '暖心' },
  { emoji: '💪', word: '加油' },
  { emoji: '🏠', word: '想家了' },
  { emoji: '👍', word: '太真实' },
] as const
