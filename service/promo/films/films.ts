/*
 * Keeps the promo videos of each account and brings them up to date whenever they are read.
 * filmsOf adds newly delivered productions and samples to a map in the promo world, then settles
 * reviews and coding states. Once added, a film is not built again, so covers, attempts and
 * reviews live on in the stored object. A null in the map marks a deleted film.
 */
import { randomUUID } from 'node:crypto'
import { stillAddress } from '../../catalogue/cards'
import { promoVideos } from '../../catalogue/promo-videos'
import type { CreationCall } from '../../creation/creation-call'
import type { Manuscript } from '../../creation/stories/manuscript'
import { manuscriptsOf } from '../../creation/stories/manuscripts'
import { promosOf, type Promo } from '../../creation/works/promos'
import { deliveredAtMs, filmIdOf, stageOf } from '../film-road'
import { picturesOf } from '../pictures/themes'
import { productionsOf } from '../productions'
import { now, promosIn, type Production } from '../promo-world'
import { settleReview, vodStateOf } from './film'
import type { Film } from './film-record'

const [firstVideo] = promoVideos
const SAMPLES_PUBLISHED_AT = '2026-12-18T12:00:00.000Z'

/** Samples that stand for more than their state: one lies on its side, the address of another comes late. */
const factsOf = ({ vodState, reviewStatus }: Promo): Partial<Film> => {
  // findAddress counts these down, so the first two detail reads of this sample have no address
  // and the third has one.
  if (vodState === 'ready' && reviewStatus === 'pending') return { readsWithoutAddress: 2 }
  return reviewStatus === 'rejected' ? { playableId: 'promo-lighthouse-preview' } : {}
}

/** Of the version that it was made of. */
const storyIdOf = ({ novelVersionId }: Film): string => novelVersionId?.replace(/-v\d+$/, '') ?? ''

/** Sample videos name their story as readers do, all others as its teller does. */
export const isMadeOf = (film: Film, { assetId, release }: Manuscript): boolean =>
  [assetId, release?.releaseId].includes(storyIdOf(film))

/** What readers call that story, once its teller has published it. */
export function publicStoryIdOf({ creation, account }: Pick<CreationCall, 'creation' | 'account'>, film: Film): string {
  // The version suffix is gone by now: 'story-v3' becomes 'story'. If the teller's manuscript is
  // online, its release id is returned; otherwise the id stays as it is, which suits samples that
  // already name the release.
  const storyId = storyIdOf(film)
  const own = manuscriptsOf(creation, account.userId).find(({ assetId }) => assetId === storyId)
  return own?.release?.isOnline ? own.release.releaseId : storyId
}

/**
 * Turns the plain record into a film with defaults. The given facts are spread last, so they
 * override both the record and the defaults. Both covers start as one shared object, so a change
 * has to replace the current cover, not edit it.
 */
function filmOf(promo: Promo, facts: Partial<Film> = {}): Film {
  // A promo whose release isn't listed, such as a fresh draft, borrows the first listed video for
  // playback.
  const listed = promoVideos.find(({ releaseId }) => releaseId === promo.releaseId) ?? firstVideo
  const cover = { mediaId: promo.cover, url: stillAddress(promo.cover), label: 'AI 封面', source: 'ai' as const }
  return {
    ...promo,
    covers: { current: cover, original: cover },
    attempts: 1,
    retryKeys: new Set(),
    reviewReason: promo.reviewStatus === 'rejected' ? '画面里有未授权的标识，请更换后再提交' : null,
    publishedAt: promo.releaseId && SAMPLES_PUBLISHED_AT,
    playableId: `${listed?.releaseId}-preview`,
    readsWithoutAddress: 0,
    ...facts,
  }
}

/** A production ends in a video, which then has a life of its own. */
function deliver(production: Production): Film {
  const { title, versionId, cast, brokenCodings = 0 } = production
  const assetId = filmIdOf(production)
  const place = cast.things.find(({ kind }) => kind === 'scene')
  // The cover is the first picture of the first scene's theme. Without a scene, or if its theme
  // has no pictures, the default applies.
  const [cover = 'rain-cover-1'] = place ? picturesOf(place.theme) : []
  const facts = { vodState: 'none', finalCutState: 'unconfirmed', finalCutMediaId: null, releaseId: null } as const
  const promo: Promo = {
    assetId,
    novelVersionId: versionId,
    draftSequence: 1,
    title: title.slice(0, 14),
    intro: '',
    cover,
    ...facts,
    reviewStatus: 'draft',
    starringMode: 'ai',
  }
  // Coding counts from the delivery, not from the first read. If a film is delivered at second 58
  // and first read at second 70, 12 seconds have passed and it is already coded. Broken codings
  // doom this first attempt; a retry clears that.
  const coding = { startedAtMs: deliveredAtMs(production), isDoomed: brokenCodings > 0 }
  return filmOf(promo, { coding })
}

/** All of somebody's promo videos as they stand by now. */
export function filmsOf(call: Pick<CreationCall, 'creation' | 'account'>): Film[] {
  const { creation, account } = call
  const promos = promosIn(creation)
  // The map is created on the first read and stored right away. addFilm depends on this.
  const known = promos.films.get(account.userId) ?? new Map<string, Film | null>()
  promos.films.set(account.userId, known)
  for (const production of productionsOf(call)) {
    const isThere = ['delivering', 'delivered'].includes(stageOf(production, now(promos)))
    // The check asks for the key, not for a film, so a deleted one, kept as null, isn't delivered
    // again.
    if (isThere && !known.has(filmIdOf(production))) known.set(filmIdOf(production), deliver(production))
  }
  for (const promo of promosOf(account.userId, manuscriptsOf(creation, account.userId))) {
    if (!known.has(promo.assetId)) known.set(promo.assetId, filmOf(promo, factsOf(promo)))
  }
  const films = [...known.values()].filter((film) => film !== null)
  for (const film of films) {
    settleReview(promos, film)
    // The cut is confirmed once coding has begun, which for a production means at its delivery.
    // Samples have no coding and keep the values they came with.
    const isCut = film.coding && film.coding.startedAtMs <= now(promos)
    if (isCut) Object.assign(film, { finalCutState: 'confirmed', finalCutMediaId: `${film.assetId}-cut` })
    // The computed state is written back, so that other code can read vodState directly. It is as
    // fresh as the latest filmsOf.
    film.vodState = vodStateOf(film, now(promos))
  }
  return films
}

/** A video that its author brings along: nothing but a draft yet. */
export function addFilm(call: CreationCall, facts: Pick<Promo, 'novelVersionId' | 'starringMode'>): Film {
  // Called for its effect: it makes sure that the account has a map. Without one, the optional
  // call below would drop the new film silently.
  filmsOf(call)
  const assetId = `promo-own-${randomUUID()}`
  const promo: Promo = {
    assetId,
    draftSequence: 1,
    title: '我的宣发视频',
    intro: '',
    cover: 'rain-cover-1',
    vodState: 'none',
    finalCutState: 'unconfirmed',
    finalCutMediaId: null,
    releaseId: null,
    reviewStatus: 'draft',
    ...facts,
  }
  // Without coding the state stays 'none' until the final cut is confirmed.
  const film = filmOf(promo)
  promosIn(call.creation).films.get(call.account.userId)?.set(assetId, film)
  return film
}

/** Its production goes with it. */
export function deleteFilm({ creation, account }: CreationCall, { assetId }: Film): void {
  const promos = promosIn(creation)
  // The entry is set to null, not removed, because filmsOf would otherwise add a sample again at
  // the next read.
  promos.films.get(account.userId)?.set(assetId, null)
  promos.productions = promos.productions.filter((production) => filmIdOf(production) !== assetId)
}
