import { tellFailure } from '@/features/account/tell-failure'
import { readUntil } from '@/lib/read-until'
import { titleInMarks } from '@/lib/work-title'
import { hasPublicationHistory } from '../../../works/work-item'
import type { DramaWorkDetail } from '../../../works/work-lists'
import { releasePresetNeedsReview, releasePresetVisibility, resolveReleasePreset } from '../../release-presets'
import type { DramaResult } from '../drama-failures'
import { saveDramaMetadata, submitDramaForReview } from '../drama-service'
import {
  clearPendingDramaOperation,
  noteDramaChange,
  savePendingDramaOperation,
  submissionIdOf,
  type PendingDramaOperation,
} from '../pending-drama-operation'
import type { DramaEditorCore } from './drama-editor-core'
import type { EditorReading } from './editor-reading'
import { keptDramaChanges } from './kept-drama-changes'

export const SHORTEST_TITLE = 2
export const SHORTEST_DESCRIPTION = 20
export const TITLE_TOO_SHORT = '视频名需 2-16 字'
export const DESCRIPTION_TOO_SHORT = '内容简介需不少于 20 字'

interface SavingParts {
  reading: EditorReading
  /** Whether a lost answer about a cover lets the action go on. */
  settleCover(action: string): Promise<boolean>
}

interface Change<T> {
  operation: PendingDramaOperation & ('metadata' | 'submit')
  fields: object
  request: () => Promise<DramaResult<T>>
  /** Whether the drama, as it is read afterwards, shows it. */
  isSeenIn: (drama: DramaWorkDetail) => boolean
}
type Sent<T> = { outcome: 'done'; data: T } | { outcome: 'found' | 'failed' }

/** Saves what is typed, and hands the drama in. Each request is noted first, since its answer may be lost. */
export function createEditorSaving(core: DramaEditorCore, { reading, settleCover }: SavingParts) {
  const { state } = core

  /** "found": the answer was lost, but the drama shows that it has happened. */
  async function send<T>({ operation, fields, request, isSeenIn }: Change<T>): Promise<Sent<T>> {
    const scope = core.pendingScope()
    const isCurrent = core.capture()
    if (!scope) return { outcome: 'failed' }
    if (!savePendingDramaOperation(scope, operation, fields)) {
      core.notify('暂时无法保存操作状态，请稍后重试')
      return { outcome: 'failed' }
    }
    const result = await request()
    // Phones send a request again by themselves when its connection breaks. The second one is refused because of the first.
    const isRefused = !result.ok && result.kind === 'conflict' && isCurrent()
    const isOpen = isRefused || (!result.ok && result.outcomeUnknown === true)
    if (!isOpen) clearPendingDramaOperation(scope)
    if (!isCurrent()) return { outcome: 'failed' }
    if (result.ok) return { outcome: 'done', data: result.data }
    if (isOpen && (await look(isSeenIn, isRefused))) return { outcome: 'found' }
    if (!isCurrent()) return { outcome: 'failed' }
    if (isRefused) {
      clearPendingDramaOperation(scope)
      Object.assign(state, { isUnconfirmed: false, hasConflict: true })
    } else if (!state.isUnconfirmed && !state.hasConflict) {
      core.notify(isOpen ? '操作暂未完成，请稍后重试' : result.message)
    }
    return { outcome: 'failed' }
  }

  /** Reads the drama again, and gives whether the change is there. When its answer was lost, the server may still be at work. */
  async function look(isSeenIn: Change<unknown>['isSeenIn'], isRefused: boolean): Promise<boolean> {
    state.isUnconfirmed = true
    const revision = state.drama?.metadataRevision
    const isSeen = (): boolean => state.drama !== null && isSeenIn(state.drama)
    const isRead = await readUntil(
      reading.refresh,
      (hasCome) => isRefused || !hasCome || isSeen() || state.drama?.metadataRevision !== revision,
    )
    return isRead && !state.isUnconfirmed && !state.hasConflict && isSeen()
  }

  /** True when the server has what is typed. */
  async function store(drama: DramaWorkDetail): Promise<boolean> {
    const { assetId, metadataRevision } = drama
    const [title, description] = [state.title.trim(), state.description.trim()]
    const { releasePreset } = state
    const wasPublished = hasPublicationHistory(drama)
    // Readers whom only newer versions know stay, until their author chooses others.
    const isKept =
      releasePreset === 'other' || (drama.releasePreset === 'other' && releasePreset === resolveReleasePreset(drama))
    const audience = !wasPublished && !isKept && { visibility: releasePresetVisibility(releasePreset), releasePreset }
    const order = { assetId, expectedRevision: metadataRevision, title, description, ...audience }
    const isSeenIn = (now: DramaWorkDetail): boolean =>
      now.draftTitle === title &&
      now.draftDescription === description &&
      (wasPublished || resolveReleasePreset(now) === releasePreset)
    const request = () => saveDramaMetadata(order)
    const sent = await send({ operation: 'metadata', fields: { metadataRevision }, request, isSeenIn })
    if (sent.outcome !== 'done') return sent.outcome === 'found'
    keptDramaChanges.forget(assetId)
    state.drama = {
      // A cover may have arrived while it was saved.
      ...(state.drama ?? drama),
      title,
      description,
      summary: description,
      draftTitle: title,
      draftDescription: description,
      ...audience,
      metadataRevision: Math.max(sent.data, state.drama?.metadataRevision ?? 0),
    }
    // What may be done with a published drama depends on what was changed.
    if (!wasPublished || (await reading.refresh())) return true
    state.isUnconfirmed = true
    core.notify('资料已保存，但状态待确认，请刷新详情核对')
    return false
  }

  const needsReview = (drama: DramaWorkDetail): boolean =>
    hasPublicationHistory(drama) || releasePresetNeedsReview(state.releasePreset)

  function findProblem({ coverCandidateMediaId, itemCount }: DramaWorkDetail): string | undefined {
    if (coverCandidateMediaId) return '请先确认或放弃待确认封面，再提交审核'
    if (state.title.trim().length < SHORTEST_TITLE) return TITLE_TOO_SHORT
    if (state.description.trim().length < SHORTEST_DESCRIPTION) return DESCRIPTION_TOO_SHORT
    return itemCount < 1 ? '至少需要一个已就绪的分集才能提审' : undefined
  }

  /** True when the server has it. */
  async function handIn(drama: DramaWorkDetail): Promise<boolean> {
    const { assetId, draftSequence } = drama
    const lastId = submissionIdOf(drama)
    const isCurrent = core.capture()
    const isSeenIn = (now: DramaWorkDetail): boolean => ![null, lastId].includes(submissionIdOf(now))
    const sent = await send({
      operation: 'submit',
      fields: { draftSequence, submissionId: lastId },
      request: () => submitDramaForReview({ assetId, expectedDraftSequence: draftSequence }),
      isSeenIn,
    })
    if (sent.outcome === 'failed') return false
    const isRead = await reading.adoptLatest()
    if (!isCurrent()) return true
    state.isUnconfirmed ||= !isRead
    const submissionId = sent.outcome === 'done' ? sent.data.submissionId : null
    if (!isRead) core.notify('已提交审核，但状态刷新失败，请返回后重新进入查看')
    else core.notify(core.isInReview() || !submissionId ? '已提交审核' : `已提交审核（${submissionId}）`)
    return true
  }

  /** None begins before a lost cover was looked for. `work` gives whether it has succeeded. */
  async function run(action: string, work: (drama: DramaWorkDetail) => Promise<boolean>): Promise<void> {
    const isCurrent = core.capture()
    const deed = async (): Promise<string | undefined> => {
      const mayBegin = (await settleCover(action)) && core.canChange()
      if (mayBegin) state.isSaving = true
      const hasWorked = mayBegin && state.drama !== null && (await work(state.drama))
      // Each step of the editor has said why.
      return hasWorked || core.isOnTop() ? undefined : `${action}没有完成，请重新进入查看`
    }
    try {
      await tellFailure(titleInMarks(core.title()), deed())
    } finally {
      if (isCurrent()) state.isSaving = false
    }
  }

  async function alone(...change: Parameters<typeof run>): Promise<void> {
    if (!core.canChange()) return
    const [isCurrent, ended] = [core.capture(), run(...change)]
    noteDramaChange(core.assetId, { ended, isCurrent })
    await ended
  }

  return {
    save: () =>
      alone('保存', async (drama) => {
        const isStored = await store(drama)
        if (isStored) core.notify(needsReview(drama) ? '已保存' : '已设为仅自己可见')
        return isStored
      }),
    submit: () =>
      alone('提交审核', async (drama) => {
        const problem = findProblem(drama)
        if (problem) core.notify(problem)
        if (problem || !(await store(drama)) || !state.drama) return false
        // As it was read after the save, which may have begun another draft.
        if (needsReview(drama)) return handIn(state.drama)
        core.notify('已设为仅自己可见')
        return true
      }),
  }
}
