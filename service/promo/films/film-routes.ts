/*
 * Serves a maker's own promo videos: listing, details, covers, coding retries, submission and
 * deletion. Films come from filmsOf, which first brings them up to the present, so handlers can
 * rely on the states they read. They then change that same film object in place, and later calls
 * see the change. The details build on the summary that the list uses.
 */
import { describeCard } from '../../catalogue/cards'
import { findVideo } from '../../catalogue/videos'
import { findWork } from '../../catalogue/works'
import { receivePicture } from '../../creation/covers/cover-routes'
import { inCreation, type CreationCall } from '../../creation/creation-call'
import { manuscriptsOf } from '../../creation/stories/manuscripts'
import { describePromo, summarizePromo } from '../../creation/works/promos'
import { secondsOf } from '../../films/cut'
import { ADDRESS_MS, signMediaAddress } from '../../media-addresses'
import { answerManuscript } from '../../novels/chapters'
import { Refusal, success } from '../../replies'
import type { Handler, Routes } from '../../router'
import { promosIn } from '../promo-world'
import { retryCoding, submit } from './film'
import type { Film } from './film-record'
import { deleteFilm, filmsOf, isMadeOf, publicStoryIdOf } from './films'

const ROOT = '/api/v1/promo-videos'
const ONE = `${ROOT}/:filmId`

type FilmCall = CreationCall & { film: Film }

/**
 * Wraps a handler so that it gets the film named in the path. The search covers the films of the
 * calling account, so somebody else's film gives the same 404 as one that doesn't exist.
 */
const inFilm = (handler: Handler<FilmCall>) =>
  inCreation((call) => {
    const filmId = decodeURIComponent(call.params.filmId ?? '')
    const film = filmsOf(call).find(({ assetId }) => assetId === filmId)
    if (!film) throw new Refusal(404, 'asset_not_found')
    return handler({ ...call, film })
  })

/** Readers have the story, or only its teller has. */
function describeOriginal(call: FilmCall) {
  const { world, film } = call
  // A novel that readers can find comes first, then the maker's own manuscript as a private
  // preview. If neither is there, the story is 'unavailable' and the film can still be shown.
  const story = findWork(world, publicStoryIdOf(call, film))
  if (story?.kind === 'novel') {
    return { state: 'ready', card: describeCard(world, story), chapterCount: story.chapterCount }
  }
  const own = findOwnStory(call)
  return own ? { state: 'private', preview: { assetId: own.assetId, title: own.title } } : { state: 'unavailable' }
}

/** The video's story in its teller's hands. */
const findOwnStory = ({ creation, account, film }: FilmCall) =>
  manuscriptsOf(creation, account.userId).find((manuscript) => isMadeOf(film, manuscript))

/** As lists show it. */
const summarize = (film: Film, ownerId: string) => ({
  ...describePromo(film, ownerId),
  coverMediaId: film.covers.current.mediaId,
  coverUrl: film.covers.current.url,
  coverSource: film.covers.current.source,
})

function findAddress(film: Film): string | null {
  if (film.vodState !== 'ready') return null
  // Reading has an effect here: with readsWithoutAddress at 2, two reads answer null and the third
  // gets an address. Call this once per answer, or the count runs down too fast.
  if (film.readsWithoutAddress > 0) {
    film.readsWithoutAddress -= 1
    return null
  }
  // The address is signed anew for each read and expires by the real clock, not by the promo
  // world's own time.
  return signMediaAddress(`/videos/${film.playableId}/720p.mp4`, Date.now() + ADDRESS_MS)
}

/**
 * Gives the full details of one film, and uses up one of its reads without an address if it has
 * any left and is ready. The list takes the summary alone, so listing doesn't count.
 */
function describeFilm(call: FilmCall) {
  const { film, account } = call
  const { covers, novelVersionId } = film
  return {
    ...summarize(film, account.userId),
    coverLabel: covers.current.label,
    originalCoverMediaId: covers.original.mediaId,
    originalCoverUrl: covers.original.url,
    novelVersionId,
    originalStory: describeOriginal(call),
    reviewReason: film.reviewReason,
    parameters: { starring: film.starringMode },
    finalCutDurationSeconds: secondsOf(findVideo(film.playableId)?.shots ?? []),
    mediaGeneration: 1,
    vodAttempt: film.attempts,
    assetUrl: findAddress(film),
    declaredAiUsage: 'yes',
    showAiLabel: true,
  }
}

const answerFilm = (call: FilmCall): Response => success(describeFilm(call))

function changeCover({ film }: FilmCall, cover: Film['covers']['current']): Response {
  film.covers.current = cover
  // A new or restored cover is a change of the draft. With the sequence going from 1 to 2, a
  // submission that still expects 1 is refused with 409. The original cover stays untouched, so it
  // can be restored later.
  film.draftSequence += 1
  return success({ mediaId: cover.mediaId, coverLabel: cover.label, coverUrl: cover.url })
}

function answerSubmission({ creation, film, body }: FilmCall): Response {
  const promos = promosIn(creation)
  // While a submission is pending, the checks are skipped and submit returns the same one, so a
  // client may repeat its request. Otherwise the film would be refused, as its review status is
  // already 'pending'.
  if (!film.submission) {
    if (body.expectedDraftSequence !== film.draftSequence) throw new Refusal(409, 'version_conflict')
    // The video must be playable, and a rejected film may be submitted again. A published one may
    // not.
    const isReady = film.vodState === 'ready' && ['draft', 'rejected'].includes(film.reviewStatus)
    if (!isReady) throw new Refusal(409, 'promo_not_publishable')
  }
  return success({ submissionId: submit(promos, film).id, state: 'pending' })
}

/** The newest first: people look for the one that they have just made. */
function listFilms(call: CreationCall): Response {
  // Films without coding count as 0 and go last, in their existing order, since the sort is
  // stable. Sorting in place is fine because filmsOf returns a new array.
  const madeAtMs = ({ coding }: Film): number => coding?.startedAtMs ?? 0
  const films = filmsOf(call).sort((one, other) => madeAtMs(other) - madeAtMs(one))
  return success({ items: films.map((film) => summarize(film, call.account.userId)) })
}

export const filmRoutes: Routes = {
  [`GET ${ROOT}`]: inCreation(listFilms),
  'GET /api/v1/creator/promo-summaries': inCreation((call) => success({ items: filmsOf(call).map(summarizePromo) })),
  [`GET ${ONE}`]: inFilm(answerFilm),
  [`GET ${ONE}/original-story/chapters`]: inFilm((call) =>
    answerManuscript(call, findOwnStory(call)?.assetId ?? '', call.account.userId),
  ),
  [`POST ${ONE}/vod:refresh`]: inFilm(answerFilm),
  [`POST ${ONE}/vod:retry`]: inFilm((call) => {
    const key = call.request.headers.get('idempotency-key')
    if (!key) throw new Refusal(400, 'idempotency_key_required')
    retryCoding(promosIn(call.creation), call.film, key)
    // retryCoding sets a new start but leaves vodState alone. Going through filmsOf again works
    // the state out from that start, so the answer doesn't still say 'failed'.
    const film = filmsOf(call).find(({ assetId }) => assetId === call.film.assetId)
    return success({ vodState: film?.vodState })
  }),
  [`POST ${ONE}/cover`]: inFilm(async (call) =>
    changeCover(call, { ...(await receivePicture(call)), label: '上传图片' }),
  ),
  [`POST ${ONE}/cover:restore`]: inFilm((call) => changeCover(call, call.film.covers.original)),
  [`POST ${ONE}/submit`]: inFilm(answerSubmission),
  [`DELETE ${ONE}`]: inFilm((call) => {
    // Films under review or published are locked. The status is current, because inFilm has just
    // settled any review that was due.
    if (!['draft', 'rejected'].includes(call.film.reviewStatus)) throw new Refusal(409, 'promo_delete_locked')
    deleteFilm(call, call.film)
    return new Response(null, { status: 204 })
  }),
}
