import { toPromoWorkbenchError } from '../../workbench/workbench-error'

export const codeOf = (error: unknown): unknown => (error as { serverCode?: unknown } | null)?.serverCode

/** Whoever is signed in may not see the production any more, whichever service says so. */
export const isForbidden = (error: unknown): boolean =>
  (error as { kind?: unknown } | null)?.kind === 'forbidden' || toPromoWorkbenchError(error).kind === 'forbidden'
