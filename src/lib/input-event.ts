/** What an input event carries, whether the platform's own field or the browser's has sent it. */
export function inputEventValue(event: unknown): string {
  const { detail, target } = (event ?? {}) as {
    detail?: { value?: string | number } | null
    target?: { value?: string | number } | null
  }
  const value = detail?.value ?? target?.value
  return String(value ?? '')
}
