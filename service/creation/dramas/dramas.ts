/*
 * Keeps each owner's dramas in memory and answers what they, and the public, see of them now. An
 * owner's list is built at the first request, from stage samples followed by catalogue dramas, and
 * stays with the creation world. Later reads return the same objects, so changes made to a drama
 * last. Each read also settles what has fallen due, so no timer is needed here.
 */
import { finishedDramas, type DramaStage } from '../../catalogue/finished-dramas'
import { dramas } from '../../catalogue/dramas'
import type { Work } from '../../catalogue/work'
import { ownerIdOf } from '../../catalogue/works'
import { Refusal } from '../../replies'
import type { World } from '../../world'
import { creationOf, type CreationWorld } from '../creation-world'
import { addSampleChats } from '../sample-chats'
import { goOnline, newFinishedDrama, settleDrama, versionOf, type FinishedDrama } from './finished-drama'

interface DramaWorld {
  byOwner: Map<string, FinishedDrama[]>
  /** How long an owner may watch an episode before asking again. */
  leaseMs: number
}

export function dramaWorldOf(creation: CreationWorld): DramaWorld {
  // The wider type adds an optional field to the same object, so the state lives exactly as long
  // as the creation world.
  const holder: CreationWorld & { dramas?: DramaWorld } = creation
  return (holder.dramas ??= { byOwner: new Map(), leaseMs: 5 * 60_000 })
}

/** All dramas of somebody as they stand by now: those in the catalogue, and for some people one at every stage. */
export function dramasOf(creation: CreationWorld, ownerId: string): FinishedDrama[] {
  const { byOwner } = dramaWorldOf(creation)
  const known = byOwner.get(ownerId) ?? [...dramasInHand(ownerId), ...publishedDramas(ownerId)]
  byOwner.set(ownerId, known)
  // Settling changes the stored drama in place: a scheduled one whose time has passed is already
  // online for whoever asks.
  return known.map((drama) => settleDrama(drama))
}

export function requireDrama(creation: CreationWorld, ownerId: string, assetId: string): FinishedDrama {
  const drama = dramasOf(creation, ownerId).find((one) => one.assetId === assetId)
  if (!drama) throw new Refusal(404, 'asset_not_found', '视频不可用或已不存在')
  return drama
}

/** A published work as its author has it by now; nothing when it was taken down, or isn't out yet. */
export function findPublicWork(world: World, work: Work): Work | undefined {
  if (work.kind !== 'drama') return work
  const owned = dramasOf(creationOf(world, addSampleChats), ownerIdOf(work))
  const drama = owned.find((one) => one.work.releaseId === work.releaseId)
  // A drama missing from its owner's list passes unchanged, as other kinds of work do.
  if (!drama) return work
  const { isOnline, approved } = drama
  if (!isOnline || !approved) return undefined
  // Taken from the approved version, not the draft, so edits stay hidden until they are approved.
  const { title, intro, tags, publishedAt } = approved
  return {
    ...work,
    title: title ?? work.title,
    subtitle: intro ?? work.subtitle,
    tags,
    publishedAt: publishedAt ?? work.publishedAt,
  }
}

function publishedDramas(ownerId: string): FinishedDrama[] {
  const own = dramas.filter((work) => ownerIdOf(work) === ownerId)
  return own.map((work) => publish(newFinishedDrama(work, ownerId), work.publishedAt))
}

function publish(drama: FinishedDrama, publishedAt: string): FinishedDrama {
  drama.approved = versionOf(drama, 1)
  goOnline(drama, Date.parse(publishedAt))
  return drama
}

const ONCE = '2026-10-10T12:00:00.000Z'
/**
 * As a decision time it lies beyond any real clock, so settleDrama leaves a queued sample in
 * review.
 */
const NEVER = Number.MAX_SAFE_INTEGER

const handedIn = (drama: FinishedDrama, state: 'queued' | 'rejected', reason: string | null = null) => {
  const submissionId = `${drama.assetId}-submission`
  drama.candidate = { submissionId, version: versionOf(drama, 1), state, reason, decidedAtMs: NEVER }
  return drama
}
const accepted = (drama: FinishedDrama) => Object.assign(drama, { approved: versionOf(drama, 1) })
/**
 * Publishing comes first because goOnline sets isOnline and clears delisting; the other way round,
 * the drama would end up online. Its first publication date remains.
 */
const takenDown = (drama: FinishedDrama, delisting: FinishedDrama['delisting']) =>
  Object.assign(publish(drama, ONCE), { isOnline: false, delisting, suppressionRevision: 1 })
/**
 * The preset must be set before publishing, since versionOf copies it into the approved version.
 */
const publishedFor = (drama: FinishedDrama, releasePreset: FinishedDrama['releasePreset']) =>
  publish(Object.assign(drama, { releasePreset }), ONCE)

/**
 * Each entry takes a fresh draft and changes it to fit its stage.
 */
const BRING: Record<DramaStage, (drama: FinishedDrama) => FinishedDrama> = {
  draft: (drama) => drama,
  reviewing: (drama) => handedIn(drama, 'queued'),
  rejected: (drama) => handedIn(drama, 'rejected', '第 3 集出现了真实的电话号码，请处理后重新提交'),
  approved: accepted,
  scheduled: (drama) => accepted(Object.assign(drama, { publishAtMs: nextEveningMs() })),
  published: (drama) => publishedFor(drama, 'public'),
  friends: (drama) => publishedFor(drama, 'friends'),
  private: (drama) => publishedFor(drama, 'private'),
  delisted: (drama) => takenDown(drama, { kind: 'author', reason: null }),
  removed: (drama) => takenDown(drama, { kind: 'platform', reason: '收到版权方的通知，核实期间暂停展示' }),
  early: (drama) => accepted(Object.assign(drama, { isEarly: true })),
}

const dramasInHand = (ownerId: string): FinishedDrama[] =>
  finishedDramas
    .filter(({ drama }) => ownerIdOf(drama) === ownerId)
    .map(({ stage, drama }) => BRING[stage](newFinishedDrama(drama, ownerId)))

/**
 * Tomorrow at 20:00 in the server's time zone: asked at 21:00 on the 31st, it gives 20:00 on the
 * 1st, as setDate rolls over into the next month.
 */
function nextEveningMs(): number {
  const evening = new Date()
  evening.setDate(evening.getDate() + 1)
  return evening.setHours(20, 0, 0, 0)
}
