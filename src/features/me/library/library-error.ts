import { failureFacts } from '@/api/api-client-error'

/** Its message is shown to people as it is. */
export class PersonalLibraryError extends Error {
  override readonly name = 'PersonalLibraryError'

  constructor(
    message: string,
    readonly status?: number,
  ) {
    super(message)
  }
}

export const libraryDataError = () => new PersonalLibraryError('资产数据暂不可用，请重试')
const UNKNOWN_FAILURE = '操作未完成，请重试'

const MESSAGES: ReadonlyMap<number | undefined, string> = new Map([
  [401, '登录状态已变更，请重新登录'],
  [403, '当前无法访问，请重新进入资产库'],
  [404, '资产或操作不存在，请刷新列表'],
  [409, '资产状态已变化，请刷新后重试'],
  [412, '资产已更新，请先核对最新内容'],
  [422, '名称或标签不符合要求，请检查后重试'],
  [428, '请刷新资产后重试'],
  [503, '资产库服务暂不可用，请稍后重试'],
])

const READ_MESSAGES: Readonly<Record<string, string>> = {
  timeout: '读取超时，请重试',
  network_error: '网络连接失败，请重试',
}

/** A write may have been applied although its request has failed, so it is never told to be a mere failure of the network. */
export function toPersonalLibraryError(error: unknown, isRead: boolean): PersonalLibraryError {
  if (error instanceof PersonalLibraryError) return error
  const { status, code } = failureFacts(error)
  const reason = isRead && typeof code === 'string' ? READ_MESSAGES[code] : undefined
  return new PersonalLibraryError(reason ?? MESSAGES.get(status) ?? UNKNOWN_FAILURE, status)
}

/** What to tell people of any failure. */
export const libraryMessageOf = (error: unknown): string =>
  error instanceof PersonalLibraryError ? error.message : UNKNOWN_FAILURE
