/**
 * Whether a key belongs to a word that an input method is putting together, and does nothing more. Safari tells of the key that
 * ends the word only after `compositionend`: then `keyCode` alone still shows it.
 */
export const isWordKey = ({ isComposing, keyCode }: KeyboardEvent): boolean => isComposing || keyCode === 229

/** What an input event carries, whether the platform's own field or the browser's has sent it. */
export function inputEventValue(event: unknown): string {
  const { detail, target } = (event ?? {}) as {
    detail?: { value?: string | number } | null
    target?: { value?: string | number } | null
  }
  const value = detail?.value ?? target?.value
  return String(value ?? '')
}
