/*
 * Makes the manuscripts that three sample tellers start with, chosen by owner id; another id gets
 * an empty list. For the stories told here, tell turns the ingredients of an entry into title,
 * intro and chapters, and add lays them over blank defaults for newManuscript. The facts of an
 * entry set its state. Finish times count back from the moment of the call, while dates of
 * adoption and release are fixed. The story under review is due at the largest safe integer, so
 * settleReview leaves it undecided.
 */
import { stillAddress } from '../../catalogue/cards'
import { findSamplePerson } from '../../people'
import { novels } from '../../novels/novels'
import { writeChapters } from './asset-contents'
import { manyManuscripts, prolificTeller } from './many-manuscripts'
import { newManuscript, type Manuscript } from './manuscript'
import { summaryOf, titleOf, type Telling } from './telling'

const HOUR_MS = 3_600_000

const coverOf = (still: string) => ({ mediaId: still, url: stillAddress(still), source: 'upload' as const })

const GRANDMA_LETTER: Partial<Manuscript> & Pick<Manuscript, 'chapters'> = {
  assetId: 'novel-grandma-letter',
  storyId: 'grandma-letter',
  title: '外婆的信',
  sourceKind: 'dsh',
  intro: '拆开那封迟到的信，才知道外婆把一辈子的惦记都写成了家常。',
  chapters: novels['grandma-letter'],
}

/**
 * A change to one of these stories has to name revision 2, and the first one saved makes it 3.
 */
const adopted = { confirmedAt: '2026-12-01T08:00:00.000Z', metadataRevision: 2 }
/**
 * Leaves out the edition, which beginEditing then fills in from the manuscript before the first
 * change.
 */
const online = (name: string) => ({
  releaseId: `told-${name}`,
  versionId: `told-${name}-v1`,
  publishedAt: '2026-12-04T12:00:00.000Z',
  isOnline: true,
})

/** One story for each state that a story can be in. */
const EVERY_STATE: readonly (Pick<Telling, 'who' | 'where' | 'when' | 'thing'> & {
  /**
   * Needs at least one quote: tell puts the first into the intro, and an empty list would print
   * the word undefined there.
   */
  quotes: string[]
  name: string
  facts: Partial<Manuscript>
})[] = [
  {
    name: 'new',
    who: '老周',
    where: '渡口',
    when: '一九七九年',
    thing: '煤油灯',
    quotes: ['老周每天最后一班船都等我', '那盏煤油灯他挂了三十年'],
    facts: {},
  },
  {
    name: 'partial',
    who: '母亲',
    where: '晒谷场',
    when: '秋收那阵',
    thing: '蓝布头巾',
    quotes: ['母亲总把头巾借给别人', '晒谷场上的风是热的'],
    facts: { isPartial: true },
  },
  {
    name: 'adopted',
    who: '大哥',
    where: '县城车站',
    when: '我十五岁那年',
    thing: '半张车票',
    quotes: ['大哥把另外半张车票缝进了棉袄', '他说到了再补'],
    facts: { ...adopted, authorName: '何老师', cover: coverOf('kitchen-cover-1') },
  },
  {
    name: 'reviewing',
    who: '校长',
    where: '村小',
    when: '第一年教书',
    thing: '铜铃铛',
    quotes: ['校长从来不看表，只看影子', '铜铃铛一响，狗也跟着上课'],
    facts: {
      ...adopted,
      authorName: '何老师',
      reviewState: 'reviewing',
      cover: coverOf('lanterns-cover-1'),
      submission: { submissionId: 'submission-reviewing', decidedAtMs: Number.MAX_SAFE_INTEGER },
    },
  },
  {
    name: 'rejected',
    who: '三叔',
    where: '后山',
    when: '下大雪的冬天',
    thing: '猎枪',
    quotes: ['三叔那天一枪也没放', '雪把脚印都盖住了'],
    facts: { ...adopted, reviewState: 'rejected', reviewReason: '简介里有联系方式，请删去后再提交' },
  },
  {
    name: 'published',
    who: '妻子',
    where: '裁缝铺',
    when: '刚结婚那会儿',
    thing: '缝纫机',
    quotes: ['缝纫机响着，她就不说话', '我的每一件衬衫都少一颗扣子'],
    facts: {
      ...adopted,
      authorName: '何老师',
      reviewState: 'published',
      cover: coverOf('rain-cover-1'),
      release: online('sewing-machine'),
    },
  },
  {
    name: 'delisted',
    who: '同桌',
    where: '河堤',
    when: '毕业前一晚',
    thing: '口琴',
    quotes: ['同桌只会吹半首歌', '剩下的半首我后来学会了'],
    facts: {
      ...adopted,
      authorName: '何老师',
      cover: coverOf('snow-cover-1'),
      release: { ...online('harmonica'), isOnline: false },
    },
  },
  {
    name: 'early',
    who: '父亲',
    where: '老屋',
    when: '很久以前',
    thing: '算盘',
    quotes: ['父亲用算盘教我过日子', '珠子磨得发亮'],
    facts: { sourceKind: 'upload', authorName: '何青山' },
  },
]

/** Is filmed for a family, not for readers. */
const FAMILY_STORY: (typeof EVERY_STATE)[number] = {
  name: 'family',
  who: '外公',
  where: '卫生院',
  when: '停电的那个冬夜',
  thing: '听诊器',
  quotes: ['外公总先把听诊器焐热', '他说孩子怕的不是疼，是凉'],
  facts: {
    ...adopted,
    authorName: '顾云舒',
    tags: ['家书'],
    reviewState: 'published',
    cover: coverOf('snow-cover-2'),
    release: online('stethoscope'),
  },
}

/**
 * Looked up anew on each call; a person who isn't found gives an empty string, not an error.
 */
export const sampleTeller = (): string => findSamplePerson('heqingshan')?.userId ?? ''

const familyTeller = (): string => findSamplePerson('guyun')?.userId ?? ''

/** Who had written something before anybody looked. */
export const sampleTellers = (): string[] => [sampleTeller(), prolificTeller(), familyTeller()]

/** What somebody had written before anybody looked. 贺青山 has a story in each state, and one that came from elsewhere. */
export function sampleManuscripts(ownerId: string): Manuscript[] {
  if (ownerId === prolificTeller()) return manyManuscripts()
  // Index 0 dates the story three hours back.
  if (ownerId === familyTeller()) return [tell(FAMILY_STORY, 0)]
  if (ownerId !== sampleTeller()) return []
  // The position that map passes on becomes the age: the first story is 3 hours old, the eighth 3
  // + 7 * 26 = 185. The letter comes last and is the oldest with 2400 hours, which is 100 days.
  return [...EVERY_STATE.map(tell), add(GRANDMA_LETTER, 2400)]

  function add(facts: Partial<Manuscript>, hoursAgo: number): Manuscript {
    const finishedAt = new Date(Date.now() - hoursAgo * HOUR_MS).toISOString()
    // The order of the keys matters. Facts may replace the blanks and the finish time, but ownerId
    // stands after them, so no entry can name another owner.
    return newManuscript({
      assetId: '',
      storyId: '',
      title: '',
      intro: '',
      chapters: [],
      finishedAt,
      ...facts,
      ownerId,
    })
  }

  // Takes name and facts off, so that what is left is the plain telling which the title, summary
  // and chapters are made from.
  function tell({ name, facts, ...telling }: (typeof EVERY_STATE)[number], index: number): Manuscript {
    // The facts are spread last, so an entry could bring a title or intro of its own in place of
    // the made ones.
    return add(
      {
        assetId: `novel-sample-${name}`,
        storyId: `sample-${name}`,
        title: titleOf(telling),
        intro: `${summaryOf(telling)}${telling.quotes[0]}。`,
        chapters: writeChapters(telling),
        ...facts,
      },
      3 + index * 26,
    )
  }
}
