const MESSAGE = 'inactive person read'

/** Nothing went wrong: what was read for is no longer on the screen. */
export function inactiveRead(): Error {
  return Object.assign(new Error(MESSAGE), { name: 'AbortError' })
}

export const isInactiveRead = (failure: unknown): boolean => failure instanceof Error && failure.message === MESSAGE
