// @vitest-environment node
import { expect, it } from 'vitest'
import { decodePromoVideoList, decodeReleasesList, decodeWorksList } from '@/features/create/works/work-lists'
import { findSamplePerson } from '../../people'
import { filmRoutes } from '../../promo/films/film-routes'
import { addFilm } from '../../promo/films/films'
import { createRouter } from '../../router'
import { openSession } from '../../sessions'
import { createWorld } from '../../world'
import type { CreationCall } from '../creation-call'
import { creationOf } from '../creation-world'
import { addSampleChats } from '../sample-chats'
import { novelDetailRoutes } from '../stories/novel-details'
import { workListRoutes } from './work-lists'

const userId = findSamplePerson('heqingshan')?.userId ?? ''

/**
 * Opens a session and returns a function that asks a path as that person. A test that must change
 * state behind the routes passes its own world; the others get a new one. Just the data of the
 * reply is handed back, so a reply without data shows up as undefined.
 */
function signIn(world = createWorld()) {
  const { accessToken } = openSession(world, userId)
  const route = createRouter({ ...workListRoutes, ...filmRoutes, ...novelDetailRoutes })
  return async (path: string): Promise<unknown> => {
    const request = new Request(`http://localhost/api/v1/${path}`, {
      headers: { Authorization: `Bearer ${accessToken}` },
    })
    return ((await (await route(request, world)).json()) as { data?: unknown }).data
  }
}

it('lists a story in each status, and a promo video in each state', async () => {
  const ask = signIn()
  const novels = decodeWorksList(await ask('novels'), 'novel')
  // Throwing here narrows the decoded result to its successful form and puts the decoder's message
  // into the test report.
  if (!novels.ok) throw new Error(novels.message)
  // Comparing sets ignores order and repeats, yet fails on a missing status as well as on an
  // unexpected one.
  expect(new Set(novels.data.map(({ workStatus }) => workStatus))).toEqual(
    new Set(['draft', 'generating', 'reviewing', 'rejected', 'published', 'delisted']),
  )
  expect(decodeReleasesList(await ask('releases'))).toMatchObject({ ok: true })
  const promos = decodePromoVideoList(await ask('promo-videos'), userId)
  if (!promos.ok) throw new Error(promos.message)
  expect(new Set(promos.data.map(({ reviewStatus }) => reviewStatus))).toEqual(
    new Set(['draft', 'pending', 'rejected', 'published']),
  )
})

it('tells of a promo video once one can be watched that was made of the story, in whichever version', async () => {
  // The world is created here because the film below is added to it directly and not through a
  // route.
  const world = createWorld()
  const ask = signIn(world)
  const isPromoReady = async (name: string) =>
    ((await ask(`novels/novel-sample-${name}/progress`)) as { promoReady: boolean }).promoReady
  expect([await isPromoReady('published'), await isPromoReady('adopted')]).toEqual([true, false])
  // The cast stands in for a whole request: addFilm gets the creation and the account and nothing
  // else, so it must not need the other members of a call.
  const call = { creation: creationOf(world, addSampleChats), account: world.accounts.get(userId) } as CreationCall
  const film = addFilm(call, { novelVersionId: 'novel-sample-adopted-v1', starringMode: 'ai' })
  expect(await isPromoReady('adopted')).toBe(false)
  // A new film is not ready yet. Changing the returned object is enough to change the next answer,
  // which shows that addFilm hands out the stored film and not a copy.
  film.vodState = 'ready'
  expect(await isPromoReady('adopted')).toBe(true)
})

it('gives the adopted stories page by page', async () => {
  const ask = signIn()
  const first = (await ask('creator/mine-stories?limit=2')) as { items: { assetId: string }[]; nextCursor: string }
  // No limit is sent this time, so the default of 20 applies and the second page takes all that is
  // left.
  const rest = (await ask(`creator/mine-stories?cursor=${first.nextCursor}`)) as typeof first
  const ids = [...first.items, ...rest.items].map(({ assetId }) => assetId)
  // As many distinct ids as items means that the pages do not overlap, and the null cursor marks
  // the end.
  expect([first.items.length, new Set(ids).size, rest.nextCursor]).toEqual([2, ids.length, null])
})
