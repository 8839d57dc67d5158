import { failureFacts } from '@/api/api-client-error'

export const isWrongPin = (error: unknown): boolean =>
  failureFacts(error).serverCode === 'minor_mode_credential_incorrect'

/** What the guardian reads when the PIN was not accepted. */
export function minorModeCredentialMessage(error: unknown): string {
  return isWrongPin(error) ? '监护密码不正确，请重新输入' : '无法保存或验证监护密码，请重试'
}
