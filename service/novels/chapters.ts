/*
 * Answers with the chapter list of a published story or of a teller's own manuscript. Both routes
 * first settle whether the reader may have the text, through `requireStory` or `findManuscript`,
 * and then meet in `answerChapters`. There the `chapter` query parameter picks the chapter whose
 * text is sent along with its neighbours'. Reading isn't free of effects: asking for the broken
 * chapter advances a count in the world.
 */
import type { ReaderChapterReply } from '@/features/consume/reader/reader-chapters'
import type { Story } from '../catalogue/work'
import { requireWork } from '../catalogue/works'
import { findManuscript } from '../creation/stories/manuscripts'
import { Refusal, success } from '../replies'
import { signedIn, type Call, type Routes } from '../router'
import type { World } from '../world'
import { novels, type NovelChapter, type NovelName } from './novels'
import { speech } from './speech/speech'

/** Chapters that something has happened to. */
const RECOVERED = 'story-dreaming-line-c2'
const BROKEN = 'story-salt-lake-c3'
/** The broken one is mended when it has been asked for this often. */
const MENDED_AFTER = 2

/** Names every chapter, with the texts of the wanted one and its neighbours only. */
function listChapters(
  world: World,
  id: string,
  story: readonly NovelChapter[],
  wantedId: string | null,
): ReaderChapterReply[] {
  const chapters = story.map((chapter, index) => ({ ...chapter, chapterId: `${id}-c${index + 1}` }))
  // An unknown or missing id gives -1 from `findIndex`, which becomes 0: the reader then gets the
  // first two chapters' text.
  const wanted = Math.max(
    0,
    chapters.findIndex(({ chapterId }) => chapterId === wantedId),
  )
  return chapters.map(({ chapterId, title, body }, index) => {
    // Compares ids, not the index, so falling back to the first chapter doesn't count as having
    // asked for it.
    const state = stateOf(world, chapterId, chapterId === wantedId)
    const isSent = Math.abs(index - wanted) <= 1 && state !== 'format_error'
    return {
      chapterId,
      title,
      ordinal: index + 1,
      body: isSent ? body : '',
      contentState: state,
      ...(state === 'format_error' && { contentIssueCode: 'novel_chapter_format_error' }),
    }
  })
}

function stateOf(world: World, chapterId: string, isWanted: boolean): ReaderChapterReply['contentState'] {
  if (chapterId === RECOVERED) return 'recovered'
  // Once the count is past the limit it stays there, so the chapter remains ready and the count
  // stops.
  if (chapterId !== BROKEN || world.readsOfBrokenChapter > MENDED_AFTER) return 'ready'
  // The count rises before the state is chosen. Starting from 0, the first two requests get the
  // error and the third gets the text; a list read for another chapter leaves the count alone.
  if (isWanted) world.readsOfBrokenChapter += 1
  return world.readsOfBrokenChapter > MENDED_AFTER ? 'ready' : 'format_error'
}

/**
 * Other kinds of work are answered as if they didn't exist. A story with a share token opens only
 * when `t` in the address equals it.
 */
export function requireStory({ world, params, url }: Call): Story {
  const work = requireWork(world, params.releaseId)
  if (work.kind !== 'novel') throw new Refusal(404, 'release_not_found')
  if (work.shareToken && url.searchParams.get('t') !== work.shareToken) throw new Refusal(403, 'capability_expired')
  return work
}

/**
 * A story's own chapters come first; otherwise the id leads to the sample text, as
 * "story-moon-fever" does to "moon-fever".
 */
const chaptersOf = ({ releaseId, chapters }: Story): readonly NovelChapter[] =>
  chapters ?? novels[releaseId.replace(/^story-/, '') as NovelName]

function answerChapters(
  { world, url }: Call,
  id: string,
  story: readonly NovelChapter[],
  title: string,
  listeningAvailable = false,
): Response {
  const chapters = listChapters(world, id, story, url.searchParams.get('chapter'))
  return success({ title, chapters, listeningAvailable })
}

/** A story that isn't published yet. Its teller alone may read it. */
export function answerManuscript(call: Call, id: string, readerId: string): Response {
  // The lookup includes the reader's id, so somebody else's manuscript gets the same 404 as one
  // that doesn't exist.
  const manuscript = findManuscript(call.world, readerId, id)
  if (!manuscript) throw new Refusal(404, 'novel_not_found')
  return answerChapters(call, id, manuscript.chapters, manuscript.title)
}

export const chapterRoutes: Routes = {
  'GET /api/v1/releases/:releaseId/chapters': (call) => {
    const story = requireStory(call)
    // Listening is offered exactly for the stories that have an entry in `speech`.
    return answerChapters(call, story.releaseId, chaptersOf(story), story.title, story.releaseId in speech)
  },
  'GET /api/v1/novels/:novelId/chapters': signedIn((call) =>
    answerManuscript(call, call.params.novelId ?? '', call.account.userId),
  ),
}
