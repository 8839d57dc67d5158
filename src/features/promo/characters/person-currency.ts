import type { PersonWorkbenchClient } from './person-client'

/**
 * What an answer may depend on besides the production itself. "active": the wizard has been on the screen all the time.
 * "display": what is shown of the persons hasn't become old. "preview": the same person is looked at. "operation": nothing
 * else was begun. "role": the same character is on the screen.
 */
export type PersonScope = 'active' | 'display' | 'preview' | 'operation' | 'role'
export type IsCurrent = () => boolean

export type PersonCurrency = ReturnType<typeof createPersonCurrency>

/** Says whether what was begun still counts. */
export function createPersonCurrency(context: { active(): boolean; role(): { entityRef: string } | null }) {
  let client: PersonWorkbenchClient | null = null
  const rounds = { controller: 0, active: 0, display: 0, preview: 0, operation: 0 }

  const read = (scope: PersonScope | 'controller') => (scope === 'role' ? context.role()?.entityRef : rounds[scope])

  /** For reads that may begin before the wizard shows anything. */
  function captureEarly(...scopes: PersonScope[]): IsCurrent {
    const own = client
    const captured = (['controller', ...scopes] as const).map((scope) => [scope, read(scope)] as const)
    return () => own !== null && client === own && captured.every(([scope, value]) => read(scope) === value)
  }

  return {
    /** Nothing before there is a production, and while the wizard is away. */
    client: (): PersonWorkbenchClient | null => (context.active() ? client : null),
    anyClient: (): PersonWorkbenchClient | null => client,
    setClient(next: PersonWorkbenchClient | null): void {
      client?.dispose()
      client = next
    },
    captureEarly,
    capture(...scopes: PersonScope[]): IsCurrent {
      const holds = captureEarly(...scopes)
      return () => holds() && context.active()
    },
    /** Ends all that depends on it. */
    end: (scope: keyof typeof rounds): void => void (rounds[scope] += 1),
    /** Names the present preview. */
    previewToken: (): number => rounds.preview,
  }
}
