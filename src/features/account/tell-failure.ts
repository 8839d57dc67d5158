import { expectAnswer, showToast } from '@/platform/messages'
import { waysFromHere } from '@/platform/page-host'
import { capturePerson } from './use-visitor'

/** How a deed ends: with a result, or with a text that says what went wrong. An empty text tells nothing. */
type Ending =
  | string
  | null
  | undefined
  | { ok: true }
  | { ok: false; message: string }
  | { ok: false; error: { message: string } }

/** Who reads it has looked elsewhere. */
const READING_MS = 3500

/**
 * Tells the person who has begun something that it failed, also when they have gone on: then by its name. Call it at the tap,
 * before anything is waited for, around all steps that have to succeed. `isShown` is for pages that show the failure by
 * themselves: it says whether what failed is still open there.
 */
export async function tellFailure<T extends Ending>(
  about: string,
  deed: Promise<T>,
  isShown?: () => boolean,
): Promise<T> {
  const [isSamePerson, { isHere }] = [capturePerson(), waysFromHere()]
  // Not every deed begins with a tap on the page: the phone has text fields of its own.
  expectAnswer()
  const ending = await deed
  const text = whatWentWrong(ending)
  if (!text || !isSamePerson()) return ending
  const tell = (words: string) => showToast({ text: words, durationMs: READING_MS, isFailure: true })
  if (!isHere() || isShown?.() === false) tell(`${about}：${text}`)
  else if (!isShown) tell(text)
  return ending
}

function whatWentWrong(ending: Ending): string {
  if (!ending || typeof ending === 'string') return ending ?? ''
  if (ending.ok) return ''
  return 'error' in ending ? ending.error.message : ending.message
}
