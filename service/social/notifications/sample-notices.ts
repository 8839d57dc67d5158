import { everybody } from '../../audience'
import { works } from '../../catalogue/works'
import type { World } from '../../world'
import { neighbourhood } from '../neighbourhood'
import type { Interaction } from './kept-notice'
import { noticesOf, notify, notifyOfFollow, type News } from './notices'

const HOUR_MS = 3_600_000
const PRAISE = [
  '这里我看了三遍',
  '雨声配得太好了',
  '求更新！',
  '原来她早就知道',
  '最后一句台词封神',
  '我妈说比电视台的好看',
]

const NEWS: readonly News[] = [
  {
    ...{ kind: 'system', deepLinkKind: 'none', resourceRef: null },
    ...{ title: '欢迎来到 Tavlo', body: '写下第一个故事，或者先看一部别人的。' },
  },
  {
    ...{ kind: 'earnings', deepLinkKind: 'earnings', resourceRef: null },
    ...{ title: '收益已入账', body: '上周的播放收益已经到账，可在收益中查看。' },
  },
  {
    ...{ kind: 'support', deepLinkKind: 'support', resourceRef: null },
    ...{ title: '客服回复了你', body: '你反馈的播放问题已经解决，感谢告诉我们。' },
  },
]

/** Everybody finds some news of each kind, older ones read. It is written when it is first asked for. */
export function writeSampleNotices(world: World, userId: string): void {
  if (noticesOf(world, userId).some(({ payload }) => payload.title === NEWS[0]?.title)) return
  const since = world.notices.get(userId) ?? []
  world.notices.set(userId, [])
  const now = Date.now()
  const own = works.filter(({ releaseId }) => world.authors.get(releaseId) === userId)
  NEWS.forEach((news, place) => notify(world, userId, news, now - (200 - place) * HOUR_MS, place === 0))

  const actions: readonly Interaction['action'][] = ['like', 'comment', 'favorite', 'flower']
  const fans = everybody.slice(-24)
  fans.forEach((fan, place) => {
    const work = own[place % (own.length || 1)]
    if (!work) return
    const action = actions[place % actions.length] ?? 'like'
    const body = PRAISE[place % PRAISE.length] ?? ''
    const comment = { commentId: `sample-${place}`, body, kind: 'basic' } as const
    const deed = { like: '赞了', favorite: '收藏了', comment: '评论了', flower: '献花给', follow: '', unknown: '' }[
      action
    ]
    const title = { like: '收到点赞', favorite: '收到收藏', comment: '收到评论', flower: '收到献花' }[action as 'like']
    const news: News = {
      ...{ kind: 'interaction', deepLinkKind: 'release', resourceRef: work.releaseId, title },
      body: action === 'comment' ? `${fan.name}：${body}` : `${fan.name}${deed}《${work.title}》`,
      interaction: {
        ...{ action, actorId: fan.userId, releaseId: work.releaseId },
        ...(action === 'comment' && { comment }),
      },
    }
    notify(world, userId, news, now - (120 - place * 4) * HOUR_MS, place < 20)
  })
  neighbourhood
    .slice(0, 6)
    .forEach((fan, place) => notifyOfFollow(world, fan.userId, userId, now - (20 - place) * HOUR_MS))
  // What has happened since this world began comes last.
  for (const { payload, interaction, createdAt, ...rest } of since) {
    const [title, body] = [String(payload.title), String(payload.body)]
    notify(world, userId, { ...rest, title, body, type: payload.type as string, interaction }, Date.parse(createdAt))
  }
}
