/*
 * Carries a content report from the typed words and an optional screenshot to a submitted ticket.
 * The words and the built request are kept per target, while the screenshot, messages and ticket
 * number live in a form that is cleared. Once built, a request stays until the server clearly
 * accepts or refuses it, so a retry repeats the same report. A shared generation counter, raised
 * when the target changes, the session ends or the scope is disposed, voids answers still under
 * way.
 */
import { computed, onScopeDispose, reactive, watch } from 'vue'
import * as v from 'valibot'
import { getConsumerSession } from '@/api/consumer-auth'
import { getAccountState } from '@/features/account/account-state'
import { keptField, partsOf } from '@/features/account/kept-words'
import { tellFailure } from '@/features/account/tell-failure'
import type { ImagePickFailure } from '@/features/images/validate-picked-images'
import { randomHex } from '@/platform/random'
import { buildReportDescription } from './report-description'
import { submitTicket, type SupportTicketRequest } from './support-client'
import { ticketRequestSchema, type ReportSource } from './support-records'
import { uploadTicketScreenshot } from './upload-ticket-screenshot'

export const REPORT_REASONS = ['色情低俗', '违法有害', '骚扰辱骂', '侵犯隐私或权益', '其他'] as const
export const MAX_EXPLANATION_LENGTH = 2000

export interface ReportTarget {
  open: boolean
  source: ReportSource
  conversationId: string
}

const reportSchema = v.object({
  reasonIndex: v.number(),
  explanation: v.string(),
  /** Built once; from then on only this one is sent, again and again if need be. */
  request: v.nullable(ticketRequestSchema),
})
type ReportWords = v.InferOutput<typeof reportSchema>
const NO_WORDS: ReportWords = { reasonIndex: 0, explanation: '', request: null }

const placeOf = ({ source, conversationId }: ReportTarget): string => `${source}:${conversationId}`

const emptyForm = () => ({
  screenshotPath: '',
  mediaId: null as string | null,
  message: '',
  ticketId: '',
  ticketNumber: null as number | null,
})

export interface ContentReportOptions {
  target: () => ReportTarget
  /** The session has ended. */
  close: () => void
  submit?: typeof submitTicket
  upload?: typeof uploadTicketScreenshot
}

/** One report on a conversation or a piece of content, from the form to the ticket. */
export function useContentReport(options: ContentReportOptions) {
  const { target, close, submit = submitTicket, upload = uploadTicketScreenshot } = options
  // The last function picks between two versions of the words: one that already holds a request
  // wins over newer typing, so the text can't drift away from the report being confirmed.
  const words = keptField(
    'report',
    reportSchema,
    NO_WORDS,
    () => placeOf(target()),
    (before, typed) => (before.request ? before : typed),
  )
  const form = reactive({
    ...partsOf(words),
    ...emptyForm(),
    source: target().source,
    isUploading: false,
    isSubmitting: false,
  })
  // Key of the target opened last, such as "comment:r1/c1". Empty matches no target, so the next
  // opening counts as a change.
  let place = ''
  /** Moves when the answers under way no longer matter. */
  let generation = 0

  const isBusy = computed(() => form.isSubmitting || form.isUploading)
  // A pending request locks the form even when nothing is running, because edits would not reach
  // the report that is sent again.
  const isLocked = computed(() => isBusy.value || form.request !== null || form.ticketId !== '')

  function abandonAnswers(): void {
    generation += 1
    form.isUploading = false
    form.isSubmitting = false
  }

  function openTarget(opened: ReportTarget): void {
    // Closing leaves the form and any running submission alone, so opening the same target again
    // can still show the result.
    if (!opened.open) return
    const hasChanged = placeOf(opened) !== place
    place = placeOf(opened)
    if (hasChanged) abandonAnswers()
    // Reopening the same unfinished report keeps its screenshot. The reset doesn't touch the
    // reason, the explanation or the request, as emptyForm has none of them.
    if (hasChanged || form.ticketId || form.request) Object.assign(form, emptyForm(), { source: opened.source })
    if (form.request) form.message = '上次举报的提交结果尚未确认，请重试确认原举报。'
  }

  async function attachScreenshot(path: string): Promise<void> {
    const current = generation
    Object.assign(form, { isUploading: true, message: '', screenshotPath: path, mediaId: null })
    // A path that ends in a slash gives an empty last part, which ?? would let through.
    const name = path.split('/').at(-1) || 'screenshot.jpg'
    // A rejected upload becomes undefined and ends in the general message below, so isUploading is
    // still cleared.
    const result = await upload(path, name).catch(() => undefined)
    if (current !== generation) return
    form.isUploading = false
    if (result?.ok) form.mediaId = result.mediaId
    else form.message = result?.message ?? '截图上传失败，请重新选择或移除截图'
  }

  function explainPickFailure({ errMsg, userMessage }: ImagePickFailure): void {
    if (!errMsg.includes('cancel')) form.message = userMessage || '无法选择截图'
  }

  function removeScreenshot(): void {
    Object.assign(form, { screenshotPath: '', mediaId: null, message: '' })
  }

  function buildRequest(): SupportTicketRequest {
    const { explanation, mediaId } = form
    const { source, conversationId } = target()
    const reason = REPORT_REASONS[form.reasonIndex]
    // The description is built in lines, with the target's id on one of them; a line break in the
    // id would spill into the next.
    if (!conversationId.trim() || /[\r\n]/.test(conversationId)) {
      throw new Error('举报对象尚未就绪，请加载内容后再举报')
    }
    // An index outside the list gives undefined and is refused here.
    if (!reason) throw new Error('请选择举报原因')
    if (!explanation.trim()) throw new Error('请填写举报说明，指出需要核实的内容')
    // Counts UTF-16 units, so an emoji outside the basic plane takes two of the 2000.
    if (explanation.length > MAX_EXPLANATION_LENGTH) throw new Error('举报说明不能超过 2000 字')
    // The key is made here, once per built request. Sending a stored request again skips this
    // method and so repeats the same key.
    return Object.freeze({
      category: 'other',
      description: buildReportDescription({ source, targetId: conversationId, reason, explanation }),
      contact: '',
      mediaId,
      idempotencyKey: `report-${Date.now().toString(36)}-${randomHex(12)}`,
    })
  }

  async function send(): Promise<void> {
    if (isBusy.value || form.ticketId) return
    if (form.screenshotPath && !form.mediaId) {
      form.message ||= '截图尚未上传成功，请重新选择或移除截图'
      return
    }
    form.message = ''
    const current = generation
    try {
      // Anything buildRequest throws is shown as the form's message by the catch below. The
      // account is checked before the request is stored, so a failed check leaves a new report
      // editable.
      const request = form.request ?? buildRequest()
      if (!getAccountState().getAccountId()) throw new Error('登录状态未就绪，请重新登录')
      form.request = request
      const sending = words.beginSending()
      form.isSubmitting = true
      const isShown = (): boolean => current === generation && target().open
      const result = await tellFailure('举报', submit(request), isShown)
      // Nobody has seen this answer, so the same report is offered once more when its target is opened again.
      if (current !== generation) return
      // Success stores the ticket and ends the report. A clear refusal drops the request, so the
      // words can be corrected and a new key made. An unknown outcome keeps it, because the server
      // may already have the report and a retry must be recognisable as the same one.
      if (result.ok) {
        sending.hasArrived()
        Object.assign(form, { ticketId: result.data.ticketId, ticketNumber: result.data.ticketNumber })
      } else if (result.kind !== 'unknown') Object.assign(form, { request: null, message: result.message })
      else form.message = `${result.message}。请重试确认原举报，或在“我的举报”中核对。`
    } catch (error) {
      if (current === generation) {
        form.message = (error instanceof Error && error.message) || '提交结果未知，请重试确认原举报'
      }
    } finally {
      // After a change of generation the flag was already cleared and may belong to a newer
      // submission, so an old one must not touch it.
      if (current === generation) form.isSubmitting = false
    }
  }

  watch(target, openTarget, { immediate: true })
  // What was missing is being written. A picture that failed is still missing, and a report that was sent stays as it is.
  watch(
    () => form.explanation,
    () => {
      if (!form.request && (form.mediaId || !form.screenshotPath)) form.message = ''
    },
  )
  const stopListening = getConsumerSession().subscribe(({ type }) => {
    if (type !== 'session_invalidated') return
    abandonAnswers()
    // Forgetting the place makes the next opening start afresh, even for the same target.
    place = ''
    Object.assign(form, emptyForm())
    close()
  })
  onScopeDispose(() => {
    abandonAnswers()
    stopListening()
  })

  return { form, isBusy, isLocked, attachScreenshot, explainPickFailure, removeScreenshot, send }
}
