/*
 * Finds the pictures of the person who was confirmed for a role and reads them, small ones for all
 * looks of the role or the whole one for a single age. A staged confirmation leads to them through
 * its view, its generation or the person's stored periods, and each way compares what it finds
 * with what the confirmation recorded before it yields a picture. Where nothing is staged, the
 * whole picture comes from the role's selection. Reads take time, so both readers note what is
 * current before their first await and give an empty result if that has changed since.
 */
import { requirementAgeStage } from '../workbench/requirement-rules'
import { requiredPeriods } from './library-periods'
import type { PersonActivity } from './person-activity'
import type { IsCurrent, PersonCurrency } from './person-currency'
import type { PersonLibraryContext, StagedPersonConfirmation } from './person-library-types'
import { looksOfRole, requiredLabels } from './person-periods'
import type { PersonPictureSize, PersonReads } from './person-reads'
import type { PersonPreparation, PersonUse } from './person-records'
import type { PersonUses } from './person-uses'
import { preparedPeriods } from './prepared-periods'
import { viewPeriodMatchesAsset } from './role-binding'
import { isSameSelection, selectedLooks, type RoleSelections } from './role-selections'
import { orNothing } from './selection-thumbnails'
import { personImageFingerprint, seenPeriods } from './staged-person'

interface ImageOptions {
  context: Pick<PersonLibraryContext, 'workspace' | 'stagedPerson'>
  currency: PersonCurrency
  activity: PersonActivity
  uses: PersonUses
  selections: RoleSelections
  reads: PersonReads
}

/**
 * The read is put off until it is called, so the checks on a whole person are done before an image
 * is fetched, and the caller picks the size.
 */
interface LabelledPicture {
  label: string
  read(size: PersonPictureSize): Promise<string>
}

/** A character at one age, as the wizard asks for it. */
interface RoleAge {
  entityRef: string
  id: string
  variant: string
}

export type ConfirmedImages = ReturnType<typeof createConfirmedImages>

/** The pictures of a confirmed person, which must be the very ones that were seen then. */
export function createConfirmedImages({ context, currency, activity, uses, selections, reads }: ImageOptions) {
  // Asked anew at each call, because the workspace can change or be absent. Without one there are
  // no requirements, and so no looks to restore.
  const requirements = () => context.workspace()?.requirements ?? []

  /** Who was drawn for this confirmation, or nothing when that was somebody else. */
  async function verifyGeneration({ generation: source, personId }: StagedPersonConfirmation) {
    const client = currency.client()
    if (!client || !source) return undefined
    const { operationKey, preparationRef } = source
    // A use that is already held spares a request. Only when none is found under the operation key
    // is the server asked.
    const generation: PersonUse = uses.findGeneration(operationKey) ?? (await client.api.use(operationKey))
    const isOwn =
      generation.kind === 'person-generation' && generation.state === 'completed' && generation.person_id === personId
    if (!isOwn) return undefined
    const preparation: PersonPreparation = await reads.preparation(generation)
    // The person alone is not enough: the same person can have several preparations, so the
    // reference must match the confirmed one too.
    const isSame = preparation.person_id === personId && preparation.preparation_ref === preparationRef
    return isSame ? { generation, preparation } : undefined
  }

  async function picturesOfView(staged: StagedPersonConfirmation): Promise<LabelledPicture[]> {
    const { view_ref: ref = '', view_digest: digest } = staged.view ?? {}
    const view = await reads.view(ref)
    // The digest is compared as well as the reference, so a view whose digest differs from the
    // confirmed one counts as another view and gives no pictures.
    const isSame = view.state === 'ready' && view.view_ref === ref && view.view_digest === digest
    if (!isSame || view.person_id !== staged.personId || view.role_id !== staged.roleId) return []
    // Only the first medium of each period is shown. A period without media drops out, while the
    // other periods keep their pictures.
    return view.periods.flatMap(({ label, period_id: id, media: [medium] }) =>
      medium ? [{ label, read: (size: PersonPictureSize) => reads.viewImage(ref, id, medium, size) }] : [],
    )
  }

  async function picturesOfGeneration(staged: StagedPersonConfirmation): Promise<LabelledPicture[]> {
    const verified = await verifyGeneration(staged)
    if (!verified) return []
    const { generation, preparation } = verified
    const labels = requiredLabels(requirements(), staged.roleId)
    const periods = preparedPeriods(preparation, generation, labels)
    const seen = seenPeriods(periods.map((period) => period.preview))
    // The fingerprint covers all periods together. If one of two has changed, neither is shown,
    // since the creator confirmed them as a set.
    if (personImageFingerprint(seen) !== staged.imageFingerprint) return []
    return periods.flatMap(({ preview: { label }, portrait, saved }) => {
      if (portrait) {
        // A drawn portrait goes before a saved picture. Its reader takes a flag instead of a size:
        // 'thumbnail' becomes true, 'original' becomes false.
        const read = (size: PersonPictureSize) => reads.generationImage(portrait, size === 'thumbnail')
        return [{ label, read }]
      }
      // A period with no new portrait falls back to what the person already had, which is read as
      // an ordinary picture of that person.
      return saved ? pictureOf(staged.personId, label, saved.period_id, saved.media[0]) : []
    })
  }

  function pictureOf(
    personId: string,
    label: string,
    periodId: string,
    medium: Parameters<PersonReads['personImage']>[0]['medium'] | undefined,
  ): LabelledPicture[] {
    return medium ? [{ label, read: (size) => reads.personImage({ personId, periodId, medium }, size) }] : []
  }

  async function picturesOfPerson(staged: StagedPersonConfirmation): Promise<LabelledPicture[]> {
    const person = await currency.client()?.api.person(staged.personId)
    if (!person) return []
    const periods = requiredPeriods(person.periods, requiredLabels(requirements(), staged.roleId))
    const seen = seenPeriods(
      periods.map((period) => period.preview),
      person,
    )
    if (personImageFingerprint(seen) !== staged.imageFingerprint) return []
    return periods.flatMap(({ preview: { label, source }, periodId }) =>
      periodId ? pictureOf(person.person_id, label, periodId, source?.media[0]) : [],
    )
  }

  function picturesOf(staged: StagedPersonConfirmation): Promise<LabelledPicture[]> {
    // The order matters: a confirmation that holds both a view and a generation is read through
    // its view. The stored person serves only when it has neither.
    if (staged.view) return picturesOfView(staged)
    return staged.generation ? picturesOfGeneration(staged) : picturesOfPerson(staged)
  }

  async function readSelected(item: RoleAge): Promise<string> {
    const selection = selections.of(item.entityRef)
    // A selection can hold looks for several ages, so the asset is found by the requirement's id.
    // No selection or no such look gives an empty string without a request.
    const asset = selection && selectedLooks(selection).find((one) => one.requirement_id === item.id)
    if (!selection || !asset) return ''
    const { use, receipt } = selection
    const view = await reads.view(use.view_ref, 'foreground', true)
    const isSame = view.state === 'ready' && view.view_ref === use.view_ref && view.person_id === receipt.person_id
    const period = view.periods.find((one) => viewPeriodMatchesAsset(asset, one))
    const [medium] = period?.media ?? []
    // The view must still belong to the person and role on the receipt, and must have a period
    // that matches the asset. One miss is enough to give nothing.
    if (!isSame || view.role_id !== receipt.role_id || !period || !medium) return ''
    return reads.viewImage(use.view_ref, period.period_id, medium, 'original')
  }

  return {
    verifyGeneration,
    /** By requirement, the small picture of each age. Empty where there is none any more. */
    async restore(staged: StagedPersonConfirmation, isWanted: IsCurrent): Promise<Record<string, string>> {
      // Captured before the first await. Taken later, it would describe the new state and let
      // pictures of the old one through.
      const isCurrent = currency.capture('active')
      const pictures = await picturesOf(staged)
      const urls = await Promise.all(
        pictures.map(async ({ label, read }) => [label, await orNothing(read('thumbnail'))]),
      )
      if (!isCurrent() || !isWanted()) return {}
      const byLabel = new Map(urls as [string, string][])
      const looks = looksOfRole(requirements(), staged.roleId)
      // Goes by the looks and not by the pictures, so every look gets an entry. With a picture for
      // one of two ages, the other requirement id maps to an empty string.
      return Object.fromEntries(
        looks.map((look) => [look.requirement_id, byLabel.get(requirementAgeStage(look) ?? '') ?? '']),
      )
    },

    /** The whole picture of a character at one age. Empty when it can't be read. */
    async readOriginal(item: RoleAge, isWanted: IsCurrent): Promise<string> {
      const isShown = currency.capture('active')
      const staged = context.stagedPerson(item.entityRef)
      const selection = selections.of(item.entityRef)
      // A staged confirmation counts as the same while its operation key is unchanged. Without
      // one, the selection taken at the start is compared with the present one.
      const isCurrent = (): boolean =>
        isShown() &&
        isWanted() &&
        (staged
          ? context.stagedPerson(item.entityRef)?.operationKey === staged.operationKey
          : isSameSelection(selections.of(item.entityRef), selection))
      const readStaged = async (confirmation: StagedPersonConfirmation): Promise<string> =>
        (await (await picturesOf(confirmation)).find((one) => one.label === item.variant)?.read('original')) ?? ''
      try {
        const url = await (staged ? readStaged(staged) : readSelected(item))
        return isCurrent() ? url : ''
      } catch (failure) {
        // A failure that arrives after the creator has moved on is dropped, so that a late answer
        // revokes nothing in the present state.
        if (isCurrent()) activity.revoke(failure)
        return ''
      }
    },
  }
}
