import { cloneJsonValue } from '@/lib/clone-json-value'
import type { PromoAssetUse } from '../records/asset-use'
import { workbenchDataError } from '../workbench-error'
import type { WorkbenchJournal } from './journal'

/** Stands for one refresh of the screen. */
export type PromoReadRound = Readonly<{ productionId: string }>

/** All that is read for one refresh shares one list of uses, which is never older than the last change on this phone. */
export function createReadRounds(journal: WorkbenchJournal, read: () => Promise<PromoAssetUse[]>) {
  const rounds = new WeakMap<PromoReadRound, { revision: number; request?: Promise<PromoAssetUse[]> }>()

  async function readInRound(token: PromoReadRound): Promise<PromoAssetUse[]> {
    const round = rounds.get(token)
    if (!round) throw workbenchDataError()
    const revision = journal.useRevision()
    if (round.revision !== revision) Object.assign(round, { revision, request: undefined })
    const request = (round.request ??= read())
    try {
      const uses = await request
      journal.assertCurrent()
      return journal.useRevision() === revision ? cloneJsonValue(uses) : await readInRound(token)
    } catch (error) {
      if (round.request === request) round.request = undefined
      throw error
    }
  }

  return {
    begin(): PromoReadRound {
      journal.assertCurrent()
      const token = Object.freeze({ productionId: journal.productionId })
      rounds.set(token, { revision: journal.useRevision() })
      return token
    },
    async uses(token?: PromoReadRound): Promise<PromoAssetUse[]> {
      journal.assertCurrent()
      journal.flush()
      return token ? readInRound(token) : read()
    },
    /** Takes a list that came with something else. */
    seed(token: PromoReadRound, uses: readonly PromoAssetUse[]): boolean {
      journal.assertCurrent()
      const round = rounds.get(token)
      if (round?.revision !== journal.useRevision()) return false
      round.request = Promise.resolve(cloneJsonValue([...uses]))
      return true
    },
  }
}
