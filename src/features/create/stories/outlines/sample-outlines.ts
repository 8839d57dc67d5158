/*
 * Two fixed records in the shape of decoded ones, one unpublished and without a story, the other
 * published with a story and a release.
 */
import type { OutlineRecord } from './outline-record'

/**
 * Spread first in each record, so a record can still name one of these fields itself. The records
 * don't pass through the schema, so `chapters` has to be kept equal to the number of
 * `chapterItems` by hand.
 */
const COMMON = { note: '', dshBound: false, genre: '亲情' }

/** For looking at the page without outlines of one's own. */
export const SAMPLE_OUTLINES: readonly OutlineRecord[] = [
  {
    ...COMMON,
    outlineId: 'sample-outline-umbrella',
    title: '外婆的红伞',
    status: 'today',
    chapters: 3,
    materialNote: '2 段语音',
    published: false,
    generatedAssetId: null,
    releaseId: null,
    completeness: 72,
    storyHook: '那把总是往我这边歪的伞，藏着外婆一辈子没说出口的偏心。',
    chapterItems: [
      { title: '门后第三颗钉子', summary: '回乡收拾老屋，红伞还挂在原处，干的。' },
      { title: '灯笼巷的雨', summary: '修伞铺里的童年，和她常年湿着的右肩。' },
      { title: '伞柄里的红豆', summary: '一张小学作业纸，终于让人听懂了她。' },
    ],
  },
  {
    ...COMMON,
    outlineId: 'sample-outline-shop',
    title: '修人铺',
    status: 'ready',
    chapters: 2,
    materialNote: '1 段语音',
    published: true,
    completeness: 94,
    generatedAssetId: 'novel-grandma-letter',
    releaseId: 'story-grandma-letter',
    storyHook: '招牌掉了一角，“修伞”变成“修人”，街坊却说改得好。',
    chapterItems: [
      { title: '缺了一角的招牌', summary: '十七号铺子里，什么都先修再换。' },
      { title: '没有坏过的伞', summary: '老先生每个月都来，伞从来没有坏过。' },
    ],
  },
]
