import type { novelProgressSchema } from '@/features/create/stories/novel/novel-records'
import { Refusal, success, type Reply } from '../../replies'
import type { Routes } from '../../router'
import { inCreation, type CreationCall } from '../creation-call'
import type { Manuscript } from './manuscript'
import { manuscriptsOf, requireManuscript } from './manuscripts'

/** For what is asked about a story by its id, or about "current", the one that its teller worked on last. */
export const inNovel = (answer: (manuscript: Manuscript, call: CreationCall) => Response) =>
  inCreation((call) => {
    const { creation, account, params } = call
    const assetId = decodeURIComponent(params.novelId ?? '')
    if (assetId !== 'current') return answer(requireManuscript(creation, account.userId, assetId), call)
    const [newest] = manuscriptsOf(creation, account.userId)
    if (!newest) throw new Refusal(404, 'asset_not_found', '还没有写好的故事')
    return answer(newest, call)
  })

/** A story that readers have is also the one with a promo video. */
function describeProgress({ assetId, title, chapters, release, metadataRevision }: Manuscript) {
  const isPublished = release?.isOnline === true
  const wordCount = chapters.reduce((sum, { body }) => sum + body.replace(/\s/g, '').length, 0)
  return {
    ...{ novelId: assetId, title, chapters: chapters.length, wordCount, serverVersion: metadataRevision },
    ...{ stageDone: isPublished ? 3 : 1, stageTotal: 6, promoReady: isPublished, published: isPublished },
    readCountLabel: isPublished ? '326' : null,
  }
}

export const novelDetailRoutes: Routes = {
  'GET /api/v1/novels/:novelId/progress': inNovel((manuscript) =>
    success<Reply<typeof novelProgressSchema>>(describeProgress(manuscript)),
  ),
}
