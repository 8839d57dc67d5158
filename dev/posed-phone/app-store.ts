/*
 * Plays an app store whose transactions wait in `localStorage`. A purchase looks up the offer,
 * asks for the buyer's decision and either fails with a store error or joins the queue, as paid or
 * as awaiting approval. Reading the unfinished transactions is what settles those whose waiting
 * time has passed, and `finish` takes one out. The development server is told of a payment before
 * the queue records it as paid.
 */
import type { AppStoreModule, AppStoreTransaction } from '@/platform/shell'
import { createUuid } from '@/platform/random'
import { coverApp, hesitate } from './cover-app'
import type { Pose } from './pose'
import { askInStore, type StoreDeed } from './wallet-screen'

const APPROVAL_MS = 10_000
const LATE_APPROVAL_MS = 3_600_000
const KEY = 'posed-store-queue'

interface QueuedTransaction extends AppStoreTransaction {
  /** When somebody else says yes or no. */
  decidedAtMs?: number
  /**
   * Kept apart from the state, so that the transaction looks like any other waiting one until its
   * time has come.
   */
  isDeclined?: boolean
}

interface PointPackage {
  pointsGranted: number
  priceCnyMinor: number
}

/**
 * These outcomes end a purchase with an error. One code is 0, so `buy` has to compare with
 * undefined instead of testing for truth.
 */
const ERRORS: Partial<Record<StoreDeed, number>> = { cancels: 2, forbidden: 4, fails: 0 }
const keepSilent = () => new Promise<never>(() => undefined)
const productIdOf = ({ pointsGranted }: PointPackage): string => `tavlo.points.${pointsGranted}`

async function readPackages(): Promise<PointPackage[]> {
  const reply: { data: { packages: PointPackage[] } } = await (await fetch('/dev/finance')).json()
  return reply.data.packages
}

/** The provider's server learns of it by itself, as from the real store. */
async function tellServer({ id: transactionId, productId, userName }: AppStoreTransaction): Promise<void> {
  const body = JSON.stringify({ transactionId, productId, userName })
  await fetch('/dev/store-transactions', { method: 'POST', headers: { 'Content-Type': 'application/json' }, body })
}

/** The phone's own store. Its queue outlives the app. */
export function poseAppStore(pose: Pose): AppStoreModule {
  const read = (): QueuedTransaction[] => JSON.parse(localStorage.getItem(KEY) ?? '[]')
  const write = (queue: QueuedTransaction[]): void => localStorage.setItem(KEY, JSON.stringify(queue))

  // Returns a list, so that a transaction can vanish: one still waiting comes back unchanged, a
  // declined one gives an empty list, and an approved one comes back as paid without the two
  // private fields. If the server can't be reached this rejects, `unfinished` writes nothing, and
  // the next call tries again.
  async function decide(transaction: QueuedTransaction): Promise<QueuedTransaction[]> {
    const { decidedAtMs, isDeclined, ...rest } = transaction
    if (decidedAtMs === undefined || Date.now() < decidedAtMs) return [transaction]
    if (isDeclined) return []
    const paid = { ...rest, state: '1' }
    await tellServer(paid)
    return [paid]
  }

  async function askBuyer(priceMinor: number): Promise<StoreDeed> {
    // Read before the pause, so changing the pose meanwhile doesn't alter this purchase.
    const { store } = pose
    // Whoever opens something else instead has bought nothing.
    if (!(await hesitate(pose))) return 'cancels'
    return store === 'asks' ? askInStore(priceMinor) : store
  }

  async function buy({ productId, userName }: Parameters<AppStoreModule['pay']>[0]): Promise<QueuedTransaction> {
    const offer = (await readPackages()).find((one) => productIdOf(one) === productId)
    if (!offer) throw Object.assign(new Error('Not sold'), { domain: 'SKErrorDomain', code: 5 })
    const deed = await askBuyer(offer.priceCnyMinor)
    const code = ERRORS[deed]
    if (code !== undefined) throw Object.assign(new Error('Not bought'), { domain: 'SKErrorDomain', code })
    const transaction: QueuedTransaction = { id: createUuid(), productId, userName, state: '1' }
    if (deed === 'buys') await tellServer(transaction)
    else {
      // A declined purchase waits too: it is queued with state 4, and the first `unfinished` after
      // ten seconds drops it.
      const takesMs = deed === 'waits-long' ? LATE_APPROVAL_MS : APPROVAL_MS
      Object.assign(transaction, { state: '4', decidedAtMs: Date.now() + takesMs })
    }
    if (deed === 'declined') transaction.isDeclined = true
    // The queue is read again only now, after all the waiting, so nothing that was added meanwhile
    // is lost.
    write([...read(), transaction])
    return transaction
  }

  return {
    async products(ids) {
      const packages = await readPackages()
      const offers = packages.map((offer) => ({
        productid: productIdOf(offer),
        price: offer.priceCnyMinor / 100,
        pricelocal: 'zh_CN@currency=CNY',
      }))
      return offers.filter(({ productid }) => ids.includes(productid))
    },
    async pay(wanted) {
      const { storeAnswer } = pose
      const buying = coverApp(() => buy(wanted))
      // The purchase still runs to its end and may join the queue; only the caller hears neither
      // success nor failure.
      if (storeAnswer === 'never') await buying.then(keepSilent, keepSilent)
      return buying
    },
    async unfinished() {
      const decided = new Map(await Promise.all(read().map(async (one) => [one.id, await decide(one)] as const)))
      // Something may have been bought or finished meanwhile.
      const queue = read().flatMap((one) => decided.get(one.id) ?? [one])
      write(queue)
      // Waiting transactions are hidden from this answer only; they remain in storage.
      return pose.storeQueue === 'whole' ? queue : queue.filter(({ state }) => state !== '4')
    },
    finish: async ({ id }) => write(read().filter((transaction) => transaction.id !== id)),
  }
}
