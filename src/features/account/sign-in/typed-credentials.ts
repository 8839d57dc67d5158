import { inputEventValue } from '@/lib/input-event'

const PHONE_DIGITS = 11
const CODE_DIGITS = 6

/** A phone number, also as people paste it: "+86 139 0000 1234", or with brackets and marks that nobody sees. */
export function readTypedPhone(typed: string): string {
  // Chinese keyboards write a wide "＋".
  const text = typed.normalize('NFKC')
  const number = text.replace(/[^\d+]/g, '')
  const national = number.replace(/^(?:\+|00)86/, '')
  // One from abroad stays whole, and is refused: without its country it may be somebody's in China.
  if (/^(?:\+|00)/.test(national)) return text
  if (national === number && text.length <= PHONE_DIGITS) return text
  return (/^86(1\d{10})/.exec(national)?.[1] ?? national).slice(0, PHONE_DIGITS)
}

/** A code, also out of the whole message that brought it. */
export function readTypedCode(text: string): string {
  if (text.length <= CODE_DIGITS) return text
  const code = /(?:^|\D)(\d{6})(?!\d)/.exec(text)?.[1]
  return code ?? text.replace(/\D/g, '').slice(0, CODE_DIGITS)
}

/** What somebody typed, as `read` understands it. A limit of the field's own would cut what is pasted before it is understood. */
export function takeTyped(event: Event, read: (text: string) => string): string {
  const typed = inputEventValue(event)
  const text = read(typed)
  if (text !== typed && event.target instanceof HTMLInputElement) event.target.value = text
  return text
}
