/*
 * Lists the premieres of one author for anybody who looks at their profile, latest start first and
 * in pages. The author's earlier premieres are fetched before the evenings are read; then those
 * that are not yet certain or were cancelled are dropped, and only after that is the page cut, so
 * its limit counts visible entries.
 */
import type { PublicPremierePage } from '@/features/social/profile/public-premieres'
import type { Routes } from '../router'
import type { World } from '../world'
import { ownPremieresOf } from './applications/own-premieres'
import { eveningsOf, isoTime, placeAt, type Evening } from './evening'

type Item = PublicPremierePage['items'][number]

/** An evening is public once it is certain to take place. */
function describe({ premiereId, title, startsAtMs, drama }: Evening, state: string): Item[] {
  // Gives a list of one or none, so that `flatMap` leaves out what is still `booking` or was
  // `cancelled`.
  if (state !== 'scheduled' && state !== 'live' && state !== 'ended') return []
  // Only an evening that is over points to the release to watch.
  const replayReleaseId = state === 'ended' ? drama.releaseId : null
  return [{ premiereId, title, state, startsAt: isoTime(startsAtMs), replayReleaseId }]
}

function listPremieres(world: World, ownerId: string): Item[] {
  // Those of before come with the first question.
  ownPremieresOf(world, ownerId)
  return [...eveningsOf(world).values()]
    .filter((evening) => evening.ownerId === ownerId)
    .sort((one, other) => other.startsAtMs - one.startsAtMs)
    .flatMap((evening) => describe(evening, placeAt(evening, Date.now()).state))
}

export const publicPremiereRoutes: Routes = {
  'GET /api/v1/premiere-hub/public': ({ world, url: { searchParams } }) => {
    const premieres = listPremieres(world, searchParams.get('applicantId') ?? '')
    const after = searchParams.get('afterPremiereId')
    // An id that is not in the list gives 0, the first page.
    const start = after ? premieres.findIndex(({ premiereId }) => premiereId === after) + 1 : 0
    // A limit that is absent, unreadable or 0 counts as 20.
    const end = start + (Number(searchParams.get('limit')) || 20)
    const items = premieres.slice(start, end)
    const last = items.at(-1)
    // Of 45 premieres, the page from 20 to 40 names its last one, at index 39, as cursor; the page
    // from 40 has end 60 and is the last. An empty page has no cursor either.
    const more: Pick<PublicPremierePage, 'hasMore' | 'nextCursor'> =
      last && end < premieres.length
        ? { hasMore: true, nextCursor: { afterStartsAt: last.startsAt, afterPremiereId: last.premiereId } }
        : { hasMore: false, nextCursor: null }
    return Response.json({ serverNow: isoTime(Date.now()), items, ...more })
  },
}
