/*
 * Answers what a client asks about one story, its progress, details and publication, and takes
 * changes to its details. Each route goes through the same lookup, which finds the signed-in
 * teller's manuscript and hands it to the route's own function. Reads build plain records from it,
 * while a change is written into the stored manuscript and raises the revision that clients must
 * send back with their next change.
 */
import * as v from 'valibot'
import type {
  novelMetaSchema,
  novelProgressSchema,
  novelPublicationSchema,
} from '@/features/create/stories/novel/novel-records'
import { filmsOf, isMadeOf } from '../../promo/films/films'
import { Refusal, success, type Reply } from '../../replies'
import type { Routes } from '../../router'
import { inCreation, type CreationCall } from '../creation-call'
import { statsOf } from '../works/story-works'
import type { Manuscript } from './manuscript'
import { manuscriptsOf, requireManuscript } from './manuscripts'

/** For what is asked about a story by its id, or about "current", the one that its teller worked on last. */
const inNovel = (answer: (manuscript: Manuscript, call: CreationCall) => Response) =>
  inCreation((call) => {
    // The word "current" is looked for before any id. It means the first of the list, which is
    // sorted by finishedAt, so changing the details of an older story does not make it the current
    // one.
    const { creation, account, params } = call
    const assetId = decodeURIComponent(params.novelId ?? '')
    if (assetId !== 'current') return answer(requireManuscript(creation, account.userId, assetId), call)
    const [newest] = manuscriptsOf(creation, account.userId)
    if (!newest) throw new Refusal(404, 'asset_not_found', '还没有写好的故事')
    return answer(newest, call)
  })

function describeProgress(manuscript: Manuscript, call: CreationCall) {
  const { assetId, title, chapters, release, metadataRevision } = manuscript
  const isPublished = release?.isOnline === true
  // One film that is ready and made of this manuscript is enough.
  const hasPromo = filmsOf(call).some((film) => film.vodState === 'ready' && isMadeOf(film, manuscript))
  // Counts characters without white space, since Chinese words have no gaps to count by: a body of
  // "a b" and a line break and "c" gives 3.
  const wordCount = chapters.reduce((sum, { body }) => sum + body.replace(/\s/g, '').length, 0)
  // Being written counts as the first stage, so stageDone starts at 1; an online story without a
  // ready film has 2, and one with a film has 3.
  return {
    novelId: assetId,
    title,
    chapters: chapters.length,
    wordCount,
    serverVersion: metadataRevision,
    stageDone: [true, isPublished, hasPromo].filter(Boolean).length,
    stageTotal: 6,
    promoReady: hasPromo,
    published: isPublished,
    readCountLabel: isPublished ? String(statsOf(manuscript).viewCount) : null,
  }
}

/**
 * Only a private preset makes a private_draft; "friends" is reported as public_candidate like
 * "public". A release that was taken offline doesn't count as published.
 */
const describeMeta = ({ assetId, title, authorName, tags, ...manuscript }: Manuscript) => ({
  novelId: assetId,
  title,
  authorName,
  tags,
  serverVersion: manuscript.metadataRevision,
  published: manuscript.release?.isOnline === true,
  releasePreset: manuscript.releasePreset,
  visibility: manuscript.releasePreset === 'private' ? 'private_draft' : 'public_candidate',
})

/**
 * Title, pen name and tags must be sent each time, even if unchanged. Keys that are not listed are
 * dropped by valibot, so a patch can't reach ids, chapters or the review state.
 */
const changeSchema = v.object({
  expectedRevision: v.number(),
  patch: v.object({
    title: v.string(),
    authorName: v.string(),
    tags: v.array(v.string()),
    intro: v.optional(v.string()),
    release_preset: v.optional(v.picklist(['public', 'friends', 'private'])),
  }),
})

/** A change of older details would undo what was changed since. */
function changeDetails(manuscript: Manuscript, { body }: CreationCall): Response {
  const change = v.safeParse(changeSchema, body)
  if (!change.success) throw new Refusal(400, 'validation_error', change.issues[0].message)
  const { expectedRevision, patch } = change.output
  // If two devices have read revision 3, the first to save makes it 4, and the second, still
  // sending 3, gets the conflict.
  if (expectedRevision !== manuscript.metadataRevision) throw new Refusal(409, 'version_conflict')
  if (manuscript.reviewState === 'reviewing') throw new Refusal(409, 'submission_open')
  // A preset that wasn't sent stays as it was. So does the synopsis: without a value it is no key
  // of the details, and the assignment leaves it alone.
  const { release_preset: releasePreset = manuscript.releasePreset, ...details } = patch
  const metadataRevision = expectedRevision + 1
  Object.assign(manuscript, { ...details, releasePreset, metadataRevision })
  return success({ revision: metadataRevision })
}

export const novelDetailRoutes: Routes = {
  'GET /api/v1/novels/:novelId/progress': inNovel((manuscript, call) =>
    success<Reply<typeof novelProgressSchema>>(describeProgress(manuscript, call)),
  ),
  'GET /api/v1/novels/:novelId/meta': inNovel((manuscript) =>
    success<Reply<typeof novelMetaSchema>>(describeMeta(manuscript)),
  ),
  'GET /api/v1/novels/:novelId/publication': inNovel(({ release }) =>
    success<Reply<typeof novelPublicationSchema>>(
      release?.isOnline ? { state: 'published', releaseId: release.releaseId } : { state: 'pending' },
    ),
  ),
  'PATCH /api/v1/novels/:novelId/metadata': inNovel(changeDetails),
}
