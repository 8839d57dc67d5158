/*
 * Lets a teller read and change a story's details, and read its progress and whether it is online.
 * The shared lookup turns the id in the path into a manuscript of the signed-in account before a
 * route's function runs. Changes are guarded by the metadata revision: a client reads it as
 * serverVersion and sends it back as expectedRevision.
 */
import * as v from 'valibot'
import type { novelMetaSchema, novelProgressSchema, novelPublicationSchema } from '@/features/create/stories/novel/novel-records'
import { Refusal, success } from '../../replies'
import type { Routes } from '../../router'
import { inCreation, type CreationCall } from '../creation-call'
import type { Manuscript } from './manuscript'
import { manuscriptsOf, requireManuscript } from './manuscripts'

/**
 * The preset is required here along with title, pen name and tags; only the synopsis may be left
 * out.
 */
const changeSchema = v.object({
  expectedRevision: v.number(),
  patch: v.object({
    title: v.string(),
    authorName: v.string(),
    tags: v.array(v.string()),
    intro: v.optional(v.string()),
    release_preset: v.picklist(['public', 'friends', 'private']),
  }),
})

/** "current" is the story that its teller has worked on last. */
const inNovel = (answer: (manuscript: Manuscript, call: CreationCall) => Response) =>
  inCreation((call) => {
    const { creation, account, params } = call
    const novelId = decodeURIComponent(params.novelId ?? '')
    // For any other id the list stays empty and newest is undefined, so the lookup by id below
    // decides. A teller without stories who asks for "current" ends there too and gets its 404.
    const [newest] = novelId === 'current' ? manuscriptsOf(creation, account.userId) : []
    return answer(newest ?? requireManuscript(creation, account.userId, novelId), call)
  })

function changeDetails(manuscript: Manuscript, { body }: CreationCall): Response {
  const change = v.safeParse(changeSchema, body)
  if (!change.success) throw new Refusal(400, 'validation_error', change.issues[0].message)
  const { expectedRevision, patch } = change.output
  // The numbers must be equal, not merely recent: with the manuscript at 4, both 3 and 5 are
  // refused.
  if (expectedRevision !== manuscript.metadataRevision) throw new Refusal(409, 'version_conflict')
  // While a review is open the details stay as they were submitted.
  if (manuscript.reviewState === 'reviewing') throw new Refusal(409, 'submission_open')
  // A synopsis that wasn't sent is filled in with the present one, so the assignment below writes
  // the same text back.
  const { release_preset: releasePreset, intro = manuscript.intro, ...details } = patch
  const metadataRevision = expectedRevision + 1
  // Writes into the stored manuscript, so the next read already shows the new revision.
  Object.assign(manuscript, { ...details, intro, releasePreset, metadataRevision })
  return success({ revision: metadataRevision })
}

export const novelEditingRoutes: Routes = {
  'PATCH /api/v1/novels/:novelId/metadata': inNovel(changeDetails),
  'GET /api/v1/novels/:novelId/meta': inNovel((manuscript) => {
    // The preset decides the visibility, and the release decides whether it is published; the two
    // are independent, so a private preset can go with a release that is online.
    const { assetId, title, authorName, tags, metadataRevision, releasePreset, release } = manuscript
    return success<v.InferInput<typeof novelMetaSchema>>({
      ...{ novelId: assetId, title, authorName, tags, serverVersion: metadataRevision, releasePreset },
      ...{ published: release?.isOnline === true },
      visibility: releasePreset === 'private' ? 'private_draft' : 'public_candidate',
    })
  }),
  'GET /api/v1/novels/:novelId/progress': inNovel(({ assetId, title, chapters, release, metadataRevision }) =>
    success<v.InferInput<typeof novelProgressSchema>>({
      ...{ novelId: assetId, title, chapters: chapters.length, serverVersion: metadataRevision },
      ...{ wordCount: chapters.reduce((sum, { body }) => sum + body.length, 0), published: release?.isOnline === true },
    }),
  ),
  'GET /api/v1/novels/:novelId/publication': inNovel(({ release }) =>
    success<v.InferInput<typeof novelPublicationSchema>>(
      release?.isOnline ? { state: 'published', releaseId: release.releaseId } : { state: 'pending' },
    ),
  ),
}
