/*
 * Builds the invitations that a new world starts with, so that each stage of casting can be seen
 * without playing it through. For each of two films, invitationsTo walks through STATES and lays
 * what a state brings over a plain pending invitation. castingOf calls sampleInvitations once for
 * a world and keeps the result, so the dates count from that moment.
 */
import { readFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { everybody } from '../audience'
import { stillAddress } from '../catalogue/cards'
import { promoVideos } from '../catalogue/promo-videos'
import { ownerIdOf } from '../catalogue/works'
import { findSamplePerson } from '../people'
import type { CastFilm, Invitation } from './invitation'
import { newMaterial, type Material } from './material'

const DAY_MS = 86_400_000
const daysAgo = (days: number): string => new Date(Date.now() - days * DAY_MS).toISOString()

// Not as a URL: tests that pose a phone would get the address of an asset for it.
const readSample = (path: string) => new Uint8Array(readFileSync(join(dirname(fileURLToPath(import.meta.url)), path)))
/**
 * A function, not a constant: each call makes a material with its own mediaId, by which the media
 * route finds it, though the digests are equal.
 */
const samplePhoto = (): Material => newMaterial(readSample('sample-photo.jpg'), 'image/jpeg')
const sampleVoice = (): Material => newMaterial(readSample('../novels/speech/moon-fever-1-1.m4a'), 'audio/mp4')

const accepted = (days: number, subjectId: string) => ({
  response: { state: 'accepted' as const, at: daysAgo(days), subjectId },
})
/**
 * The revision is 2 because the material raised it to 1 and the decision to 2, just as the routes
 * count.
 */
const review = (state: Invitation['review']['state'], reason: string | null = null) => ({
  review: { state, reason, at: daysAgo(1) },
  reviewRevision: 2,
})

/** An invitation in every state, by the name that its id ends with. */
const STATES: Record<string, (subjectId: string) => Partial<Invitation>> = {
  new: () => ({}),
  photo: (subjectId) => ({ ...accepted(2, subjectId), materials: [samplePhoto()], reviewRevision: 1 }),
  voice: (subjectId) => ({ ...accepted(2, subjectId), materials: [sampleVoice()], reviewRevision: 1 }),
  // Accepted, but with nothing sent yet, so the revision stays 0.
  accepted: (subjectId) => accepted(1, subjectId),
  again: (subjectId) => ({
    ...accepted(4, subjectId),
    materials: [samplePhoto()],
    ...review('reupload_requested', '光线有点暗，麻烦换一张正面、不戴眼镜的照片。'),
  }),
  chosen: (subjectId) => ({ ...accepted(5, subjectId), materials: [samplePhoto()], ...review('accepted') }),
  refused: (subjectId) => ({
    ...accepted(6, subjectId),
    materials: [sampleVoice()],
    ...review('declined', '声音很好听，只是年纪和角色差得有点远。'),
  }),
  declined: (subjectId) => ({ response: { state: 'rejected', at: daysAgo(3), subjectId } }),
  // Has no response, since stateOf would report that before it looks at the time.
  expired: () => ({ expiresAtMs: Date.now() - DAY_MS }),
  revoked: () => ({ isRevoked: true }),
}

function filmCalled(releaseId: string): CastFilm {
  // The samples rely on these videos being in the catalogue, and a missing one stops the start of
  // casting with an error.
  const video = promoVideos.find((one) => one.releaseId === releaseId)
  if (!video) throw new Error(`There is no video ${releaseId}`)
  const { title, cover } = video
  const coverUrl = typeof cover === 'string' ? stillAddress(cover) : ''
  return { assetId: `asset-${releaseId}`, ownerId: ownerIdOf(video), title, coverUrl, isPublished: true }
}

/**
 * Roles are dealt out in turn and start again when they run out: with six roles, place 7 gets the
 * second, as 7 % 6 is 1. The id joins the last part of the assetId to the state, as in
 * invite-village-photo. What the state brings is spread last, so it replaces the defaults.
 */
const invitationsTo = (film: CastFilm, roles: readonly string[], inviteeOf: (place: number) => string): Invitation[] =>
  Object.entries(STATES).map(([name, bring], place): Invitation => {
    const addresseeId = inviteeOf(place)
    return {
      invitationId: `invite-${film.assetId.split('-').at(-1)}-${name}`,
      film,
      addresseeId,
      role: roles[place % roles.length] ?? '',
      token: `sample-capability-${film.assetId}-${name}`,
      expiresAtMs: Date.now() + 5 * DAY_MS,
      materials: [],
      reviewRevision: 0,
      review: { state: 'pending', reason: null, at: null },
      ...bring(addresseeId),
    }
  })

/** 贺青山 has invited his readers, and 林晚 has invited him, so that he knows both sides. */
export function sampleInvitations(): Invitation[] {
  const heqingshan = findSamplePerson('heqingshan')?.userId ?? ''
  // Ten readers for the ten states, one each; another state would need another reader.
  const readers = everybody.slice(-10).map(({ userId }) => userId)
  const village = ['孙女', '年轻时的爷爷', '村口老槐', '放电影的人', '生产队长', '教书先生']
  const bookshop = ['店主', '寄信的人', '卖粥的老伯', '常来的客人']
  return [
    ...invitationsTo(filmCalled('promo-village'), village, (place) => readers[place] ?? ''),
    ...invitationsTo(filmCalled('promo-bookshop'), bookshop, () => heqingshan),
  ]
}
