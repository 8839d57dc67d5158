/*
 * Shows stories whose direction is settled as cards and outlines. Two sources are joined into one
 * shape: stories told in chats, and manuscripts that belong to none of those. Both the list of
 * cards and a single outline are built anew from that joined list on each request, so nothing
 * about outlines is stored. Reading the manuscripts first also settles what was being written.
 */
import type { outlineSchema } from '@/features/create/stories/outlines/outline-record'
import { Refusal, success, type Reply } from '../../replies'
import { signedIn, type Routes } from '../../router'
import { inCreation, ROOT, type CreationCall } from '../creation-call'
import { promiseOf, writeChapters, type Chapter } from './asset-contents'
import type { Manuscript } from './manuscript'
import { manuscriptsOf } from './manuscripts'
import { storiesOf, type Story } from './story-world'
import { settledWritings, statusOf } from './writings'

/** A story whose direction is settled. */
interface Outlined {
  /**
   * Unique in the joined list as far as told stories go: a manuscript whose story is already there
   * is not added again. It also forms the outline's id.
   */
  storyId: string
  title: string
  promise: string
  chapters: readonly Chapter[]
  /**
   * For an earlier story this is the time when its manuscript was finished.
   */
  createdAt: string
  manuscript?: Manuscript
  /** It was told before there were chats about stories. */
  isEarlier?: true
}

function outlinedStories({ creation, account }: CreationCall): Outlined[] {
  // The list is newest first, so the find below takes the latest manuscript of a story that has
  // several.
  const manuscripts = manuscriptsOf(creation, account.userId)
  const { stories, writings } = storiesOf(creation)
  // What an interview has led to is written without assets.
  const isOutlined = (story: Story): boolean => story.project !== null || writings.some((one) => one.story === story)
  const told = [...stories.values()]
    .filter((story) => story.ownerId === account.userId && isOutlined(story))
    .map(({ storyId, title, telling, createdAt }) => ({
      storyId,
      title,
      createdAt,
      promise: promiseOf(telling),
      chapters: writeChapters(telling),
      manuscript: manuscripts.find((manuscript) => manuscript.storyId === storyId),
    }))
  const earlier = manuscripts
    .filter(({ storyId }) => !told.some((story) => story.storyId === storyId))
    .map((manuscript) => {
      // There is no telling to derive a promise from, so the synopsis takes its place.
      const { storyId, title, intro, chapters, finishedAt } = manuscript
      return { storyId, title, promise: intro, chapters, createdAt: finishedAt, manuscript, isEarlier: true as const }
    })
  return [...told, ...earlier]
}

/**
 * Reads up to the first 。, ！ or ？ and keeps that mark; a line break ends it too. From "我走了。她没动。"
 * it takes "我走了。", and from an empty body nothing.
 */
const firstSentenceOf = ({ body }: Chapter): string => /^[^。！？\n]*[。！？]?/.exec(body.trim())?.[0] ?? ''

function describeCard({ storyId, title, promise, chapters, createdAt, isEarlier }: Outlined) {
  // Picks a chapter by how far into the story it lies. With seven chapters the shares 0, 0.35, 0.7
  // and 1 give 0, 2.1, 4.2 and 6, rounded to the first, third, fifth and seventh. A single chapter
  // serves all four parts; without chapters they are empty.
  const partAt = (share: number): string => {
    const chapter = chapters[Math.round((chapters.length - 1) * share)]
    return chapter ? firstSentenceOf(chapter) : ''
  }
  return {
    storyId,
    title,
    promise,
    createdAt,
    updatedAt: createdAt,
    revision: 1,
    updateAvailable: false,
    structure: { opening: partAt(0), development: partAt(0.35), turn: partAt(0.7), resolution: partAt(1) },
    ...(isEarlier && { historicalMaterialSnapshot: {}, materialBinding: 'legacy_unknown' }),
  }
}

function answerStoryMeta(call: CreationCall): Response {
  const { creation, account } = call
  // Has the teller's stories without a direction too, so the plain list can be longer than the
  // told ones among the cards. A Map keeps the order of adding, which makes the last one the
  // active story.
  const own = [...storiesOf(creation).stories.values()].filter(({ ownerId }) => ownerId === account.userId)
  const outlined = outlinedStories(call)
  // These have no writing to report, so they are listed as jobs that are done, without a taskId.
  const earlier = outlined.filter(({ isEarlier }) => isEarlier)
  return success({
    activeStoryId: own.at(-1)?.storyId ?? null,
    stories: own.map(({ storyId, title }) => ({ storyId, title })),
    storyCards: outlined.map(describeCard),
    storyCardDecision: null,
    storyCreateQuota: null,
    generationJobs: [
      // Of two writings of a story, the later one counts.
      ...settledWritings(creation, account.userId)
        .reverse()
        .map((writing) => ({
          storyId: writing.story.storyId,
          taskId: writing.taskId,
          novelId: writing.manuscript?.assetId ?? null,
          status: statusOf(writing),
        })),
      ...earlier.map(({ storyId, manuscript }) => ({ storyId, novelId: manuscript?.assetId, status: 'done' })),
    ],
  })
}

/** An outline has its story's id with "outline-" before it. */
function answerOutline(call: CreationCall): Response {
  const outlineId = decodeURIComponent(call.params.outlineId ?? '')
  // Compares whole ids instead of cutting the prefix off: "many-3" is found by "outline-many-3"
  // and not by "many-3" alone. Only the caller's own stories are searched.
  const story = outlinedStories(call).find(({ storyId }) => `outline-${storyId}` === outlineId)
  if (!story) throw new Refusal(404, 'not_found', '大纲不存在')
  const { title, promise, chapters, manuscript } = story
  // A release that is offline counts as unpublished, and its id is then withheld below.
  const isPublished = manuscript?.release?.isOnline === true
  return success<Reply<typeof outlineSchema>>({
    outlineId,
    title,
    storyHook: promise,
    genre: '亲情',
    materialNote: '采访对话',
    completeness: 86,
    status: manuscript ? 'ready' : 'pending',
    published: isPublished,
    items: chapters.map((chapter) => ({ title: chapter.title, summary: firstSentenceOf(chapter) })),
    generatedAssetId: manuscript?.assetId ?? null,
    releaseId: isPublished ? manuscript.release?.releaseId : null,
  })
}

export const outlineRoutes: Routes = {
  [`GET ${ROOT}/story-meta`]: inCreation(answerStoryMeta),
  'GET /api/v1/outlines/:outlineId': inCreation(answerOutline),
  'GET /api/v1/capabilities/outline-generate': signedIn(() => success({ live: true, providerId: 'outline-gen' })),
}
