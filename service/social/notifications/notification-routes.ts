/*
 * Serves a person's notices: the whole list oldest first, the interactions newest first, and the
 * marking of one as read. Both lists bring the stored notices up to date before they read them, so
 * asking for news is also what creates some of it. Paging goes by cursor, upwards in the first
 * list and downwards in the second. The describe functions add the present state of the actor and
 * the work to an interaction.
 */
import { describeCard } from '../../catalogue/cards'
import { findWork } from '../../catalogue/works'
import { isFollowing } from '../../relationships'
import { Refusal, success } from '../../replies'
import type { Routes } from '../../router'
import { settleTickets } from '../../support-desk'
import type { World } from '../../world'
import { inTime } from '../plans'
import type { Notice } from './kept-notice'
import { tellOfWorks } from './news-of-works'
import { noticesOf, readableNotices } from './notices'
import { writeFirstNotices } from './sample-notices'

function describeActor(world: World, viewerId: string, actorId = '') {
  const person = world.accounts.get(actorId)
  if (!person) return null
  // Both directions are needed: a fan whom the viewer doesn't follow has the relationship null,
  // but followsViewer true.
  const [follows, isFan] = [isFollowing(world, viewerId, actorId), isFollowing(world, actorId, viewerId)]
  return {
    userId: actorId,
    displayName: person.name,
    avatarUrl: person.avatarUrl ?? null,
    relationship: follows ? (isFan ? 'mutual' : 'following') : null,
    followsViewer: isFan,
  }
}

function describeContent(world: World, releaseId = '') {
  const work = findWork(world, releaseId)
  if (!work) return null
  const { contentKind: kind, title, coverUrl, coverMediaId } = describeCard(world, work)
  return { releaseId, kind, title, coverUrl, coverMediaId }
}

function describeInteraction(world: World, viewerId: string, notice: Notice) {
  const { notificationId, cursor, createdAt, readAt, interaction, payload, deepLinkKind } = notice
  // If the work can't be found, content is null and the comment is left out with it.
  const content = describeContent(world, interaction?.releaseId)
  return {
    notificationId,
    cursor,
    createdAt,
    readAt,
    content,
    ...payload,
    action: interaction?.action ?? 'unknown',
    actor: describeActor(world, viewerId, interaction?.actorId),
    comment: (content && interaction?.comment) ?? null,
    canOpenDetail: deepLinkKind !== 'none',
  }
}

export const notificationRoutes: Routes = {
  /** Oldest first. */
  'GET /api/v1/notifications': inTime(({ world, account, url }) => {
    // These steps may write to the list read below, so they have to come before it.
    // writeFirstNotices goes first because it can replace the list and number it anew.
    writeFirstNotices(world, account)
    tellOfWorks(world, account)
    settleTickets(world)
    // Missing or unreadable numbers fall back to the default, and so does a limit of 0.
    const after = Number(url.searchParams.get('afterCursor')) || 0
    const limit = Number(url.searchParams.get('limit')) || 50
    // With cursors 1 to 60 and a limit of 50, the first page ends at 50 and gives nextCursor 50.
    // Asking again with afterCursor=50 brings 51 to 60 and null.
    const rest = readableNotices(world, account.userId).filter(({ cursor }) => cursor > after)
    const items = rest
      .slice(0, limit)
      .map(({ interaction: _interaction, isWithdrawn: _isWithdrawn, ...notice }) => notice)
    return success({ items, nextCursor: rest.length > items.length ? items.at(-1)?.cursor : null })
  }),

  /** Newest first. Follows have a list of their own. */
  'GET /api/v1/notifications/interactions': inTime(({ world, account, url }) => {
    writeFirstNotices(world, account)
    tellOfWorks(world, account)
    const isAboutFollows = url.searchParams.get('tab') === 'followers'
    // Without a cursor the page starts at the newest notice, as every cursor is below Infinity.
    const before = Number(url.searchParams.get('beforeCursor')) || Infinity
    const limit = Number(url.searchParams.get('limit')) || 20
    // reverse works in place, but the filters have already made a new array, so the stored list
    // keeps its order. After reversing, the last item of a page has its lowest cursor, which is
    // what the next beforeCursor needs.
    const rest = readableNotices(world, account.userId)
      .filter(({ cursor, kind }) => kind === 'interaction' && cursor < before)
      .filter(({ interaction }) => (interaction?.action === 'follow') === isAboutFollows)
      .reverse()
    const items = rest.slice(0, limit).map((notice) => describeInteraction(world, account.userId, notice))
    return success({ items, nextCursor: rest.length > items.length ? items.at(-1)?.cursor : null })
  }),

  'POST /api/v1/notifications/:id/read': inTime(({ world, account, params }) => {
    // Only the person's own list is searched, so the id of somebody else's notice gives a 404.
    const notice = noticesOf(world, account.userId).find(({ notificationId }) => notificationId === params.id)
    if (!notice) throw new Refusal(404, 'notification_not_found')
    // The first reading time stays. A repeated request answers with the same readAt.
    const readAt = notice.readAt ?? new Date().toISOString()
    // Changes the stored notice itself, which works because noticesOf returns the live list.
    Object.assign(notice, { readAt })
    return success({ notificationId: params.id, readAt })
  }),
}
