let count = 0

/** The server knows a repeated send by it, so every new danmaku gets one of its own. */
export function createDanmakuClientMessageId(): string {
  count += 1
  return `cm-${Date.now().toString(36)}-${count.toString(36)}`
}
