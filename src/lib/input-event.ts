/** What an input event carries, whether the platform's own field or the browser's has sent it. */
export function inputEventValue(event: unknown): string {
  const { detail, target } = (event ?? {}) as {
    detail?: { value?: unknown } | null
    target?: { value?: unknown } | null
  }
  const value = detail?.value ?? target?.value
  return value === undefined || value === null ? '' : String(value)
}
