import { codePointLength, cutToCodePoints } from '@/lib/code-points'
import { tellCut } from '@/platform/cut-text'

/**
 * For `input` in a field that takes so many characters, an emoji being one of them. What is too much goes where it was typed:
 * right before the caret, which stays there.
 */
export function keepWithin(event: Event, limit: number): void {
  const field = event.target as HTMLInputElement | HTMLTextAreaElement
  const excess = codePointLength(field.value) - limit
  // Letters that are becoming a Chinese word don't count yet, and cutting them would tear it.
  if (excess <= 0 || (event instanceof InputEvent && event.isComposing)) return
  const caret = field.selectionEnd ?? field.value.length
  const written = Array.from(field.value.slice(0, caret))
  const kept = written.slice(0, -excess).join('')
  tellCut(written.slice(-excess).join(''), limit)
  field.value = cutToCodePoints(kept + field.value.slice(caret), limit)
  field.setSelectionRange(kept.length, kept.length)
  // Who listens has heard of all that was typed.
  field.dispatchEvent(new Event('input'))
}
