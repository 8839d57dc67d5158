import type { DirectShareBatch, ShareRecipient } from './direct-share-batch'

export interface UnconfirmedShare {
  batch: DirectShareBatch
  recipients: readonly ShareRecipient[]
  /** The title under which it was shared. */
  caption: string
}

const MAX_SHARES = 20

/** Shares that may not have reached everybody, by link. They belong to one account, session and service. */
export function createUnconfirmedShares() {
  const shares = new Map<string, UnconfirmedShare>()
  let scope = ''

  function enter(nextScope: string): void {
    if (nextScope === scope) return
    shares.clear()
    scope = nextScope
  }

  return {
    find(shareScope: string, link: string): UnconfirmedShare | undefined {
      enter(shareScope)
      return shares.get(link)
    },
    /** False when too many others wait already. */
    keep(shareScope: string, link: string, share: UnconfirmedShare): boolean {
      enter(shareScope)
      if (!shares.has(link) && shares.size >= MAX_SHARES) return false
      shares.set(link, share)
      return true
    },
    remove(shareScope: string, link: string): void {
      if (shareScope === scope) shares.delete(link)
    },
  }
}

export const unconfirmedShares = createUnconfirmedShares()
