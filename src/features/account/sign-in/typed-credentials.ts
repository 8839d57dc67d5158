import { inputEventValue } from '@/lib/input-event'

const PHONE_DIGITS = 11
const CODE_DIGITS = 6

/** A phone number, also as people paste it: "+86 139 0000 1234". */
export function readTypedPhone(text: string): string {
  const national = text.trim().replace(/^(?:\+|00)\s*86[\s-]*/, '')
  if (national.length <= PHONE_DIGITS) return national
  const digits = national.replace(/\D/g, '')
  return (/^86(1\d{10})/.exec(digits)?.[1] ?? digits).slice(0, PHONE_DIGITS)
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
