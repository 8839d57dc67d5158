import { writeClipboard } from '@/platform/clipboard'
import { showToast } from '@/platform/messages'

/** For words that a question takes no more. */
export async function copyAnswer(text: string): Promise<void> {
  const isCopied = await writeClipboard(text)
  showToast({ text: isCopied ? '回答已复制' : '复制失败，请长按文字复制' })
}
