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

/** The last failures that were told. No more of them stand on the screen at once. */
let told: readonly { about: string; withdraw(): void }[] = []
const MOST_TOLD = 3

/** Who reads it has looked elsewhere. */
const READING_MS = 3500

/**
 * Tells the person who has begun something that it failed, also when they have gone on: then by its name. Call it at the tap,
 * before anything is waited for, around all steps that have to succeed. `isShown` is for pages that show the failure by
 * themselves: it says whether what failed is still open there. A deed that has worked takes back what stood there about the same
 * thing when it began. What was told since stays: of two deeds that run at once, one may fail.
 */
export async function tellFailure<T extends Ending>(
  about: string,
  deed: Promise<T>,
  isShown?: () => boolean,
): Promise<T> {
  const [isSamePerson, { isHere }] = [capturePerson(), waysFromHere()]
  // Not every deed begins with a tap on the page: the phone has text fields of its own.
  expectAnswer()
  const stood = told.filter((one) => one.about === about)
  const ending = await deed
  if (hasWorked(ending)) for (const { withdraw } of stood) withdraw()
  const text = whatWentWrong(ending)
  if (!text || !isSamePerson()) return ending
  if (!isHere() || isShown?.() === false) tell(about, `${about}：${text}`)
  else if (!isShown) tell(about, text)
  return ending
}

function tell(about: string, text: string): void {
  const withdraw = showToast({ text, durationMs: READING_MS, isFailure: true })
  told = [...told, { about, withdraw }].slice(-MOST_TOLD)
}

const hasWorked = (ending: Ending): boolean => !ending || (typeof ending !== 'string' && ending.ok)

function whatWentWrong(ending: Ending): string {
  if (!ending || typeof ending === 'string') return ending ?? ''
  if (ending.ok) return ''
  return 'error' in ending ? ending.error.message : ending.message
}
