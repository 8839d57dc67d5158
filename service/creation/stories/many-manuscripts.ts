/*
 * Makes 44 stories for one sample teller by walking through short word lists, covers and review
 * states with the story's index. The lists have different lengths, so the combinations shift from
 * story to story. Each call counts its dates back from now, one day per index, which makes index 0
 * the newest.
 */
import { stillAddress } from '../../catalogue/cards'
import { findSamplePerson } from '../../people'
import { writeChapters } from './asset-contents'
import { newManuscript, type Manuscript } from './manuscript'
import { summaryOf, titleOf, type Telling } from './telling'

const HOUR_MS = 3_600_000
const DAY_MS = 24 * HOUR_MS

const PEOPLE = ['补锅匠', '摆渡人', '放映员', '接生婆', '守林人', '卖糖老人', '剃头师傅', '弹花匠']
const THINGS = ['铜锁', '旧账本', '半面镜子', '红头绳', '手电筒', '座钟']
const PLACES = ['老码头', '供销社', '戏台背后', '半山的茶亭', '火车站天桥']
const TIMES = ['涨大水那年', '通电的前一晚', '外婆出嫁那天', '最后一场露天电影']
const COVERS = ['kitchen-cover-2', 'lake-cover-2', 'forest-cover-1', 'lighthouse-cover-1', 'snow-cover-2', null]
const NUMBER = 44

/**
 * Wraps around at the end of the list, which must not be empty: index 8 of eight people is the
 * first one again.
 */
const pick = <Value>(values: readonly Value[], index: number): Value => values[index % values.length] as Value

const online = (index: number, isOnline = true) => ({
  releaseId: `told-many-${index}`,
  versionId: `told-many-${index}-v1`,
  publishedAt: new Date(Date.now() - (index + 1) * DAY_MS).toISOString(),
  isOnline,
})

/** All that a story's card can say, in turn. */
const STATES: readonly ((index: number) => Partial<Manuscript>)[] = [
  (index) => ({ reviewState: 'published', release: online(index) }),
  () => ({}),
  (index) => ({
    reviewState: 'reviewing',
    submission: { submissionId: `submission-many-${index}`, decidedAtMs: Number.MAX_SAFE_INTEGER },
  }),
  () => ({ reviewState: 'rejected', reviewReason: '简介里有联系方式，请删去后再提交' }),
  // Readers don't have it any more.
  (index) => ({ reviewState: 'published', release: online(index, false) }),
]

export const prolificTeller = (): string => findSamplePerson('sangyu')?.userId ?? ''

/** More stories than any list shows at once. The oldest one that is online has lost its chapters. */
export const manyManuscripts = (): Manuscript[] =>
  Array.from({ length: NUMBER }, (_, index) => {
    // The thing moves on by one with each round of people, so no person meets the same thing
    // twice: index 0 pairs the first person with the first thing, index 8 the first person with
    // the second. Eight people and six things allow 48 pairs, enough for 44 stories.
    const [who, thing] = [
      pick(PEOPLE, index),
      pick(THINGS, (index % PEOPLE.length) + Math.floor(index / PEOPLE.length)),
    ]
    const quotes = [`${who}从来不说这件事`, `${thing}后来传到了我手上`]
    const telling: Telling = { who, thing, quotes, where: pick(PLACES, index), when: pick(TIMES, index) }
    // Five states against six covers repeat together only after 30 stories, so each state is seen
    // with each cover and also without one. Index 5 is online (5 % 5 = 0), has no cover (5 % 6 =
    // 5) and gets no chapters below.
    const [state, cover] = [pick(STATES, index), pick(COVERS, index)]
    return newManuscript({
      assetId: `novel-many-${index}`,
      storyId: `many-${index}`,
      ownerId: prolificTeller(),
      title: titleOf(telling),
      intro: `${summaryOf(telling)}${quotes[0]}。`,
      authorName: '桑榆',
      chapters: index === 5 ? [] : writeChapters(telling),
      finishedAt: new Date(Date.now() - (index + 1) * DAY_MS - HOUR_MS).toISOString(),
      confirmedAt: new Date(Date.now() - (index + 1) * DAY_MS).toISOString(),
      metadataRevision: 2,
      cover: cover === null ? null : { mediaId: cover, url: stillAddress(cover), source: 'upload' },
      ...state(index),
    })
  })
