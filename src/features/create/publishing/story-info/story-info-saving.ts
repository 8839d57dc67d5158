import { isOutcomeUnknown } from '@/api/api-client-error'
import { tellFailure } from '@/features/account/tell-failure'
import { chineseTextOr } from '@/lib/chinese-text'
import { titleInMarks } from '@/lib/work-title'
import { showToast } from '@/platform/messages'
import type { StoryInboxResult } from '../../stories/inbox/inbox-failure'
import type { StoryConfirmation } from '../../stories/inbox/story-inbox-records'
import { newStoryRequestKey, submitStoryForReview, type SaveInfoOrder } from '../../stories/inbox/story-inbox-api'
import type { StoryInboxStore } from '../../stories/inbox/story-inbox-store'
import { fetchNovelDraft } from '../../stories/novel/novel-client'
import type { StoryChanges } from '../../works/mine/mine-resource-cache'
import { getMineResources } from '../../works/mine/mine-resources'
import { NO_COVER, type StoryInfoCore } from './story-info-core'
import type { StoryInfoReading } from './story-info-reading'
import { areSame, trimValues, type StoryValues } from './story-values'

/** Who needs the save: the creator, or an AI service, which reads the saved story but no proposed cover. */
type Purpose = 'creator' | 'ai'

export type StorySaving = ReturnType<typeof createStorySaving>

interface SavingParts {
  reading: StoryInfoReading
  store: Pick<StoryInboxStore, 'saveInfo' | 'refresh'>
  /** A cover that is still being drawn, or whose answer was lost, is looked for first. Gives whether the action may go on. */
  settleCover(action: string): Promise<boolean>
}

/** Both a save and a submission go on when their creator is away for a moment. */
export function createStorySaving(core: StoryInfoCore, { reading, store, settleCover }: SavingParts) {
  const { state, route } = core
  /** Nobody has heard whether the story was handed in. */
  let isSubmissionOpen = false

  /** A later visit of the page shows it, too: the texts aren't saved. */
  function refuse(message: string): false {
    if (core.isShown()) showToast({ text: message })
    return false
  }

  function createOrder(purpose: Purpose): SaveInfoOrder {
    const { mediaId } = state.candidate
    return {
      assetId: route.assetId,
      expectedRevision: state.revision,
      idempotencyKey: newSaveKey(),
      values: { ...trimValues(state.form), ...(purpose === 'creator' && mediaId && { coverCandidateId: mediaId }) },
    }
  }

  async function send(order: SaveInfoOrder): Promise<StoryInboxResult<StoryConfirmation>> {
    core.writes += 1
    core.unconfirmedSave = order
    state.isSaving = true
    const result = await store.saveInfo(order)
    state.isSaving = false
    const isKnown = result.ok || !result.outcomeUnknown
    if (isKnown && core.unconfirmedSave === order) core.unconfirmedSave = null
    return result
  }

  /** The revision also moves when a cover arrives. Nobody's words are overwritten then, so the save is sent once more. */
  async function sendPastNewCover(order: SaveInfoOrder, isSameStory: () => boolean) {
    const { saved } = state
    const result = await send(order)
    if (result.ok || result.kind !== 'conflict' || !isSameStory()) return result
    const isSynced = await reading.catchUp()
    const isOnlyCover = isSynced && isSameStory() && saved && state.saved && areSame(saved, state.saved)
    if (!isOnlyCover) return result
    return send({ ...order, expectedRevision: state.revision, idempotencyKey: newSaveKey() })
  }

  function take({ coverCandidateId, ...values }: SaveInfoOrder['values'], confirmation: StoryConfirmation): void {
    state.saved = values
    state.revision = confirmation.metadataRevision
    reading.takeReview(confirmation)
    const { mediaId, url } = state.candidate
    if (!coverCandidateId || coverCandidateId !== mediaId) return showOnCard()
    // Not every server says where the new cover lies. It is read with the story next time.
    state.cover = { ...state.candidate, url: url ?? state.cover.url }
    state.candidate = NO_COVER
    // Without its address the card keeps its cover: the phone would store the old picture as the new one.
    showOnCard(url ? { coverMediaId: mediaId, coverUrl: url } : {})
  }

  /** Whoever goes back to the me tab sees it there at once. */
  function showOnCard(cover: Pick<StoryChanges, 'coverMediaId' | 'coverUrl'> = {}): void {
    const { saved, reviewState } = state
    if (saved) getMineResources()?.changeStory(route.assetId, { title: saved.title, reviewState, ...cover })
  }

  /** Gives whether all that stands on the page is saved. Says what is in the way. */
  async function save(purpose: Purpose): Promise<boolean> {
    if (!(await reading.isUpToDate()) || !state.saved || state.isSaving || state.isLoading) return false
    const earlier = core.unconfirmedSave
    const problem = purpose === 'creator' && !earlier && findProblem(trimValues(state.form))
    if (problem) return refuse(problem)

    const isSameStory = core.captureStory()
    const { candidate } = state
    const order = earlier ?? createOrder(purpose)
    const result = await sendPastNewCover(order, isSameStory)
    if (!isSameStory()) return false
    if (!result.ok) return refuse(result.outcomeUnknown ? UNCONFIRMED : result.message)

    take(order.values, result.data)
    const hasCover = purpose === 'ai' || candidate.mediaId === (order.values.coverCandidateId ?? null)
    if (hasCover && areSame(order.values, state.form)) return true
    if (purpose === 'creator') return refuse('上次保存已完成，请再次保存当前修改')
    return refuse(earlier ? '上次保存已完成，请再次点击 AI 推荐以继续' : '故事资料已变化，请核对后再次点击 AI 推荐')
  }

  /** What the server holds must be what the creator sees. */
  async function sendForReview(isSameStory: () => boolean): Promise<void> {
    const isSameVisit = core.capture()
    const draft = await fetchNovelDraft(route.assetId)
    if (!isSameStory()) return
    if (!draft.ok) return core.notify('暂时无法同步，请稍后重试')
    if (!areSame({ ...draft.data, intro: '' }, { ...state.form, intro: '' })) return void (await reading.catchUp())
    const { coverCandidateMediaId: proposed } = draft.data
    if (proposed && proposed !== state.cover.mediaId) {
      // A cover that was paid for has come without its answer. In review it could no longer be taken.
      const isShown = await reading.catchUp()
      if (isSameStory()) core.notify(isShown ? '封面结果已恢复，请核对后再次点击提交审核' : '暂时无法同步，请稍后重试')
      return
    }
    try {
      await submitStoryForReview(route.assetId, draft.data.draftSequence)
      if (!isSameStory()) return
      state.reviewState = 'reviewing'
      if (isSameVisit()) showToast({ text: '已提交审核，通过后自动发布' })
    } catch (error) {
      isSubmissionOpen = isOutcomeUnknown(error)
      if (!isSameStory()) return
      if (core.isShown()) await reading.sync()
      // Its creator may have left meanwhile: then the page has taken over nothing.
      if (!core.isShown()) await reading.lookForReview()
      if (!isSameStory() || state.reviewState === 'reviewing') return
      const message = error instanceof Error && !isOutcomeUnknown(error) ? error.message : ''
      core.notify(chineseTextOr(message, '提交暂未确认，请稍后再试'))
    } finally {
      // It may have arrived, also when its answer was lost.
      void store.refresh()
      if (isSameStory()) showOnCard()
    }
  }

  /** The page has said why something wasn't done, but not to a creator who has left it. */
  async function tellOfLoss(action: string, work: Promise<boolean>): Promise<boolean> {
    isSubmissionOpen = false
    const perhaps = (): string => (core.unconfirmedSave || isSubmissionOpen ? '可能' : '')
    const problem = work.then((isDone) => (isDone ? null : `${action}${perhaps()}没有完成，请重新进入查看`))
    await tellFailure(titleInMarks(core.title()), problem, core.isShown)
    return work
  }

  return {
    /** Gives whether the creator's own save is done. */
    async save(): Promise<boolean> {
      if (!core.canAct()) return false
      return tellOfLoss('保存', save('creator'))
    },
    /** For a service that reads the saved story. */
    ensureSaved: async (): Promise<boolean> => (!core.unconfirmedSave && !core.isDirty()) || save('ai'),
    async submit(): Promise<void> {
      if (!core.canAct()) return
      const isSameStory = core.captureStory()
      state.isSubmitting = true
      const handIn = async (): Promise<boolean> => {
        const isReady = (await settleCover('提交审核')) && (await save('creator')) && isSameStory()
        if (isReady) await sendForReview(isSameStory)
        return state.reviewState === 'reviewing'
      }
      await tellOfLoss('提交审核', handIn())
      state.isSubmitting = false
    },
  }
}

const UNCONFIRMED = '保存结果暂未确认，请再次点击保存或 AI 推荐核对'

const newSaveKey = (): string => newStoryRequestKey('story-info-save')

function findProblem({ title, authorName }: StoryValues): string | undefined {
  if (title.length < 2 || title.length > 14) return '故事名需为 2-14 个字'
  return authorName.length < 1 || authorName.length > 12 ? '作者名需为 1-12 个字' : undefined
}
