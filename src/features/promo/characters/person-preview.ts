/*
 * Holds the preview of one person and fills it with pictures from the library, from a use view or
 * from a finished drawing. Each of these paths reads first, then asks whether it is still current,
 * and only then writes its result, so a slow answer can't replace a newer person. The screen
 * reports back on each picture through its key, and from those notes follows whether a period has
 * failed and whether everything the role needs is visible.
 */
import { computed, shallowRef } from 'vue'
import { sameCanonical } from '@/lib/canonical'
import type { PromoMediaRef } from '../workbench/records/fields'
import type { PromoWorkspace } from '../workbench/records/promo-workspace'
import { isInactiveRead } from './inactive-read'
import { introduceLibraryPerson, libraryPeriods, type LibraryPeriod } from './library-periods'
import type { IsCurrent, PersonCurrency } from './person-currency'
import { shownImage, type PersonImages } from './person-images'
import type { PersonPreview, PersonPreviewImage, PersonPreviewPeriod } from './person-library-types'
import { mediaIdentity } from './person-media'
import { looksOfRole, requiredLabels } from './person-periods'
import type { PersonReads } from './person-reads'
import type { PersonPreparation, PersonRecord, PersonUse, PersonUseView, PersonViewPeriod } from './person-records'

interface PreviewOptions {
  currency: PersonCurrency
  reads: PersonReads
  images: PersonImages
  workspace(): PromoWorkspace | null
}

const READ_FAILED = '人物图片未能完整读取，请重试'

export type PersonPreviews = ReturnType<typeof createPersonPreview>

/** The one person who is looked at, and the pictures of every age. */
export function createPersonPreview({ currency, reads, images, workspace }: PreviewOptions) {
  // Shallow, so only replacing the whole object is noticed. Changing a period or an image in place
  // would not update the screen.
  const preview = shallowRef<PersonPreview | null>(null)

  const labelsOf = (roleId: string): string[] => requiredLabels(workspace()?.requirements ?? [], roleId)

  // Merges into whatever is shown now; without a preview it does nothing, so late changes can't
  // bring a closed one back.
  function update(changes: Partial<PersonPreview>): void {
    if (preview.value) preview.value = { ...preview.value, ...changes }
  }
  const updatePeriods = (change: (period: PersonPreviewPeriod) => PersonPreviewPeriod): void =>
    update({ periods: preview.value?.periods.map(change) })

  async function readLibraryPeriod(
    personId: string,
    { preview: period, periodId }: LibraryPeriod,
  ): Promise<PersonPreviewPeriod> {
    const media = period.source?.media ?? []
    // No period of the person serves this label, so there is nothing to read and its state stays
    // as it was given.
    if (periodId === undefined) return period
    // A period that exists but has no pictures is a failure, not an empty success.
    if (media.length === 0) return { ...period, state: 'failed' }
    try {
      return { ...period, state: 'ready', images: await images.readSaved(personId, periodId, media) }
    } catch (failure) {
      // An inactive read ends the whole showing. Marked as failed, it would look like a broken
      // picture that is worth reading again.
      if (isInactiveRead(failure)) throw failure
      return { ...period, state: 'failed' }
    }
  }

  /** The address of a picture that is on the screen already. */
  function findShown(base: PersonPreview, period: PersonViewPeriod, medium: PromoMediaRef): string | undefined {
    // Both must match, since one period can serve a label other than its own under a different id.
    const isSame = (one: { label: string }, id: string): boolean =>
      id === period.period_id && one.label === period.label
    const shown = base.periods.find((one) => isSame(one, one.id) && one.state === 'ready')
    // Any of these lists may tell at which place the picture stands. The address itself comes only
    // from the ready period on the screen, whose images run in the order of its media.
    const media =
      shown?.source?.media ??
      base.person?.periods.find((one) => isSame(one, one.period_id))?.media ??
      base.view?.periods.find((one) => isSame(one, one.period_id))?.media
    // Not found gives -1, for which there is no image, so the caller reads the picture anew.
    const at = media?.findIndex((one) => sameCanonical(mediaIdentity(one), mediaIdentity(medium))) ?? -1
    const image = shown?.images[at]
    return image?.loaded && !image.failed ? image.url : undefined
  }

  async function readViewPeriod(
    view: PersonUseView,
    period: PersonViewPeriod,
    base: PersonPreview,
    isSourceCurrent: IsCurrent,
  ): Promise<PersonPreviewPeriod> {
    const { period_id: id, label, definition, media, source_library: library, source_result: result } = period
    const readImage = async (medium: PromoMediaRef, index: number): Promise<PersonPreviewImage> => {
      // A picture that is already loaded keeps its address, which spares a read.
      const url = findShown(base, period, medium) ?? (await reads.viewImage(view.view_ref, id, medium))
      const readOriginal = (): Promise<string> => reads.viewImage(view.view_ref, id, medium, 'original')
      return shownImage(`${view.view_ref}-${id}-${index}`, url, { readOriginal, current: isSourceCurrent })
    }
    return {
      id,
      label,
      definition,
      required: true,
      state: 'ready',
      source: { library: library ?? undefined, result: result ?? undefined, media },
      images: await Promise.all(media.map(readImage)),
    }
  }

  /** It is whole only when it says how the role looks at every age. */
  function requireWhole(view: PersonUseView, { personId, roleId }: PersonPreview): void {
    // Both lists are sorted because only their content counts. Looks a and b are met by periods
    // serving b and a, but not by a alone, nor by a, a and b.
    const looks = looksOfRole(workspace()?.requirements ?? [], roleId).map((look) => look.requirement_id)
    const served = view.periods.flatMap((period) => period.requirement_ids)
    const isWhole =
      view.state === 'ready' &&
      Boolean(view.view_digest) &&
      view.periods.length > 0 &&
      sameCanonical(served.sort(), looks.sort())
    // A view of another person or role is refused too, even when it is complete in itself.
    if (!isWhole || view.person_id !== personId || view.role_id !== roleId) throw new Error('incomplete person view')
  }

  return {
    preview,
    labelsOf,
    update,
    set: (next: PersonPreview | null): void => void (preview.value = next),

    async showLibraryPerson(person: PersonRecord, isCurrent: IsCurrent): Promise<void> {
      const base = preview.value
      if (!base || !isCurrent()) return
      const own = libraryPeriods(person, labelsOf(base.roleId))
      const periods = own.map((period) => period.preview)
      const introduction = introduceLibraryPerson(person, periods)
      const { person_id: personId, display_name: name } = person
      // The face that was tapped stays until all pictures are there.
      const hasCover = base.periods.some((period) => period.id === `cover-${personId}`)
      // Merged in before the pictures are read, so name and introduction appear at once while
      // loading is set.
      update({ personId, name, person, loading: true, ...introduction, ...(!hasCover && { periods }) })
      const read = await Promise.all(own.map((period) => readLibraryPeriod(personId, period)))
      // Somebody else may have been opened during the reads; then the result is dropped.
      if (!isCurrent()) return
      const hasFailed = read.some((period) => period.state === 'failed')
      // One failed period is enough for this message, which takes the place of the introduction's.
      const message = hasFailed ? '部分人物图片未能读取，请重新读取人物图片' : introduction.message
      update({ periods: read, loading: false, message })
    },

    async showUseView(
      view: PersonUseView,
      base: PersonPreview,
      isCurrent: IsCurrent,
      isSourceCurrent: IsCurrent = () => true,
    ): Promise<void> {
      // Asked before the reads and again after them, as either the preview or the source can go
      // out of date meanwhile.
      const isWanted = (): boolean => isCurrent() && isSourceCurrent()
      if (!isWanted()) return
      // Throws before any picture is read, so an incomplete view never reaches the screen.
      requireWhole(view, base)
      const periods = await Promise.all(
        view.periods.map((period) => readViewPeriod(view, period, base, isSourceCurrent)),
      )
      if (isWanted()) preview.value = { ...base, view, periods, loading: false, readFailed: false }
    },

    async showPreparedPeriods(
      preparation: PersonPreparation,
      generation: PersonUse,
      base: PersonPreview,
      isCurrent: IsCurrent,
    ): Promise<void> {
      // Remembered before the read, to notice afterwards whether the preview has moved on to
      // another generation.
      const before = preview.value
      const periods = await images.readPrepared(preparation, generation, labelsOf(base.roleId))
      const shown = preview.value
      // A newer drawing may have come meanwhile, or an answer that says how far the next one is.
      if (!isCurrent() || shown?.sourceGeneration !== before?.sourceGeneration) return
      // An operation that arrived during the read is newer than the one in base, and would be lost
      // if base were simply spread.
      const operation = shown?.operation ?? base.operation
      preview.value = { ...base, operation, preparation, periods, loading: false, readFailed: false, message: '' }
    },

    markReadFailed(message = READ_FAILED): void {
      // Only periods still waiting are marked; those that are ready or missing keep their state.
      updatePeriods((period) => (period.state === 'loading' ? { ...period, state: 'failed' } : period))
      update({ loading: false, readFailed: true, message })
    },

    /** The screen tells how its pictures got on. */
    noteImage(key: string, hasFailed = false): void {
      const known = preview.value?.periods.flatMap((period) => period.images).find((image) => image.key === key)
      // An unknown key, or a note that says nothing new, leaves the preview object alone and so
      // causes no needless update.
      if (!known || (known.loaded === !hasFailed && known.failed === hasFailed)) return
      const note = (image: PersonPreviewImage): PersonPreviewImage =>
        image.key === key ? { ...image, loaded: !hasFailed, failed: hasFailed } : image
      updatePeriods((period) => {
        // Periods without this picture are passed on as the same object.
        if (!period.images.some((image) => image.key === key)) return period
        const own = period.images.map(note)
        // One failed picture makes the whole period fail. When the second of two fails, the period
        // is failed; once that one loads after all, it is ready again.
        if (own.some((image) => image.failed)) return { ...period, images: own, state: 'failed' }
        // Only a failed period goes back to ready. One that is still loading isn't finished by a
        // single picture.
        return { ...period, images: own, state: period.state === 'failed' ? 'ready' : period.state }
      })
    },

    /** Gives the whole picture, or nothing when it is no longer looked at. */
    async readOriginal(key: string): Promise<string[]> {
      const image = preview.value?.periods.flatMap((period) => period.images).find((one) => one.key === key)
      // A picture that isn't visible itself has no original to offer.
      if (!image?.loaded || image.failed) return []
      // Captured before the wait, so that the address is withheld if the preview changes while the
      // original is read.
      const isCurrent = currency.capture('active', 'preview')
      currency.client()?.check()
      const url = image.readOriginal ? await image.readOriginal() : image.url
      // A picture without a check of its own counts as current.
      return isCurrent() && (image.current?.() ?? true) ? [url] : []
    },

    missing: computed(
      () => preview.value?.periods.filter((period) => period.required && period.state === 'missing') ?? [],
    ),
    /** Everything that the role needs is on the screen. */
    imageReady: computed((): boolean => {
      const shown = preview.value
      if (!shown || shown.loading || shown.readFailed) return false
      const labels = labelsOf(shown.roleId)
      const required = shown.periods.filter((period) => period.required)
      // The required periods must be exactly the ages the role appears in, in any order; one too
      // many fails as well as one too few.
      const isWhole = sameCanonical(required.map((period) => period.label).sort(), labels.sort())
      const isShown = ({ state, images: own }: PersonPreviewPeriod): boolean =>
        state === 'ready' && own.length > 0 && own.every((image) => image.loaded && !image.failed)
      // A role without any named age is never ready, for the same reason.
      return labels.length > 0 && isWhole && required.every(isShown)
    }),
  }
}
