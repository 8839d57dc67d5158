interface KeyboardRecoveryOptions<Field> {
  /** The keyboard hasn't come for this field, which has to get the focus anew. */
  onRecover(field: Field): void
  delayMs?: number
}

/** Some phones give a tapped field the focus, but no keyboard. */
export function createKeyboardRecovery<Field>({ onRecover, delayMs = 320 }: KeyboardRecoveryOptions<Field>) {
  let current: Field | undefined
  let height = 0
  let timer: ReturnType<typeof setTimeout> | undefined

  function dispose(): void {
    current = undefined
    clearTimeout(timer)
  }

  return {
    focus: (field: Field): void => void (current = field),
    blur(field: Field): void {
      if (field === current) dispose()
    },
    /** The field was tapped. */
    request(field: Field): void {
      current = field
      clearTimeout(timer)
      timer = setTimeout(() => {
        if (current === field && height === 0) onRecover(field)
      }, delayMs)
    },
    updateKeyboardHeight(next: number): void {
      height = next
      if (height > 0) clearTimeout(timer)
    },
    dispose,
  }
}
