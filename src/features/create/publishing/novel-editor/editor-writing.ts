/*
 * Carries the editor's two writes, saving the details and publishing, from the button to the
 * server and back into the shared state. Each is checked first, then runs inside hold, which marks
 * the editor as writing and drops the outcome if the person has changed. What went wrong travels
 * back as text for tellFailure, while good news is a toast that needs the page in front. A version
 * conflict from either write blocks both from then on, for as long as hasConflict stays set.
 */
import { captureSessionCurrency } from '@/features/account/session-currency'
import { tellFailure } from '@/features/account/tell-failure'
import { titleInMarks } from '@/lib/work-title'
import { showToast } from '@/platform/messages'
import type { NovelEditorCore } from './novel-editor-core'
import type { EditorCover } from './novel-editor-cover'
import { openPublishedNovel } from './editor-standing'
import { updateNovelEditorDraft } from './novel-editor-draft'
import { publishNovel, type PublishOutcome } from './publish-novel'
import { writeDetails } from './write-details'

/** How the editor's changes reach the server. */
export interface EditorServer {
  writeDetails: typeof writeDetails
  publishNovel: typeof publishNovel
}

export const REAL_SERVER: EditorServer = { writeDetails, publishNovel }

const CONFLICT = '版本冲突，请刷新后重试'
const NOT_PUBLISHED = '发布没有完成，请重新进入查看'

/** Saves and publishes. Both go on when the page is left, and it shows on return what became of them. */
export function createEditorWriting(
  core: NovelEditorCore,
  { cover, resolvePendingCover }: Pick<EditorCover, 'cover' | 'resolvePendingCover'>,
  { server, refresh }: { server: () => EditorServer; refresh: () => Promise<void> },
) {
  const { visit, story, standing, work, known, gate, isBusy, mayEdit, noteChange } = core

  function notify(text: string): undefined {
    // Gives undefined in any case, so callers can return it to mean that nothing went wrong.
    if (visit.isShown()) showToast({ text })
  }

  /** Nothing when somebody else has signed in meanwhile. */
  async function hold<T>(kind: 'saving' | 'publishing', write: () => Promise<T>): Promise<T | undefined> {
    // Taken before the write starts, since it has to be compared with whoever is signed in
    // afterwards.
    const isSamePerson = captureSessionCurrency()
    work.writing = kind
    try {
      const outcome = await write()
      return isSamePerson() ? outcome : undefined
    } finally {
      // Runs when the write throws, too; otherwise the editor would stay marked as writing.
      work.writing = null
      noteChange()
    }
  }

  async function saveNovelMetadata(): Promise<void> {
    if (isBusy.value || story.hasConflict || !mayEdit()) return
    await tellFailure(titleInMarks(core.title()), save())
  }

  /** Gives what went wrong, if anything did. */
  async function save(): Promise<string | undefined> {
    const { novelId, revision, details } = story
    const outcome = await hold('saving', () => server().writeDetails({ novelId, revision, details }, known))
    if (!outcome) return undefined
    // A message that contains 请 is shown as it is; any other becomes the general text.
    if (outcome.kind === 'failed') return saveFailureText(outcome.message)
    // A conflict brings a revision as well, and both the story and the stored draft take it over.
    story.revision = outcome.revision
    story.hasConflict = outcome.kind === 'conflict'
    updateNovelEditorDraft({ serverVersion: outcome.revision })
    return story.hasConflict ? CONFLICT : notify('已保存')
  }

  const mayPublish = (): boolean =>
    !isBusy.value && !story.hasConflict && !gate.value.publishBlocked && !cover.candidateUrl

  async function publish(): Promise<void> {
    // Checked here before anything starts, and again in handIn, because settling the cover takes
    // time in which the state may change.
    if (mayPublish()) await tellFailure(titleInMarks(core.title()), handIn())
  }

  /** Gives what went wrong, if anything did. */
  async function handIn(): Promise<string | undefined> {
    // The page has said why.
    if (!(await resolvePendingCover('发布')) || !mayPublish()) return visit.isShown() ? undefined : NOT_PUBLISHED
    // Read after the cover has been settled, so that the details sent are those of this moment.
    const { novelId, details } = story
    const outcome = await hold('publishing', () => server().publishNovel({ novelId, details }, known))
    if (!outcome) return undefined
    const problem = applyPublishing(outcome)
    // Comes after any outcome, conflict and failure included, and isn't waited for, so the problem
    // is reported without delay.
    if (visit.isShown()) void refresh()
    return problem
  }

  function applyPublishing(outcome: PublishOutcome): string | undefined {
    switch (outcome.kind) {
      case 'submitted':
        Object.assign(standing, { isInReview: true, isReviewKnown: true })
        return notify('已提交审核')
      case 'published':
        // Without a release id there is no page to open, so the creator is told that publishing
        // itself is confirmed.
        if (!outcome.releaseId) return notify('发布结果已确认，但发布详情暂不可用')
        if (visit.isShown()) openPublishedNovel(visit, outcome.releaseId)
        return undefined
      case 'private':
        return notify('已设为仅自己可见')
      case 'conflict':
        story.hasConflict = true
        return CONFLICT
      case 'failed':
        return outcome.message
    }
  }

  // The publishNovel given out is the checked path above, not the imported request of that name
  // which the server object holds.
  return { saveNovelMetadata, publishNovel: publish }
}

/** Other messages than those that ask for something are of no use to the creator. */
const saveFailureText = (message: string): string => (message.includes('请') ? message : '保存失败，请稍后重试')
