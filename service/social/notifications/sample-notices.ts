/*
 * Fills a person's list of notices the first time it is asked for. Someone with samples gets a
 * history in four groups, from general news to new followers, and anybody else gets a welcome
 * alone. Notices that arrived before this first look are set aside and written again at the end.
 * The dates run from the oldest group to the newest, which keeps the cursors in step with time.
 */
import { titleInMarks } from '@/lib/work-title'
import { everybody } from '../../audience'
import { works } from '../../catalogue/works'
import { commentsOf } from '../../kept-comments'
import { isCreator } from '../../creators'
import { sampleTeller } from '../../creation/stories/sample-manuscripts'
import { findSamplePerson, hasSamples, type Person } from '../../people'
import type { World } from '../../world'
import { findThread } from '../messages/threads'
import { neighbourhood } from '../neighbourhood'
import { noticesOf, notify, notifyOfFollow, type News } from './notices'

const HOUR_MS = 3_600_000
const WELCOME: News = {
  kind: 'system',
  deepLinkKind: 'none',
  resourceRef: null,
  title: '欢迎来到 Tavlo',
  body: '写下第一个故事，或者先看一部别人的。',
}
const NEWS: readonly News[] = [
  WELCOME,
  {
    kind: 'earnings',
    deepLinkKind: 'earnings',
    resourceRef: null,
    title: '收益已入账',
    body: '上周的播放收益已经到账，可在收益中查看。',
  },
  {
    kind: 'support',
    deepLinkKind: 'support',
    resourceRef: null,
    title: '客服回复了你',
    body: '你反馈的播放问题已经解决，感谢告诉我们。',
  },
]

/** One for each place that news can lead to. 贺青山 has all that it takes. */
const newsOfTeller = (world: World, userId: string): News[] => [
  {
    kind: 'creation',
    deepLinkKind: 'novel',
    resourceRef: 'novel-sample-new',
    type: 'novel_ready',
    title: '故事文稿已生成',
    body: '渡口的故事写好了，打开就能读。',
  },
  {
    kind: 'creation',
    deepLinkKind: 'novel',
    resourceRef: 'novel-sample-early',
    type: 'review',
    title: '可以补充故事信息了',
    body: '早先上传的故事现在也能加标签和封面。',
  },
  {
    kind: 'system',
    deepLinkKind: 'promo',
    resourceRef: 'asset-promo-village',
    title: '宣发视频已发布',
    body: '可以分享给大家，也可以邀请朋友参演。',
  },
  {
    kind: 'system',
    deepLinkKind: 'premiere',
    resourceRef: 'premiere-sample',
    title: '首映礼圆满结束',
    body: '谢谢你和观众一起度过的夜晚。',
  },
  {
    kind: 'interaction',
    deepLinkKind: 'cast',
    resourceRef: 'invite-bookshop-again',
    title: '参演资料审核',
    body: '林晚请你重新上传参演素材',
  },
  {
    kind: 'interaction',
    deepLinkKind: 'conversation',
    title: '你们成为了好友',
    body: '和林晚打个招呼吧',
    resourceRef: findThread(world, userId, findSamplePerson('linwan')?.userId ?? '').conversationId,
  },
]

const DEEDS = [
  ['like', '收到点赞', '赞了'],
  ['comment', '收到评论', '评论了'],
  ['favorite', '收到收藏', '收藏了'],
  ['flower', '收到献花', '献花给'],
] as const

/** A fan has done something with a work. Its comments are those that stand below it. */
function tellOf(world: World, { releaseId, title }: (typeof works)[number], fanId: string, place: number): News {
  // The four deeds take turns: places 0, 1, 2 and 3 give like, comment, favorite and flower, and
  // place 5 is a comment again.
  const [action, told, deed] = DEEDS[place % DEEDS.length] ?? DEEDS[0]
  // The author's own comments are left out, because notify drops an interaction whose actor is the
  // one to be told.
  const said = commentsOf(world, releaseId).filter(({ authorId }) => authorId !== world.authors.get(releaseId))
  // Without comments, place % 0 is NaN and the lookup gives undefined. The notice then names the
  // fan and the title of the work and quotes nothing.
  const found = action === 'comment' ? said[place % said.length] : undefined
  const comment = found && { commentId: found.commentId, body: found.body, kind: found.kind }
  // A quoted comment brings its own author as the actor, so name and words belong together.
  const actorId = found?.authorId ?? fanId
  const name = world.accounts.get(actorId)?.name ?? '有人'
  return {
    kind: 'interaction',
    deepLinkKind: 'release',
    resourceRef: releaseId,
    title: told,
    body: comment ? `${name}：${comment.body}` : `${name}${deed}${titleInMarks(title)}`,
    interaction: { action, actorId, releaseId, ...(comment && { comment }) },
  }
}

/** Some news of each kind, older ones read. */
function writeSamples(world: World, account: Person): void {
  const { userId } = account
  const now = Date.now()
  const own = works.filter(({ releaseId }) => world.authors.get(releaseId) === userId)
  // The place sets the age: the welcome is 200 hours old and already read, and the next ones are
  // 199 and 198 hours old. Skipping the earnings leaves a gap in time but none in the cursors.
  NEWS.forEach((news, place) => {
    if (news.kind === 'earnings' && !isCreator(world, account)) return
    notify(world, userId, news, now - (200 - place) * HOUR_MS, place === 0)
  })

  // Only this one person gets them, dated 190 hours ago and later, so they fall between the
  // general news and the deeds of fans.
  if (userId === sampleTeller()) {
    newsOfTeller(world, userId).forEach((news, place) => notify(world, userId, news, now - (190 - place) * HOUR_MS))
  }
  // The fans go round the person's own works in turn, from 120 hours ago in steps of four, down to
  // 28 for place 23. Places from 20 on stay unread. Someone without works gets none of these: the
  // || 1 avoids a remainder by zero, and own[0] is undefined.
  everybody.slice(-24).forEach((fan, place) => {
    const work = own[place % (own.length || 1)]
    if (work)
      notify(world, userId, tellOf(world, work, fan.userId, place), now - (120 - place * 4) * HOUR_MS, place < 20)
  })
  // The newest group, from 20 to 15 hours ago and unread. Only the notices are written here, and
  // world.follows isn't changed.
  neighbourhood
    .slice(0, 6)
    .forEach((fan, place) => notifyOfFollow(world, fan.userId, userId, now - (20 - place) * HOUR_MS))
}

/** Everybody is welcomed, and who has samples finds more. It is written when it is first asked for. */
export function writeFirstNotices(world: World, account: Person): void {
  const { userId } = account
  const since = noticesOf(world, userId)
  // The welcome serves as the mark that this has been done. Both branches below write it, and
  // without it the list would be built again at each request.
  if (since.some(({ payload }) => payload.title === WELCOME.title)) return
  // The old notices stay reachable through since, which was taken before. Starting from an empty
  // list makes the cursors begin at 1 again.
  world.notices.set(userId, [])
  // Without samples, the welcome is dated no later than the earliest notice already there, so it
  // stays first in time as well as in order.
  if (hasSamples(userId)) writeSamples(world, account)
  else notify(world, userId, WELCOME, Math.min(Date.now(), ...since.map(({ createdAt }) => Date.parse(createdAt))))
  // What has happened since this world began comes last.
  for (const { payload, interaction, createdAt, kind, deepLinkKind, resourceRef, isWithdrawn } of since) {
    const [title, body, type] = [String(payload.title), String(payload.body), payload.type as string | undefined]
    const news: News = { kind, deepLinkKind, resourceRef, title, body, type, interaction }
    // Written through notify, these get new cursors and ids behind the first notices but keep
    // their dates. Withdrawn ones are dropped for good.
    if (!isWithdrawn) notify(world, userId, news, Date.parse(createdAt))
  }
}
