/** Of several requests for the same thing only the latest counts, and only as long as the scope stays the same. */
export function createRequestGate(scope = (): string => '') {
  let latest = 0

  return {
    /** Call it before you wait. The result tells whether the answer is still wanted. */
    begin(): () => boolean {
      latest += 1
      const [own, ownScope] = [latest, scope()]
      return () => own === latest && ownScope === scope()
    },
    cancel: (): void => void (latest += 1),
  }
}
