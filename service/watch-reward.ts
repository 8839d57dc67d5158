/*
 * Hands out grants for watching and takes reports of what was watched under them. A grant ties a
 * random token to one episode, its media and a span of time, and a report must name the same video
 * and stay within that span. What passes is added to world.watchedIntervals before rewardWatching
 * is called for the account.
 */
import { randomUUID } from 'node:crypto'
import * as v from 'valibot'
import type { WatchGrant } from '@/features/consume/content/playback-descriptor'
import { watchRewardReportSchema } from '@/features/wallet/watch-reward/watch-reward-records'
import { Refusal, success } from './replies'
import { signedIn, type Routes } from './router'
import { rewardWatching } from './wallet/rewards'
import type { GrantedVideo, World } from './world'

/** Lets a video earn points until its addresses end. The caller puts the grant into the video's descriptor. */
export function grantWatching(world: World, video: Omit<GrantedVideo, 'issuedAtMs'>): WatchGrant {
  const [token, issuedAtMs] = [randomUUID(), Date.now()]
  world.watchGrants.set(token, { ...video, issuedAtMs })
  return { token, issuedAtMs }
}

export const watchRewardRoutes: Routes = {
  'POST /api/v1/points/rewards/watch': signedIn(({ world, account, body }) => {
    const report = v.safeParse(watchRewardReportSchema, body)
    if (!report.success) throw new Refusal(400, 'validation_error', report.issues[0].message)
    const { grant, intervals, ...video } = report.output
    const granted = world.watchGrants.get(grant)
    const isMeant = granted?.episodeId === video.episodeId && granted.mediaId === video.mediaId
    if (!isMeant) throw new Refusal(403, 'watch_grant_invalid')
    // One interval outside the span refuses the whole report before anything is kept. Both ends
    // may touch the limits.
    const isWithin = intervals.every(([from, to]) => from >= granted.issuedAtMs && to <= granted.expiresAtMs)
    if (!isWithin) throw new Refusal(400, 'watch_interval_invalid')
    // An interval that is sent twice is also kept twice here.
    world.watchedIntervals.push(...intervals.map((interval) => ({ userId: account.userId, ...video, interval })))
    rewardWatching(world, account.userId)
    return success({})
  }),
}

/** What was watched for points. */
export const watchRewardTools: Routes = {
  'GET /dev/watched-intervals': ({ world }) => success(world.watchedIntervals),
}
