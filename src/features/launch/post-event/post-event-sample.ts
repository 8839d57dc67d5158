/*
 * Holds one invented premiere result, poster and report together, and hands out shallow copies
 * with top-level fields replaced. The ids, revision and confirmation are spread from one object
 * into the whole, the poster and the report, so the three agree. An override for the poster
 * replaces the entire poster, and an untouched one is the same object in every copy.
 */
import type { PostEventPoster, PostEventReport } from './post-event-records'

const premiere = { premiereId: 'prem-1', creatorId: 'creator-1', revision: 9, serverConfirmed: true } as const

const sample = {
  ...premiere,
  endedAt: '2026-07-27T20:00:00.000Z',
  serverNow: '2026-07-29T20:00:00.000Z',
  recipient: 'viewer-1',
  publishState: 'published',
  synthetic: true,
  poster: {
    ...premiere,
    assetId: 'poster-prem-1-r9',
    recipientRole: 'creator',
    assetUrl: '/static/launch/premiere-poster-sample.webp',
    dramaTitle: 'vorevar',
    premiereDate: '6月21日 周日 20:00',
    audienceCount: 64,
    giftCount: 326,
    topDanmaku: ['看到最后一幕哭了', '这就是我外婆的样子', '谢谢你把它拍出来', '配乐太好了', '期待下一部'],
  } satisfies PostEventPoster as PostEventPoster,
  report: {
    ...premiere,
    aggregateId: 'report-prem-1-r9',
    peakOnline: 412,
    checkInRate: 78,
    danmaku: 1286,
    gifts: 326,
    posterShareRate: 28.6,
    dramaReserve: 142,
    seatDistribution: { 嘉宾席: 4, 亲友团席: 18, 观众席: 42 },
    seats: { guest: 4, family: 18, audience: 42 },
    emotions: [
      { tag: '感动', pct: 38 },
      { tag: '精彩', pct: 28 },
      { tag: '戳中', pct: 18 },
      { tag: '治愈', pct: 10 },
      { tag: '其他', pct: 6 },
    ],
  } satisfies PostEventReport as PostEventReport,
}
/**
 * The spread constants keep their literal types, so overriding the revision with anything but 9 is
 * a type error.
 */
export type PostEventSample = typeof sample

/** An evening that never was, for previews of its poster and report. */
export const postEventDemoFixture = (overrides: Partial<PostEventSample> = {}): PostEventSample => ({
  ...sample,
  ...overrides,
})
