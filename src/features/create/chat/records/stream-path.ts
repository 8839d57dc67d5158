import { decodeQueryComponent } from '@/lib/query'

/**
 * Whether a path leads to the reply of this very turn. The app sends its access token there, so nothing else passes.
 */
export function isChatStreamPath(path: unknown, chatId: string, clientRequestId: string): path is string {
  if (typeof path !== 'string' || path.length > 4096 || /[\\\r\n]/.test(path)) return false
  const start = `/api/v1/creation/chats/${encodeURIComponent(chatId)}/messages/stream?`
  if (!path.startsWith(start)) return false
  const members = path.slice(start.length).split('&').map(decodeMember)
  const only = (name: string): string | undefined => {
    const values = members.filter((member) => member.name === name)
    return values.length === 1 ? values[0]?.value : undefined
  }
  const afterSeq = Number(only('afterSeq') ?? Number.NaN)
  return (
    only('clientRequestId') === clientRequestId &&
    Number.isSafeInteger(afterSeq) &&
    afterSeq >= 0 &&
    /^[01]$/.test(only('autoRead') ?? '')
  )
}

function decodeMember(member: string): { name: string; value: string } {
  const [name = '', ...rest] = member.split('=')
  return { name: decodeQueryComponent(name), value: decodeQueryComponent(rest.join('=')) }
}
