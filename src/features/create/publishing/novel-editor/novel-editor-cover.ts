import { shallowReactive } from 'vue'
import { showScopedToast } from '@/components/toast/scoped-toast'
import { getAccountState } from '@/features/account/account-state'
import { tellFailure } from '@/features/account/tell-failure'
import type { useImagePicker } from '@/features/images/use-image-picker'
import { normalizeCoverSource } from '@/lib/cover-credit'
import { httpUrlOrNull } from '@/lib/http-url'
import { readUntil } from '@/lib/read-until'
import { settleWithin } from '@/lib/settle-within'
import { titleInMarks } from '@/lib/work-title'
import { showToast } from '@/platform/messages'
import { preloadPicture } from '@/platform/preload-picture'
import { randomBase36 } from '@/platform/random'
import type { NovelDraft } from '../../stories/novel/novel-draft'
import { COVER_FOUND, COVER_UNREADABLE, coverFoundBefore, createCoverDrawing } from '../covers/cover-drawing'
import { readCoverPending, type CoverPendingScope } from '../covers/cover-pending'
import type { CoverOperationFailure } from '../covers/cover-records'
import { settlePendingCover } from '../covers/cover-recovery'
import { generateWorkCover, type GenerateCoverOrder } from '../covers/generate-work-cover'
import { mapCoverGenerationFailure } from '../covers/map-cover-generation-failure'
import { noteCoverUpload } from '../covers/uploads-under-way'
import { confirmWorkCover, discardWorkCover, uploadWorkCover, type WorkCoverOwner } from '../covers/work-cover'
import type { NovelEditorCore } from './novel-editor-core'

type IsCurrent = () => boolean
type CoverWork = NonNullable<NovelEditorCore['work']['cover']>

const CHANGED_ELSEWHERE = '作品资料已在其他位置更新，请重新进入页面核对后保存'
const NO_CANDIDATE = { candidateUrl: '', candidateMediaId: '' }
const PICTURE_LIMIT_MS = 10_000

interface Decision {
  action: string
  done: string
  failed: string
  lastAction?: 'ai' | 'upload' | null
}

export type EditorCover = ReturnType<typeof createNovelEditorCover>

/** The story's cover, and the ways to another one. At most one of them is under way. */
export function createNovelEditorCover(
  core: NovelEditorCore,
  {
    picker,
    askForPoints,
  }: { picker: Pick<ReturnType<typeof useImagePicker>, 'chooseUploadImage'> } & Pick<
    GenerateCoverOrder,
    'askForPoints'
  >,
) {
  const { visit, story, work, isBusy, mayEdit, noteChange, readStory } = core
  const cover = shallowReactive({
    url: '',
    source: '' as 'ai' | 'upload' | '',
    mediaId: '',
    ...NO_CANDIDATE,
    /** Another one is being drawn that was asked for on an earlier visit, as far as the page knows. */
    isAwaited: false,
    /** What has replaced it on this page. */
    lastAction: null as 'ai' | 'upload' | null,
  })
  let turn = 0
  /** The server may have another cover than the page shows. */
  let isOutdated = false

  const owner = () => ({ realm: 'novel' as const, assetId: story.novelId })
  const scope = (): CoverPendingScope => ({ ...owner(), accountId: getAccountState().getAccountId() ?? '' })
  function isDrawing(): boolean {
    try {
      return readCoverPending(scope()) !== null
    } catch {
      return false
    }
  }
  const mayAct = (): boolean => !isBusy.value && !story.hasConflict && mayEdit()

  /** Does the work, and says at its end what it gives, also to a creator who was away for a moment. */
  async function run(kind: CoverWork, doWork: (isCurrent: IsCurrent) => Promise<string>): Promise<void> {
    const [isCurrent, isSameStory] = [visit.capture(), core.captureStory()]
    const hadConflict = story.hasConflict
    const own = (turn += 1)
    work.cover = kind
    let notice = ''
    try {
      notice = await doWork(isCurrent)
    } finally {
      if (own === turn) work.cover = null
    }
    if (!isSameStory() || !visit.isShown()) return
    // What was made meanwhile appears by itself.
    if (!isCurrent()) await refreshCoverResult(visit.capture())
    showScopedToast(story.hasConflict && !hadConflict ? CHANGED_ELSEWHERE : notice, visit.capture())
  }

  /**
   * The page reads the story again, and tells then how it went. Who has left it, if only for a moment, hears only that it may have
   * failed.
   */
  const tellOfCover = (sending: Promise<{ ok: boolean }>, isCurrent: IsCurrent): Promise<unknown> => {
    const problem = sending.then(({ ok }) => (ok ? null : '封面可能没有更换，请核对后重试'))
    return tellFailure(titleInMarks(core.title()), problem, isCurrent)
  }

  /** Gives false when the story can't be read. */
  async function refreshCoverResult(isCurrent: IsCurrent): Promise<boolean> {
    const record = await readStory(isCurrent)
    if (!record) return true
    isOutdated = !record.ok
    if (record.ok) await takeCover(record.data.draft, isCurrent)
    return record.ok
  }

  async function takeCover(draft: NovelDraft, isCurrent: IsCurrent): Promise<void> {
    const own = turn
    const url = httpUrlOrNull(draft.coverUrl)
    // The cover that is there stays until the next one can be seen.
    if (url && cover.url && url !== cover.url) await loadPicture(url)
    if (!isCurrent() || own !== turn) return
    if (url) Object.assign(cover, { url, source: normalizeCoverSource(draft.coverSource) })
    cover.mediaId = draft.coverMediaId ?? ''
    cover.candidateUrl = draft.coverCandidateUrl ?? ''
    cover.candidateMediaId = draft.coverCandidateMediaId ?? ''
  }

  /** An earlier generation whose answer was lost is looked for first. Gives whether the action may go on. */
  async function resolvePendingCover(action?: string): Promise<boolean> {
    let mayGoOn = false
    await run('generating', async (isCurrent) => {
      const settled = await settlePendingCover(scope(), { forCover: !action, isCurrent })
      const { state, message, cancelled } = settled.recovery
      if (state === 'succeeded') noteChange()
      const hasEnded = state === 'succeeded' || state === 'failed'
      if (!isCurrent() || cancelled) return ''
      if ((hasEnded || isOutdated) && !(await refreshCoverResult(isCurrent))) return COVER_UNREADABLE
      mayGoOn = settled.mayGoOn && isCurrent()
      if (state === 'succeeded') return action ? coverFoundBefore(action) : COVER_FOUND
      return mayGoOn ? '' : message
    })
    return mayGoOn
  }

  const upload = (filePath: string): Promise<void> =>
    run('uploading', async (isCurrent) => {
      const previousCoverMediaId = cover.mediaId
      const order = { ...owner(), filePath, previousCoverMediaId }
      const uploading = noteCoverUpload(story.novelId, uploadWorkCover(order))
      void tellOfCover(uploading, isCurrent)
      const result = await uploading
      noteChange()
      if (!isCurrent()) return ''
      if (result.ok) {
        const { mediaId } = result.data
        Object.assign(cover, { ...NO_CANDIDATE, url: filePath, source: 'upload', mediaId, lastAction: 'upload' })
        showToast({ text: '封面已上传' })
      }
      // Also after a failure: only the answer may have been lost.
      const isRead = await refreshCoverResult(isCurrent)
      if (result.ok) return isRead ? '' : COVER_UNREADABLE
      if (cover.mediaId === previousCoverMediaId) return '封面上传未完成，请检查网络后重试'
      cover.lastAction = 'upload'
      return '封面已上传'
    })

  /** Of an editor that was closed. If it fails, its creator hears of it from there. */
  const awaitUpload = (uploading: Promise<unknown>): Promise<void> =>
    run('uploading', async (isCurrent) => {
      await uploading
      noteChange()
      return !isCurrent() || (await refreshCoverResult(isCurrent)) ? '' : COVER_UNREADABLE
    })

  const drawing = createCoverDrawing({
    scope,
    title: core.title,
    isShown: visit.isShown,
    capture: visit.capture,
    notify: (text) => showScopedToast(text, visit.capture()),
    isAwaited: () => cover.isAwaited,
    setAwaited: (isAwaited) => void (cover.isAwaited = isAwaited),
    unreadableText: COVER_UNREADABLE,
    read() {
      noteChange()
      return refreshCoverResult(visit.capture())
    },
  })

  async function draw(isCurrent: IsCurrent): Promise<string> {
    const idempotencyKey = `novel-cover-${Date.now().toString(36)}-${randomBase36(11)}`
    const baselines = { baselineCandidateId: cover.candidateMediaId, baselineMediaId: cover.mediaId }
    const drawn = await drawing
      .request(idempotencyKey, baselines, (note) =>
        generateWorkCover({
          ...owner(),
          askForPoints,
          idempotencyKey,
          beforeRequest(request) {
            if (!visit.isShown()) throw new Error('The page was left')
            note(request)
          },
        }),
      )
      .catch(() => null)
    noteChange()
    if (!drawn) return '未开始生成封面，请检查浏览器存储设置后重试'
    const { result, failure } = drawn
    if (failure?.outcomeUnknown && isCurrent()) {
      void drawing.follow(failure.message)
      return ''
    }
    if (!result.ok || !isCurrent()) return failure?.message ?? ''
    const { candidateUrl, coverUrl, candidateMediaId, mediaId } = result.data
    cover.candidateUrl = candidateUrl ?? coverUrl
    cover.candidateMediaId = candidateMediaId ?? mediaId
    showToast({ text: 'AI 封面候选已生成，请确认后替换当前封面' })
    return (await refreshCoverResult(isCurrent)) ? '' : COVER_UNREADABLE
  }

  async function decide(
    send: (order: WorkCoverOwner & { candidateMediaId: string }) => Promise<{ ok: true } | CoverOperationFailure>,
    { action, done, failed, lastAction = cover.lastAction }: Decision,
  ): Promise<void> {
    if (!mayAct() || !(await resolvePendingCover(action)) || !mayAct()) return
    const { candidateMediaId } = cover
    if (!candidateMediaId) return
    await run('deciding', async (isCurrent) => {
      const sending = send({ ...owner(), candidateMediaId })
      void tellOfCover(sending, isCurrent)
      const result = await sending
      const isLost = !result.ok && mapCoverGenerationFailure({ ...result, code: result.serverCode }).outcomeUnknown
      noteChange()
      if (!isCurrent()) return ''
      if (result.ok) {
        Object.assign(cover, { ...NO_CANDIDATE, lastAction })
        showToast({ text: done })
      }
      // Also after a failure: only the answer may have been lost, and the server still be at work.
      const isRead = await readUntil(
        () => refreshCoverResult(isCurrent),
        (hasCome) => !isLost || !hasCome || !isCurrent() || cover.candidateMediaId !== candidateMediaId,
      )
      if (!isRead) return COVER_UNREADABLE
      if (result.ok) return ''
      if (cover.candidateMediaId === candidateMediaId) return failed
      cover.lastAction = lastAction
      return done
    })
  }

  return {
    cover,
    takeCover,
    resolvePendingCover,
    awaitUpload,

    async uploadEditorCover(): Promise<void> {
      if (!mayAct() || !(await resolvePendingCover('上传封面')) || !mayAct()) return
      picker.chooseUploadImage({
        purpose: 'novel-cover',
        // The phone's own picker hides the page. When it gives a picture, the page is back.
        success: (path) => void (mayAct() && upload(path)),
        fail: ({ errMsg }) => {
          if (!/cancel/i.test(errMsg)) showScopedToast('无法打开相册或相机，请稍后重试', visit.isShown)
        },
      })
    },

    async generateEditorCover(): Promise<void> {
      if (mayAct() && (await resolvePendingCover()) && mayAct()) await run('generating', draw)
    },

    confirmEditorCover: (): Promise<void> =>
      decide(confirmWorkCover, {
        action: '确认封面',
        done: '封面候选已确认并替换当前封面',
        failed: '封面确认未完成，请稍后重试',
        lastAction: 'ai',
      }),
    discardEditorCover: (): Promise<void> =>
      decide(discardWorkCover, {
        action: '放弃封面',
        done: '已放弃封面候选',
        failed: '暂时无法放弃封面候选，请稍后重试',
      }),

    /** A cover that was asked for on an earlier visit may be there by now, or still be on its way. */
    findEarlierCover: drawing.findEarlier,

    /** The page was left: what is being drawn goes on, and holds up nobody who comes back. */
    stopWaiting(): void {
      cover.isAwaited = isDrawing()
      if (work.cover !== 'generating') return
      turn += 1
      work.cover = null
    },
  }
}

const loadPicture = (url: string): Promise<unknown> =>
  settleWithin(
    new Promise((resolve) => preloadPicture(url, resolve)),
    PICTURE_LIMIT_MS,
    () => new Error('No picture in time'),
  ).catch(() => undefined)
