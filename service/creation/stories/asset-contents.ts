/*
 * Composes the texts of a story from a Telling: who and what it is about, where and when, and the
 * teller's quotes. Each method of writeAsset returns a script to be spoken and a content object in
 * the shape of that asset, made of fixed sentences with the teller's details put in. The assets
 * refer to each other by id: `told-1` is the first quote in the background, and characters and
 * outline cite it under that name. Nothing is kept between calls, so a changed telling or a new
 * remark takes effect by writing the asset again.
 */
import { CHAPTERS } from './outline-wordings'
import { fillIn, quoteFrom, titleOf, type Telling } from './telling'

export interface AssetText {
  /** What is said about it aloud, and confirmed. */
  script: string
  /**
   * Each kind of asset has its own fields, so the type checker will not notice if one goes missing
   * here.
   */
  content: Record<string, unknown>
}

const OPINION = '你后来补充的意思'

/** Writes the assets of a story from what was told. Remarks are what its teller has said about an asset since. */
export const writeAsset = {
  direction(telling: Telling, remarks: readonly string[]): AssetText {
    const { who, thing, where, when } = telling
    // Used twice: bare as the promise, and as the summary, where the latest remark is added.
    const promise = promiseOf(telling)
    return {
      script: withRemarks(
        `故事从${thing}讲起：${when}的${where}，${who}的心意一直藏在小事里，多年以后才被听懂。`,
        remarks,
      ),
      content: {
        summary: withRemarks(promise, remarks),
        promise,
        scope: `从${when}写到现在，只写${who}和你之间的事。`,
        structure: structureOf(telling),
      },
    }
  },

  background(telling: Telling, remarks: readonly string[]): AssetText {
    const { who, where, when, thing } = telling
    // Entry and source are made as a pair from one quote, so the sourceIds of the entry match its
    // source. Topics take turns between place, person and thing, which brings the fourth quote
    // back to the place.
    const own = telling.quotes.map((quote, index) => ({
      entry: {
        entryId: `entry-${index + 1}`,
        topic: [where, who, thing][index % 3],
        text: `${quote}。`,
        sourceIds: [`told-${index + 1}`],
        eraRefs: [when],
        regionRefs: [where],
        verification: 'verified',
      },
      source: {
        sourceId: `told-${index + 1}`,
        kind: 'user_memory',
        title: `你讲的第 ${index + 1} 段`,
        locator: '采访对话',
        excerpt: quote,
        retrievedAt: '',
      },
    }))
    // Does not come from the teller, hence 'unverified' and a source of its own kind. Without any
    // quotes, this entry and its source are all that the background lists.
    const general = {
      entryId: 'entry-daily-life',
      topic: '当时的日子',
      sourceIds: ['common-knowledge'],
      text: `${when}前后，街坊之间来往多，东西坏了先修再换，很多话是在做事的时候说的。`,
      eraRefs: [when],
      regionRefs: [],
      verification: 'unverified',
    }
    // Its sourceId has to stay the one that the general entry cites.
    const common = {
      sourceId: 'common-knowledge',
      kind: 'model_knowledge',
      title: '常识参考',
      locator: '',
      excerpt: '',
    }
    return {
      script: withRemarks(`背景放在${when}的${where}，细节都来自你讲过的话。`, remarks),
      content: {
        scope: { eras: [{ label: when }], regions: [{ name: where }] },
        entries: [...own.map(({ entry }) => entry), general],
        sources: [...own.map(({ source }) => source), common],
      },
    }
  },

  characters(telling: Telling, remarks: readonly string[]): AssetText {
    const { who, thing, where } = telling
    // Indexes count from 0 and ids from 1: fact(2) takes the quote at index 2 and cites `told-3`.
    // The numbering has to stay the same as in the background.
    const fact = (index: number) => ({ text: `${quoteFrom(telling, index)}。`, materialIds: [`told-${index + 1}`] })
    return {
      script: withRemarks(`${who}话少，心里装着人；你从不懂到懂，是这个故事真正走过的路。`, remarks),
      content: {
        summary: withRemarks(`${who}和你，一个不会说，一个后来才听懂。`, remarks),
        people: [
          {
            id: 'person-1',
            name: who,
            role: '被记住的人',
            relationships: ['最疼你的人'],
            facts: [fact(0), fact(1)],
            interpretations: [{ text: `把在乎都放进${thing}这样的小事里。`, materialIds: [] }],
            openQuestions: [`${who}年轻时是什么样子？`],
          },
          {
            id: 'person-2',
            name: '我',
            role: '讲述的人',
            relationships: [`在${where}长大，后来离开`],
            facts: [fact(2)],
            interpretations: [{ text: '一直以为没说出来的就是没有。', materialIds: [] }],
            openQuestions: [],
          },
        ],
      },
    }
  },

  // The chosen id goes into the content as given. The options are the same three whichever is
  // chosen, so their ids must stay stable for a choice to keep its meaning.
  method(telling: Telling, remarks: readonly string[], selectedOptionId = ''): AssetText {
    const { who, thing } = telling
    // Spread into each option, which copies the references: all three share the same two arrays,
    // and a change made in place to one would show in the others.
    const shared = {
      allowedProcessing: ['合并相近的场景', '补写天气和声音'],
      prohibitedProcessing: [`替${who}编造没说过的话`],
    }
    return {
      script: withRemarks(`可以从${thing}写起，也可以写成一封信，或者过去和现在轮流讲。`, remarks),
      content: {
        selectedOptionId,
        options: [
          {
            id: 'method-1',
            title: `从${thing}写起`,
            rationale: '有一件看得见的东西，读的人最容易进来。',
            perspective: '第一人称',
            chronology: '先现在，再回到过去',
            voice: '平静、克制',
            distance: '很近',
            openingScene: `重新拿起${thing}`,
            emotionArc: '平静—想起—后悔—释然',
            ending: `把${thing}交给下一个人`,
            ...shared,
          },
          {
            id: 'method-2',
            title: `写给${who}的一封信`,
            rationale: '有些话当年没说，正好现在说。',
            perspective: '第二人称',
            chronology: '想到哪里写到哪里',
            voice: '像在当面说话',
            distance: '最近',
            openingScene: '坐下来，写下称呼',
            emotionArc: '拘谨—坦白—安心',
            ending: '署上自己的小名',
            ...shared,
          },
          {
            id: 'method-3',
            title: '过去和现在轮流讲',
            rationale: '两条线一起走，答案来得更有力。',
            perspective: '第三人称',
            chronology: '一章过去，一章现在',
            voice: '细致、带一点幽默',
            distance: '稍远',
            openingScene: '同一扇门，两个时代',
            emotionArc: '好奇—牵挂—团圆',
            ending: '两条线在同一扇门前相遇',
            ...shared,
          },
        ],
      },
    }
  },

  outline(telling: Telling, remarks: readonly string[]): AssetText {
    // Applied to titles, synopses and each field of a scene, so scene fields have to be strings.
    // The purpose is passed on as it stands.
    const fill = (text: string): string => fillIn(text, telling)
    // Chapters go round the quotes: with three of them, the fourth chapter cites `told-1` again.
    // Math.max keeps the remainder from becoming NaN when there are no quotes. Only the fifth
    // chapter, index 4, has a gap to ask about. In a scene, id and evidenceIds come after the
    // spread, so they win over fields of the same name.
    return {
      script: withRemarks(`一共${CHAPTERS.length}章：从找到${telling.thing}开始，到把它交给下一个人结束。`, remarks),
      content: {
        title: titleOf(telling),
        summary: withRemarks(`《${titleOf(telling)}》，${CHAPTERS.length}章。`, remarks),
        chapters: CHAPTERS.map(({ title, synopsis, purpose, scenes }, index) => ({
          id: `chapter-${index + 1}`,
          title: fill(title),
          synopsis: fill(synopsis),
          purpose,
          materialIds: [`told-${(index % Math.max(1, telling.quotes.length)) + 1}`],
          gaps: index === 4 ? [{ question: '离开那天，你们说了什么？' }] : [],
          scenes: scenes.map((scene, place) => ({
            ...Object.fromEntries(Object.entries(scene).map(([name, text]) => [name, fill(text)])),
            id: `scene-${index + 1}-${place + 1}`,
            evidenceIds: [],
          })),
        })),
      },
    }
  },
}

/**
 * Only the latest remark is quoted, so after two the first is no longer mentioned; without any,
 * the text stays as it is. Being a const below writeAsset, it can be used there only because the
 * methods run after the module has loaded.
 */
const withRemarks = (text: string, remarks: readonly string[]): string =>
  remarks.length > 0 ? `${text}${OPINION}也记下了：${remarks.at(-1)}。` : text

/** The story in one sentence. */
export const promiseOf = ({ thing, who }: Telling): string =>
  `${thing}还在，${who}没说出口的话，也就一直在等一个人来听。`

/**
 * The arc that direction puts into its content. Names in braces are places for fillIn to fill; the
 * turn has none and reads the same in each story.
 */
export const structureOf = (telling: Telling) => ({
  opening: fillIn('多年以后，{thing}又回到手里。', telling),
  development: fillIn('回到{when}的{where}，看{who}怎样把心意放进小事。', telling),
  turn: fillIn('一次说重了的话，成了放不下的一天。', telling),
  resolution: fillIn('终于听懂{who}，也学会了往别人那边偏一点。', telling),
})

/**
 * There is one for each entry of CHAPTERS, in the same order, so the first belongs to `chapter-1`
 * of the outline.
 */
export interface Chapter {
  title: string
  body: string
}

/** The finished story. */
export const writeChapters = (telling: Telling): Chapter[] =>
  CHAPTERS.map(({ title, text }) => ({ title: fillIn(title, telling), body: fillIn(text, telling) }))
