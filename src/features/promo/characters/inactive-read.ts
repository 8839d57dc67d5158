/** Nothing went wrong: what was read for is no longer on the screen. */
class InactiveRead extends Error {
  override readonly name = 'AbortError'
}

export const inactiveRead = (): Error => new InactiveRead('inactive person read')

export const isInactiveRead = (failure: unknown): boolean => failure instanceof InactiveRead
