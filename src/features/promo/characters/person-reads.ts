/*
 * Reads persons, their preparations, views and pictures for display. A read builds a key from what
 * identifies its result and passes it to one shared path, which takes the current client and hands
 * the work to the queue. Pictures take one more step: the wanted rendition is requested and
 * decoded against its media reference, and a preview the server can't make is replaced by the
 * whole picture. A refused picture of a library person can also invalidate what is shown, provided
 * the scopes captured when the read began still hold.
 */
import { failureFacts } from '@/api/api-client-error'
import { isAccessDenied } from '../workbench/workbench-error'
import type { PromoRenditionOrder } from '../workbench/api/endpoints'
import type { PromoPictureSize } from '../workbench/controller/pictures'
import type { PromoMediaRef } from '../workbench/records/fields'
import { decodePromoImagePayload, decodePromoPreview, decodePromoThumbnail } from '../workbench/records/image-payload'
import { canonicalize } from '@/lib/canonical'
import type { GeneratedPortrait } from './generated-persons'
import type { PersonWorkbenchClient } from './person-client'
import type { IsCurrent, PersonScope } from './person-currency'
import type { PersonLibraryContext } from './person-library-types'
import { decodePersonImage, mediaVersionIdentity } from './person-media'
import type { ReadKey } from './person-operations'
import type { PersonPreparation, PersonRecord, PersonUse, PersonUseView } from './person-records'
import type { PersonReadQueue, ReadPriority } from './read-queue'

/**
 * `original` is requested without naming a rendition; the other two are passed on by name.
 */
export type PersonPictureSize = 'thumbnail' | 'preview' | 'original'

interface ReadOptions {
  queue: PersonReadQueue
  client(): PersonWorkbenchClient
  capture(...scopes: PersonScope[]): IsCurrent
  invalidate(failure: unknown): void
  generationImage: PersonLibraryContext['generationImage']
}

export type PersonReads = ReturnType<typeof createPersonReads>

/** The server can't make a picture of this size. */
const NO_PREVIEW = [415, 422, 501]

/** Every read that ends up on the screen. */
export function createPersonReads({ queue, client, capture, invalidate, generationImage }: ReadOptions) {
  // Taking the client and checking it happens at the call, not inside the promise, so a failure
  // there is thrown directly at the caller. The load gets that same client however late the queue
  // starts it.
  function queued<T>(
    key: ReadKey,
    load: (own: PersonWorkbenchClient) => Promise<T>,
    priority: ReadPriority,
    isForced = false,
  ): Promise<T> {
    const own = client()
    own.check()
    return queue.read(key, () => own.readDisplay(key, () => load(own), isForced), isForced, priority)
  }

  /** A person whose pictures are refused belongs to somebody else by now. */
  async function revoking<T>(reading: Promise<T>): Promise<T> {
    // Captured before waiting: a refusal that arrives after the scopes have moved on must not
    // invalidate what is shown by then. The failure reaches the caller either way.
    const isCurrent = capture('active', 'display')
    try {
      return await reading
    } catch (failure) {
      if (isCurrent() && isAccessDenied(failure)) invalidate(failure)
      throw failure
    }
  }

  /** Where the server makes no smaller picture, the whole one serves. */
  async function fetchPicture(
    request: (rendition?: PromoRenditionOrder) => Promise<unknown>,
    medium: PromoMediaRef,
    size: PersonPictureSize,
    mustBeSmall = false,
  ): Promise<string> {
    // `mustBeSmall` matters only here. Pictures of a view set it, those of a library person don't.
    if (size === 'thumbnail') return decodePromoThumbnail(await request('thumbnail'), medium, mustBeSmall).url
    if (size === 'original') return decodePromoImagePayload(await request(), medium).url
    try {
      return decodePromoPreview(await request('preview'), medium).url
    } catch (failure) {
      // A failure without a status counts as 0 and is passed on. So 415 leads to a second request
      // for the whole picture, while 404 fails at once.
      if (!NO_PREVIEW.includes(failureFacts(failure).status ?? 0)) throw failure
      return decodePromoImagePayload(await request(), medium).url
    }
  }

  return {
    person: (person: PersonRecord, priority: ReadPriority = 'foreground'): Promise<PersonRecord> =>
      queued(['person', person], (own) => own.api.person(person.person_id), priority),

    // The key holds the operation as well as the person, so the same person read for two
    // operations is two reads. An answer with another id is rejected rather than shown under the
    // wrong person.
    savedPerson(personId: string, generation: PersonUse, priority: ReadPriority = 'foreground'): Promise<PersonRecord> {
      return queued(
        ['saved-person', personId, generation.operation_key],
        async (own) => {
          const person = await own.api.person(personId)
          if (person.person_id !== personId) throw new Error('人物信息已变化')
          return person
        },
        priority,
      )
    },

    // `isSelected` changes only the key, not the request: the selected view is read apart from an
    // ordinary read of the same view.
    view: (viewRef: string, priority: ReadPriority = 'foreground', isSelected = false): Promise<PersonUseView> =>
      queued([isSelected ? 'selected-view' : 'view', viewRef], (own) => own.api.view(viewRef), priority),

    preparation(use: PersonUse, priority: ReadPriority = 'foreground'): Promise<PersonPreparation> {
      // Periods and receipt are part of the key, so a use whose progress has changed reads its
      // preparation anew. The request prefers the operation key: with none given, an empty
      // `preparation_ref` and the view `v1`, it asks for `v1`.
      const { preparation_operation_key: madeUnder, operation_key, periods, receipt } = use
      const ref = preparationRefOf(use)
      const key: ReadKey = ['preparation', ref, madeUnder, operation_key, canonicalize([periods, receipt])]
      return queued(key, (own) => own.api.preparation(madeUnder || ref), priority)
    },

    personImage(
      { personId, periodId, medium, displayPath }: PersonPictureSource,
      size: PersonPictureSize = 'preview',
      priority: ReadPriority = 'foreground',
    ): Promise<string> {
      const key: ReadKey = ['person-image', personId, periodId, mediaVersionIdentity(medium), size]
      const load = async (own: PersonWorkbenchClient): Promise<string> => {
        const request = (rendition?: PromoRenditionOrder): Promise<unknown> =>
          own.api.personImage(personId, periodId, medium.media_version_ref, rendition, displayPath)
        const picture = fetchPicture(request, medium, size)
        // A refused thumbnail just fails. Only a refused preview or original goes through
        // `revoking` and may invalidate the person.
        return decodePersonImage(await (size === 'thumbnail' ? picture : revoking(picture)))
      }
      return queued(key, load, priority)
    },

    viewImage(
      viewRef: string,
      periodId: string,
      medium: PromoMediaRef,
      size: PersonPictureSize = 'preview',
      priority: ReadPriority = 'foreground',
    ): Promise<string> {
      const key: ReadKey = ['view-image', viewRef, periodId, mediaVersionIdentity(medium), size]
      const load = async (own: PersonWorkbenchClient): Promise<string> => {
        const request = (rendition?: PromoRenditionOrder): Promise<unknown> =>
          own.api.viewImage(viewRef, periodId, medium.media_version_ref, rendition)
        return decodePersonImage(await fetchPicture(request, medium, size, true))
      }
      return queued(key, load, priority)
    },

    generationImage(
      { personId, job, candidate }: GeneratedPortrait,
      size: PromoPictureSize = 'preview',
      priority: ReadPriority = 'foreground',
    ): Promise<string> {
      const key: ReadKey = ['generation-image', personId, job.operation_key, candidate, size]
      // The picture comes from the function in the options, not from the client, yet the client is
      // still taken and checked in `queued`.
      return queued(key, async () => decodePersonImage(await generationImage(job, candidate, size)), priority)
    },
  }
}

export interface PersonPictureSource {
  personId: string
  periodId: string
  medium: PromoMediaRef
  /** Only a cover has one, and only in its small size. */
  displayPath?: string
}

/** Older records name the preparation by its view. */
export const preparationRefOf = ({ preparation_ref, view_ref }: PersonUse): string => preparation_ref || view_ref
