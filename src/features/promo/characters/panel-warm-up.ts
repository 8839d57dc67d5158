/*
 * Reads pictures ahead for the items in the strip, at background priority. Two workers share one
 * set of keys already taken: each picks the first settled item not in it, reads its person or
 * preparation and then its pictures, until none is left, the currency has moved on or the panel
 * isn't presented. Nothing here returns the results; the work lies in the calls on `reads` and
 * `images`.
 */
import type { PersonLibraryItem } from './library-items'
import type { PersonCatalogue } from './person-catalogue'
import type { PersonCovers } from './person-covers'
import type { PersonCurrency } from './person-currency'
import type { PersonImages } from './person-images'
import type { PersonReads } from './person-reads'
import type { PersonStrip } from './person-strip'
import type { PersonUses } from './person-uses'
import { createSharedTask } from './shared-task'

interface WarmUpOptions {
  currency: PersonCurrency
  catalogue: PersonCatalogue
  uses: PersonUses
  strip: PersonStrip
  covers: PersonCovers
  reads: PersonReads
  images: PersonImages
  isPresented(): boolean
  revoke(failure: unknown): boolean
}

const WORKERS = 2

/** Reads ahead what the sheets of the persons in the row show, so that a tap opens them with their pictures. */
export function createPanelWarmUp(options: WarmUpOptions) {
  const { currency, catalogue, uses, strip, covers, reads, images } = options
  const task = createSharedTask<void>()
  const warmed = new Set<string>()

  async function warm({ source, person_id: personId }: PersonLibraryItem): Promise<void> {
    const generation = uses.generationOf(personId)
    // A person still known by a generation has pictures in its preparation; others are looked up
    // in the catalogue first, then through their generation. With neither, nothing is read.
    if (source === 'generation') {
      if (!generation) return
      await images.readPrepared(await reads.preparation(generation, 'background'), generation, undefined, {
        priority: 'background',
      })
      return
    }
    const known = catalogue.find(personId)
    const person = known
      ? await reads.person(known, 'background')
      : generation && (await reads.savedPerson(personId, generation, 'background'))
    if (!person) return
    const periods = [{ period_id: 'base', media: person.base_media }, ...person.periods]
    await Promise.all(periods.map((one) => images.readSaved(personId, one.period_id, one.media, 'background')))
  }

  async function work(): Promise<void> {
    const isCurrent = currency.capture('active')
    const keyOf = (item: PersonLibraryItem): string => `${item.source}|${covers.keyOf(item)}`
    while (isCurrent() && options.isPresented()) {
      const next = strip.shown.value.find((item) => covers.isSettled(item) && !warmed.has(keyOf(item)))
      if (!next) return
      // Taken before the first await, so that the other worker can't pick the same item. A failed
      // item stays taken until `reset`, which keeps the loop from trying it forever.
      warmed.add(keyOf(next))
      try {
        await warm(next)
      } catch (failure) {
        if (isCurrent()) options.revoke(failure)
      }
    }
  }

  return {
    start(): void {
      if (!currency.client() || !options.isPresented()) return
      void task.run(async () => void (await Promise.all(Array.from({ length: WORKERS }, work))))
    },
    reset(): void {
      task.forget()
      warmed.clear()
    },
  }
}
