/*
 * Turns saved media and drawn portraits into preview images that are ready to show, each with a
 * function that fetches the original only when it is called. For a prepared person, the portraits
 * of the generation are read first, then the scopes are checked, and only then are the periods
 * built and filled.
 */
import type { PromoPictureSize } from '../workbench/controller/pictures'
import type { PromoMediaRef } from '../workbench/records/fields'
import { generatedPortraits } from './generated-persons'
import { inactiveRead } from './inactive-read'
import type { IsCurrent, PersonScope } from './person-currency'
import type { PersonPreviewImage, PersonPreviewPeriod } from './person-library-types'
import type { PersonReads } from './person-reads'
import type { PersonPreparation, PersonUse } from './person-records'
import { preparedPeriods, type PreparedPeriod } from './prepared-periods'
import type { ReadPriority } from './read-queue'

export const shownImage = (key: string, url: string, more: Partial<PersonPreviewImage> = {}): PersonPreviewImage => ({
  key,
  url,
  loaded: true,
  failed: false,
  ...more,
})

export type PersonImages = ReturnType<typeof createPersonImages>

/** Reads all pictures of one person at once. */
export function createPersonImages(reads: PersonReads, capture: (...scopes: PersonScope[]) => IsCurrent) {
  // Pictures are read in parallel but come back in the order of the media. One failed read rejects
  // the whole list.
  const readSaved = (
    personId: string,
    periodId: string,
    media: readonly PromoMediaRef[],
    priority?: ReadPriority,
  ): Promise<PersonPreviewImage[]> =>
    Promise.all(
      media.map(async (medium, index) => {
        const source = { personId, periodId, medium }
        const url = await reads.personImage(source, 'preview', priority)
        const { media_version_ref: ref, sha256, byte_count: size } = medium
        // The position keeps keys apart when a medium is listed twice: at places 0 and 1 they
        // differ only in their last element.
        const key = JSON.stringify([personId, periodId, ref, sha256, size, index])
        return shownImage(key, url, { readOriginal: () => reads.personImage(source, 'original') })
      }),
    )

  async function readPeriod(
    personId: string,
    { preview, portrait, saved }: PreparedPeriod,
    { priority, size }: { priority?: ReadPriority; size: PromoPictureSize },
  ): Promise<PersonPreviewPeriod> {
    // Saved media win over a portrait, and a period with neither is returned unchanged.
    if (saved) return { ...preview, images: await readSaved(personId, saved.period_id, saved.media, priority) }
    if (!portrait) return preview
    const url = await reads.generationImage(portrait, size, priority)
    const key = JSON.stringify([portrait.job.operation_key, preview.id, portrait.candidate])
    const readOriginal = (): Promise<string> => reads.generationImage(portrait, false)
    return { ...preview, images: [shownImage(key, url, { readOriginal })] }
  }

  return {
    readSaved,
    /** Gives the ages that a role needs, or all there are, with their pictures. */
    async readPrepared(
      preparation: PersonPreparation,
      generation: PersonUse,
      roleLabels?: readonly string[],
      { priority, size = 'preview' }: { priority?: ReadPriority; size?: PromoPictureSize } = {},
    ): Promise<PersonPreviewPeriod[]> {
      // Must be captured before the first wait, or a change during the reads would go unnoticed.
      const isCurrent = capture('active', 'display')
      await Promise.all(
        generatedPortraits(generation).map((portrait) => reads.generationImage(portrait, size, priority)),
      )
      // Callers can tell this from a real failure: the sheet reads again while its own preview is
      // still current.
      if (!isCurrent()) throw inactiveRead()
      const periods = preparedPeriods(preparation, generation, roleLabels)
      return Promise.all(periods.map((period) => readPeriod(preparation.person_id, period, { priority, size })))
    },
  }
}
