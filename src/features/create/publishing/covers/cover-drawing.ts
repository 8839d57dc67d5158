import { tellFailure } from '@/features/account/tell-failure'
import { pause } from '@/lib/pause'
import { titleInMarks } from '@/lib/work-title'
import { awaitPendingCover } from './await-pending-cover'
import type { CoverGenerationFailure } from './cover-failures'
import {
  clearCoverPending,
  saveCoverPending,
  type CoverPendingRecord,
  type CoverPendingRequest,
  type CoverPendingScope,
} from './cover-pending'
import { checkCoverPending } from './cover-recovery'
import { mapCoverGenerationFailure } from './map-cover-generation-failure'

const CHECK_TIMEOUT_MS = 5000
const PAUSES_MS = [0, 1000, 1000]

/** Of a cover whose answer was lost. It is paid for, so nobody is asked to have another one drawn. */
export const COVER_FOUND = '封面结果已更新'
export const coverFoundBefore = (action: string): string => `封面结果已恢复，请核对后再次点击${action}`
export const COVER_UNREADABLE = '暂时无法查看封面结果，请检查网络后再查看'

interface DrawingParts {
  scope(): CoverPendingScope
  /** Of the work. */
  title(): string
  /** The editor is on the screen, and says by itself what has failed. */
  isShown(): boolean
  /** For the same person on the same visit. */
  capture(): () => boolean
  /** Brings what the server has to the page. False when it can't be read. */
  read(): Promise<boolean>
  notify(text: string): void
  /** Told when `read` can't. */
  unreadableText: string
  /** A cover is still being drawn, as far as the page knows. */
  isAwaited(): boolean
  setAwaited(isAwaited: boolean): void
}

type Refusal = { ok: false; status?: number; code?: string; serverCode?: string }

const failureOf = (result: { ok: true } | Refusal): CoverGenerationFailure | undefined =>
  result.ok ? undefined : mapCoverGenerationFailure({ status: result.status, code: result.serverCode ?? result.code })

/** Lets AI draw covers for an editor. Each is asked for once, and found again when its answer was lost. */
export function createCoverDrawing(parts: DrawingParts) {
  const { scope, capture, read, notify, isAwaited, setAwaited } = parts
  /** Grows with every answer about a cover that was being drawn. */
  let answers = 0

  /** For a creator who has left the editor. A lost answer is looked for when they are back. */
  function lossOf(result: { ok: true } | Refusal): string | undefined {
    const failure = failureOf(result)
    return failure?.outcomeUnknown || parts.isShown() ? undefined : failure?.message
  }

  /** `send` calls `note` right before the request leaves, which throws when it can't be noted. */
  async function request<Result extends { ok: true } | Refusal>(
    idempotencyKey: string,
    baselines: Pick<CoverPendingRecord, 'baselineCandidateId' | 'baselineMediaId'>,
    send: (note: (request: CoverPendingRequest) => void) => Promise<Result>,
  ): Promise<{ result: Result; failure: CoverGenerationFailure | undefined }> {
    const own = scope()
    const drawing = send((sent) => saveCoverPending(own, { ...baselines, idempotencyKey, request: sent }))
    void tellFailure(
      titleInMarks(parts.title()),
      drawing.then(lossOf, () => undefined),
    )
    const result = await drawing
    const failure = failureOf(result)
    answers += 1
    setAwaited(false)
    if (!failure?.outcomeUnknown) clearCoverPending(own, idempotencyKey)
    return { result, failure }
  }

  /** Of a cover that has come without its answer. `action` is what its creator wanted to do meanwhile. */
  async function show(action?: string): Promise<void> {
    const isCurrent = capture()
    const isRead = await read()
    if (!isCurrent()) return
    if (!isRead) notify(parts.unreadableText)
    else notify(action ? coverFoundBefore(action) : COVER_FOUND)
  }

  /** After an answer that was lost: the server may be about to finish. Meanwhile the page can be used. */
  async function follow(unknownText: string): Promise<void> {
    const isCurrent = capture()
    let text = unknownText
    for (const pauseMs of PAUSES_MS) {
      await pause(pauseMs)
      if (!isCurrent()) return
      const { state, message } = await checkCoverPending(scope(), CHECK_TIMEOUT_MS)
      if (!isCurrent()) return
      if (state === 'succeeded') return show()
      if (state === 'failed') return notify(message)
      // Another action has found it meanwhile.
      if (state === 'none') return
      text = state === 'processing' ? message : unknownText
    }
    notify(text)
    void findEarlier()
  }

  /** A cover that was asked for earlier may be there by now, or still be on its way. */
  async function findEarlier(): Promise<void> {
    const [isSameVisit, known] = [capture(), answers]
    const isCurrent = (): boolean => isSameVisit() && answers === known
    const { state, message } = await awaitPendingCover(scope(), isCurrent, () => setAwaited(true))
    if (!isCurrent()) return
    const wasAwaited = isAwaited()
    setAwaited(false)
    if (state === 'succeeded') await show()
    // The answer went to the page that had asked for it, and which was left. It may have been a refusal.
    if (state === 'none' && wasAwaited) await read()
    if (state === 'failed') notify(message)
  }

  return { request, follow, findEarlier, show }
}
