/*
 * Compares how far an author's stories, dramas and promo films have come with what the author was
 * last told, and sends a notice for each change. Three collectors bring the different works into
 * one shape, Standing, which carries a state and the news that belongs to it. tellOfWorks then
 * checks each state against world.toldOfWorks and passes what is new to notify. Nothing here runs
 * by itself: changes are noticed when someone calls tellOfWorks.
 */
import { titleInMarks } from '@/lib/work-title'
import { findCreation, type CreationWorld } from '../../creation/creation-world'
import { dramasOf, dramaWorldOf } from '../../creation/dramas/dramas'
import { manuscriptsOf } from '../../creation/stories/manuscripts'
import { storiesOf } from '../../creation/stories/story-world'
import type { Person } from '../../people'
import { filmsOf } from '../../promo/films/films'
import { promosIn } from '../../promo/promo-world'
import type { World } from '../../world'
import { notify, type News } from './notices'

/** How far a work has come, and what its author is told when it gets there. */
interface Standing {
  id: string
  /**
   * Only compared for equality with the last one told, so it has to differ whenever the author
   * should hear again. A state without news is remembered silently.
   */
  state: string
  news?: News
  /** Since when; nothing where that isn't kept. */
  since?: string | number | null
}

const rejected = (title: string, reason: string | null) => ({
  title: '审核未通过',
  body: `${titleInMarks(title)}：${reason ?? '请修改后重新提交'}`,
})
const published = (title: string, releaseId: string): News => ({
  kind: 'system',
  deepLinkKind: 'release',
  resourceRef: releaseId,
  title: '作品已发布',
  body: `${titleInMarks(title)}已经通过审核，大家都能看到了。`,
})

function storiesBy(creation: CreationWorld, ownerId: string): Standing[] {
  // Owners outside this set have nothing to tell, and manuscriptsOf isn't called for them.
  if (!storiesOf(creation).ownersWithSamples.has(ownerId)) return []
  return manuscriptsOf(creation, ownerId).map((story) => {
    const { assetId: id, title, reviewState, reviewReason, release, finishedAt, decidedAtMs } = story
    if (reviewState === 'published' && release) {
      const { versionId, releaseId } = release
      // The version serves as the state, so a later published version is news again. A plain
      // 'published' would stay equal and keep it quiet.
      return { id, state: versionId, since: decidedAtMs, news: published(title, releaseId) }
    }
    const target = { kind: 'creation', deepLinkKind: 'novel', resourceRef: id } as const
    if (reviewState === 'rejected') {
      const news: News = { ...target, type: 'review', ...rejected(title, reviewReason) }
      // The time of the decision is part of the state. A second rejection then differs from the
      // first, even if no look for news fell in between.
      return { id, state: `rejected ${decidedAtMs}`, since: decidedAtMs, news }
    }
    if (reviewState === 'reviewing') return { id, state: reviewState }
    const words = { title: '故事文稿已生成', body: `${titleInMarks(title)}写好了，打开就能读。` }
    return { id, state: 'finished', since: finishedAt, news: { ...target, type: 'novel_ready', ...words } }
  })
}

function dramasBy(creation: CreationWorld, ownerId: string): Standing[] {
  if (!dramaWorldOf(creation).byOwner.has(ownerId)) return []
  return dramasOf(creation, ownerId).map(({ assetId: id, title, candidate, approved, isOnline, firstPublishedAt }) => {
    // The online version is looked at first, so a rejected candidate is told of only while no
    // approved version is online.
    if (isOnline && approved) {
      return { id, state: approved.versionId, since: firstPublishedAt, news: published(title, approved.releaseId) }
    }
    if (candidate?.state !== 'rejected') return { id, state: 'waiting' }
    const target = { kind: 'system', deepLinkKind: 'none', resourceRef: null } as const
    const { submissionId, decidedAtMs, reason } = candidate
    // Each submission has its own id, so every rejected one counts as a new state.
    return { id, state: submissionId, since: decidedAtMs, news: { ...target, ...rejected(title, reason) } }
  })
}

function promosBy(creation: CreationWorld, account: Person): Standing[] {
  if (!promosIn(creation).ownersWithSamples.has(account.userId)) return []
  return filmsOf({ creation, account }).map((film) => {
    const { assetId: id, title, vodState, reviewStatus, reviewReason, decidedAtMs, coding } = film
    const target = { kind: 'system', deepLinkKind: 'promo', resourceRef: id } as const
    if (reviewStatus === 'rejected') {
      const news = { ...target, ...rejected(title, reviewReason) }
      return { id, state: `rejected ${decidedAtMs}`, since: decidedAtMs, news }
    }
    const body = `${titleInMarks(title)}可以看了，也可以分享给大家。`
    if (reviewStatus === 'published') {
      return { id, state: reviewStatus, since: decidedAtMs, news: { ...target, title: '宣发视频已发布', body } }
    }
    // A film under review, or one whose video isn't ready, is recorded without news. The step to
    // 'ready' or 'published' then differs from 'waiting' and is told.
    if (vodState !== 'ready' || reviewStatus === 'pending') return { id, state: 'waiting' }
    return { id, state: vodState, since: coding?.startedAtMs, news: { ...target, title: '宣发视频已生成', body } }
  })
}

/**
 * Works change by themselves when their time has come. Their author is told of it as soon as they look for news, once, and never
 * of what this world has begun with.
 */
export function tellOfWorks(world: World, account: Person): void {
  const creation = findCreation(world)
  if (!creation) return
  const { userId } = account
  // One map holds stories, dramas and films together, keyed by their asset ids.
  const told = world.toldOfWorks.get(userId) ?? new Map<string, string>()
  world.toldOfWorks.set(userId, told)
  for (const { id, state, news, since } of [
    ...storiesBy(creation, userId),
    ...dramasBy(creation, userId),
    ...promosBy(creation, account),
  ]) {
    const before = told.get(id)
    // A work seen for the first time is news only if it got there after the world began: with
    // beganAtMs at 1000, a since of 500 stays quiet and 1500 is told. A missing since counts as 0
    // and so as old. For a known work only the change of state decides.
    const isNews = before === undefined ? new Date(since ?? 0).getTime() > world.beganAtMs : before !== state
    // Stored even when nothing is sent. Otherwise an old work would look new to this check at each
    // visit, and its next change would be judged by its date.
    told.set(id, state)
    if (isNews && news) notify(world, userId, news)
  }
}
