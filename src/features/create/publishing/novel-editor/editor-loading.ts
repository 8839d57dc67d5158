/*
 * Decides whether a story belongs in this editor and, if so, fills the editor's shared state from
 * its details. Where the story belongs and what it contains are asked for together, and the
 * answers are judged in order: page left, other editor, failure, success. Until all of these are
 * passed, nothing but the story's id is written to it.
 */
import { showToast } from '@/platform/messages'
import { createStoryInboxApi } from '../../stories/inbox/story-inbox-api'
import { fetchNovelDraft, fetchNovelMeta } from '../../stories/novel/novel-client'
import type { NovelEditorCore } from './novel-editor-core'
import { detailsOf } from './novel-details'
import { saveNovelEditorDraft } from './novel-editor-draft'

export interface EditorQuery {
  /** Empty: the story that its teller works on now. */
  novelId: string
  outlineId: string
  storyId: string
  visualSeed: boolean
}

const LOAD_FAILED = '作品资料加载失败，请返回重试'

/**
 * 'here' stays in this editor, 'unavailable' counts as a failed load, and an object names the page
 * to go to instead.
 */
type Place = 'here' | 'unavailable' | { page: string; query: Record<string, string> }

/** Stories that were told to the interviewer have editors of their own. */
async function findPlace({ novelId, storyId }: EditorQuery): Promise<Place> {
  const [confirmation, draft] = await Promise.all([
    createStoryInboxApi().getConfirmation(novelId),
    fetchNovelDraft(novelId),
  ])
  // Checked before the draft, so a confirmed story is led on even when its draft couldn't be read.
  if (confirmation.ok && confirmation.data.state === 'confirmed') {
    return { page: '/pages/create/story-info-editor', query: { assetId: novelId, storyId } }
  }
  const sourceKind = draft.ok && draft.data.sourceKind
  if (!sourceKind) return 'unavailable'
  const isTold = sourceKind === 'dsh' || sourceKind === 'platform_ai'
  return isTold ? { page: '/pages/create/my-stories', query: { assetId: novelId } } : 'here'
}

/** Fills the editor. Gives whether the story is there to be edited. */
export async function hydrateNovelEditor(core: NovelEditorCore, query: EditorQuery): Promise<boolean> {
  const { visit, story, standing, work, known } = core
  const { novelId, outlineId, visualSeed } = query
  const isCurrent = visit.capture()
  story.novelId = novelId
  // Without an id, or with a visual seed, there is no place to look up, and the story stays here.
  const [place, meta] = await Promise.all([
    novelId && !visualSeed ? findPlace(query) : 'here',
    fetchNovelMeta({ novelId, visualSeed }),
  ])
  // The page was left or the person changed; neither a message nor a redirect would be fitting
  // now.
  if (!isCurrent()) return false
  if (typeof place === 'object') {
    void visit.leadOn(place.page, place.query)
    return false
  }
  if (place === 'unavailable' || !meta.ok) {
    work.loading = 'failed'
    showToast({ text: LOAD_FAILED })
    return false
  }
  const { novelId: loadedId, serverVersion, title, authorName, tags } = meta.data
  const details = detailsOf(meta.data)
  known.settle(details)
  // The id comes from the reply, because the query may have named no story; the revision is what
  // the next save is sent with.
  Object.assign(story, { novelId: loadedId, revision: serverVersion, details })
  standing.isPublished = meta.data.published
  saveNovelEditorDraft({ novelId: loadedId, serverVersion, meta: { title, authorName, tags }, outlineId })
  return true
}
