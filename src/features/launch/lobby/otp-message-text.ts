const isCode = (message: string): boolean => /^[a-z][\w:-]+$/i.test(message)

/** Reasons come as codes, or as words that can be shown. */
export function otpMessageText(message: string | null): string {
  if (!message || !isCode(message)) return message ?? ''
  if (/cooldown|rate|locked/.test(message)) return '操作频繁，请稍后再试'
  if (message.includes('expired')) return '验证码已过期，请重新获取'
  if (message.includes('provider')) return '验证码暂时无法发送，请稍后重试'
  return '验证未完成，请检查输入后重试'
}
