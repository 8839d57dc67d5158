/*
 * Lets the owner upload, draw, confirm or discard a drama's cover. These actions first go through
 * `canBegin`, where `settle` looks into a request whose answer was lost; a tap that finds one may
 * end there and leave the action to the next tap. The work then runs inside `hold`, and a success
 * is followed by a fresh read of the drama. `isChangeOpen` carries a doubt from one tap to the
 * next. Since the editor can end during a wait, `core.capture()` is taken before it and asked
 * after it.
 */
import { tellFailure } from '@/features/account/tell-failure'
import type { useImagePicker } from '@/features/images/use-image-picker'
import { titleInMarks } from '@/lib/work-title'
import { randomBase36 } from '@/platform/random'
import { COVER_FOUND, COVER_UNREADABLE, createCoverDrawing } from '../../covers/cover-drawing'
import { readCoverPending } from '../../covers/cover-pending'
import type { CoverOperationFailure, CoverOperationResult } from '../../covers/cover-records'
import { settlePendingCover, type CoverRecoveryResult } from '../../covers/cover-recovery'
import { generateWorkCover, type GenerateCoverOrder } from '../../covers/generate-work-cover'
import { mapCoverGenerationFailure } from '../../covers/map-cover-generation-failure'
import { noteCoverUpload } from '../../covers/uploads-under-way'
import { confirmWorkCover, discardWorkCover, uploadWorkCover } from '../../covers/work-cover'
import type { DramaEditorCore } from './drama-editor-core'
import type { EditorReading } from './editor-reading'

type Picker = Pick<ReturnType<typeof useImagePicker>, 'chooseUploadImage'>

const AI_COVER = 'AI 封面'
const UPLOAD_UNAVAILABLE = '封面上传暂时不可用，请稍后重试或更换图片'
const GENERATION_OPEN = '封面生成结果暂未确认，请稍后再次点击 AI 封面核对，避免重复生成'

/** What is said of a change of the cover whose answer was lost, and of one that was refused. */
const CHANGES = {
  upload: { open: '封面上传结果暂未确认，请稍后再次点击上传封面核对', refused: UPLOAD_UNAVAILABLE },
  confirm: {
    open: '封面确认结果暂未确认，请稍后再次点击确认封面核对',
    refused: '封面操作暂时不可用，请稍后重试或上传图片',
  },
  discard: {
    open: '放弃封面结果暂未确认，请稍后再次点击放弃封面核对',
    refused: '封面操作暂时不可用，请稍后重试或上传图片',
  },
} as const

/** By the app's own codes: nothing was sent. */
const NOT_SENT: Readonly<Record<string, string>> = {
  cover_generation_cancelled: '',
  cover_quote_unavailable: '暂时无法获取封面报价，请稍后重试或上传图片',
  cover_confirmation_failed: '封面报价确认失败，请稍后重试或上传图片',
  cover_state_unavailable: '无法保存封面生成状态，请检查浏览器存储设置后重新进入本页',
}

/** `action` is what was tapped; nothing for another cover by AI. */
function describeRecovery({ state, message, canRetry, refused }: CoverRecoveryResult, action?: string): string {
  const again = `请核对后再次点击${action ?? AI_COVER}`
  switch (state) {
    case 'succeeded':
      return action ? `原请求已完成，封面结果已恢复，${again}` : COVER_FOUND
    case 'none':
      return `封面资料已刷新，结果已恢复，${again}`
    case 'failed':
      return `${message || '服务端确认本次未交付封面'}；请再次点击 AI 封面重新生成`
    case 'not_found':
      // A possible retry is offered even if `refused` is set too; then comes the refusal's own
      // message, and last the incomplete parameters.
      if (canRetry) return '原请求暂未查到，请再次点击 AI 封面核对并选择是否重试原请求'
      return refused ? message : '原请求参数不完整，暂时无法安全重试，请稍后再次点击 AI 封面核对'
    case 'processing':
    case 'unknown': {
      const finding = state === 'processing' ? '原请求仍在处理中' : '暂时无法核对原请求'
      return `${finding}；请稍后再次点击${action ? '操作按钮' : ` ${AI_COVER}`}核对`
    }
  }
}

/** Changes the drama's cover: by a picture from the phone, or by a candidate that AI draws and its owner confirms. */
export function createDramaEditorCover(
  core: DramaEditorCore,
  reading: EditorReading,
  { picker, askForPoints }: { picker: Picker } & Pick<GenerateCoverOrder, 'askForPoints'>,
) {
  const { state, assetId } = core
  const drama = { realm: 'drama', assetId } as const
  /** Until its creator leaves. They may open another editor of the same drama then. */
  const isOpen = core.capture()
  /** The answer about the last change of the cover was lost. */
  let isChangeOpen = false

  // `isCoverBusy` is a flag, not a count: a nested call would clear it while the outer work still
  // runs, so callers hold one after the other. It is cleared after a failure too, but not once the
  // editor has ended, as `core.end` has reset the state.
  async function hold<T>(work: () => Promise<T>): Promise<T> {
    const isCurrent = core.capture()
    state.isCoverBusy = true
    try {
      return await work()
    } finally {
      if (isCurrent()) state.isCoverBusy = false
    }
  }

  function hasOpenGeneration(): boolean {
    try {
      return readCoverPending(core.coverScope()) !== null
    } catch {
      // Pending state that can't be read counts as an open request, so the next action checks
      // first and doesn't risk a second drawing.
      return true
    }
  }

  /** Looks first for a cover of which nobody has heard. Gives whether the action may go on. */
  async function settle(action?: string): Promise<boolean> {
    if (!isChangeOpen && !hasOpenGeneration()) return true
    const isCurrent = core.capture()
    return hold(async () => {
      const { mayGoOn, recovery } = await settlePendingCover(core.coverScope(), { forCover: !action, isCurrent })
      if (!isCurrent() || recovery.cancelled) return false
      // A settled generation isn't enough while an upload, confirm or discard is in doubt. After a
      // lost upload answer, for example, the next tap reads the drama, sets `isChangeOpen` to
      // false and still returns false; the tap after that goes straight through if no generation
      // is pending.
      if (mayGoOn && !isChangeOpen) return true
      const isRead = await reading.refresh()
      if (!isCurrent()) return false
      isChangeOpen &&= !isRead
      if (!isRead) core.notify('封面资料暂时无法刷新，请稍后再次点击操作按钮核对')
      else if (!state.hasConflict && !core.isLocked()) core.notify(describeRecovery(recovery, action))
      return false
    })
  }

  async function change(
    kind: keyof typeof CHANGES,
    send: () => Promise<CoverOperationResult<unknown> | { ok: true }>,
  ): Promise<void> {
    const isCurrent = core.capture()
    await hold(async () => {
      const problem = send().then((result) => (result.ok ? null : explain(kind, result)))
      if (!(await tellFailure(titleInMarks(core.title()), problem)) && isCurrent()) await showLatest()
    })
  }

  function explain(kind: keyof typeof CHANGES, { serverCode, status, blocked }: CoverOperationFailure): string {
    if (blocked) return CHANGES[kind].refused
    const { message, action, outcomeUnknown } = mapCoverGenerationFailure({ code: serverCode, status })
    // Set both ways: a clear refusal also lifts an earlier doubt. A `blocked` failure, returned
    // above, leaves it as it was.
    isChangeOpen = outcomeUnknown
    if (outcomeUnknown) return CHANGES[kind].open
    return action === 'upload' ? CHANGES[kind].refused : message
  }

  async function showLatest(): Promise<void> {
    const isCurrent = core.capture()
    // `refresh` also gives false when the editor has ended, which says nothing about the cover,
    // hence the second test.
    if ((await reading.refresh()) || !isCurrent()) return
    isChangeOpen = true
    core.notify('封面资料暂时无法刷新，请稍后再次点击操作按钮核对')
  }

  const drawing = createCoverDrawing({
    scope: core.coverScope,
    title: core.title,
    isShown: () => isOpen() && core.isOnTop(),
    capture: core.capture,
    notify: core.notify,
    isAwaited: () => state.isCoverAwaited,
    setAwaited: (isAwaited) => void (state.isCoverAwaited = isAwaited),
    unreadableText: COVER_UNREADABLE,
    async read() {
      const isCurrent = core.capture()
      const isRead = await reading.refresh()
      // A failed read raises the doubt, but a good one doesn't lift it here.
      if (isCurrent()) isChangeOpen ||= !isRead
      return isRead
    },
  })

  async function generate(): Promise<void> {
    const isCurrent = core.capture()
    const idempotencyKey = `drama-cover-generate-${Date.now().toString(36)}-${randomBase36(8)}`
    const { coverCandidateMediaId, coverMediaId } = state.drama ?? {}
    const baselines = { baselineCandidateId: coverCandidateMediaId ?? '', baselineMediaId: coverMediaId ?? '' }
    const { result, failure } = await drawing.request(idempotencyKey, baselines, (note) =>
      generateWorkCover({
        ...drama,
        askForPoints,
        idempotencyKey,
        beforeRequest(request) {
          // Throws before `note`, so that no request is noted for an editor that has ended in the
          // meantime.
          if (!isCurrent()) throw new Error('cover_state_unavailable')
          note(request)
        },
      }),
    )
    if (!isCurrent()) return
    if (result.ok) await showLatest()
    else if (failure?.outcomeUnknown) void drawing.follow(GENERATION_OPEN)
    else core.notify(NOT_SENT[result.serverCode ?? ''] ?? failure?.message ?? '')
  }

  // Asked twice because the state may change while `settle` waits. By the second time `settle` has
  // released `isCoverBusy`, which would otherwise block the action.
  const canBegin = async (action?: string): Promise<boolean> =>
    core.canChange() && (await settle(action)) && core.canChange()

  async function decide(kind: 'confirm' | 'discard'): Promise<void> {
    if (!(await canBegin(kind === 'confirm' ? '确认封面' : '放弃封面'))) return
    const candidateMediaId = state.drama?.coverCandidateMediaId
    if (!candidateMediaId) return
    const order = { ...drama, candidateMediaId }
    await change(kind, () => (kind === 'confirm' ? confirmWorkCover(order) : discardWorkCover(order)))
  }

  return {
    settle,
    async upload(): Promise<void> {
      if (!(await canBegin('上传封面'))) return
      const isCurrent = core.capture()
      picker.chooseUploadImage({
        purpose: 'drama-cover',
        success(filePath) {
          const previousCoverMediaId = state.drama?.coverMediaId
          // The picker is open outside `hold`, so a save may have begun or the editor may have
          // ended since.
          if (isCurrent() && core.canChange()) {
            // Noted under the drama's id, an upload that outlives this editor can be found when
            // the drama is opened again, and given to `awaitUpload`.
            void change('upload', () =>
              noteCoverUpload(assetId, uploadWorkCover({ ...drama, filePath, previousCoverMediaId })),
            )
          }
        },
        fail({ errMsg, userMessage }) {
          // A choice that was cancelled, as in "chooseImage:fail cancel", gets no message.
          if (isCurrent() && !/cancel/i.test(errMsg)) core.notify(userMessage || '无法打开相册或相机')
        },
      })
    },
    async draw(): Promise<void> {
      if (!(await canBegin())) return
      const isCurrent = core.capture()
      await hold(() =>
        generate().catch(() => {
          // The error alone doesn't tell whether a request was noted as pending, so the note is
          // looked up.
          if (isCurrent()) core.notify(hasOpenGeneration() ? GENERATION_OPEN : '未开始生成封面，请稍后重试')
        }),
      )
    },
    confirm: () => decide('confirm'),
    discard: () => decide('discard'),
    /** Of an editor that was closed. If it fails, its creator hears of it from there. */
    async awaitUpload(upload: Promise<unknown>): Promise<void> {
      const isCurrent = core.capture()
      // Held until the old upload is over, so `canChange` stays false and no save or second upload
      // begins meanwhile.
      await hold(async () => {
        await upload
        if (isCurrent()) await showLatest()
      })
    },
    /** A cover that was asked for on an earlier visit may be there by now, or still be on its way. */
    async findEarlierCover(): Promise<void> {
      // Skipped when a cover is already awaited, so that the search isn't started again.
      if (!state.isCoverAwaited && hasOpenGeneration()) await drawing.findEarlier()
    },
  }
}
