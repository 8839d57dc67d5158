/*
 * Holds the state of the feedback form and sends it as a ticket. Category, description, contact
 * and the open request are kept words, which outlive the page and are shared by forms that are
 * open together; screenshot, message and progress belong to one form. `submit` checks the words,
 * freezes them in `form.request` under an idempotency key, and repeats that request until the
 * answer is definite. After a success it issues a receipt, gives up the kept words, and calls
 * `filed` if the visit is still the same.
 */
import { computed, reactive, watch } from 'vue'
import * as v from 'valibot'
import { getAccountState } from '@/features/account/account-state'
import { createReceiptSlot } from '@/features/account/receipt-slot'
import { usePageVisit } from '@/features/account/page-visit'
import { readSessionOwner } from '@/features/account/session-currency'
import { keptField, partsOf } from '@/features/account/kept-words'
import { tellFailure } from '@/features/account/tell-failure'
import type { ImagePickFailure } from '@/features/images/validate-picked-images'
import { codePointLength } from '@/lib/code-points'
import { randomBase36 } from '@/platform/random'
import { submitTicket, SUPPORT_TICKET_TEXT_LIMIT } from '../support-client'
import { TICKET_CATEGORY_ORDER, ticketRequestSchema } from '../support-records'
import { uploadTicketScreenshot } from '../upload-ticket-screenshot'

/** Lets the page behind the form say once that a ticket was filed. */
export const feedbackReceipts = createReceiptSlot<{ ticketId: string }>({
  prefix: 'support-feedback-',
  // A receipt needs both a session owner and an account id. If either is missing, there is no
  // owner to issue it for.
  readOwner: () => (readSessionOwner() && getAccountState().getAccountId()) || '',
})

/**
 * Copied wherever it is used, because `explainPickFailure` writes into `form.screenshot` in place.
 * A shared object would carry one form's failure into the next.
 */
const NO_SCREENSHOT = { path: '', mediaId: null as string | null, status: 'idle', message: '' } as {
  path: string
  mediaId: string | null
  status: 'idle' | 'uploading' | 'done' | 'failed'
  message: string
}

const feedbackSchema = v.object({
  categoryIndex: v.number(),
  description: v.string(),
  contact: v.string(),
  /** Sent, and not answered yet. Also after the app was closed, the same ticket is sent again. */
  request: v.nullable(ticketRequestSchema),
})
type FeedbackWords = v.InferOutput<typeof feedbackSchema>
const NO_WORDS: FeedbackWords = { categoryIndex: 0, description: '', contact: '', request: null }

/** Why words that were taken up again, or sent from another page, can't be changed. */
const messageFor = ({ request }: FeedbackWords): string => (request ? '工单提交结果未知，请重试' : '')

/**
 * What somebody tells the support. From the first try on one and the same ticket is sent, until the server has taken or refused it.
 */
export function useFeedbackForm(filed: (receipt: { ticketId: string; receiptKey: string }) => void) {
  const words = keptField('feedback', feedbackSchema, NO_WORDS)
  // A function, so that a reset gets a fresh screenshot object and a message that fits the words
  // as they are then.
  const ownForm = () => ({
    screenshot: { ...NO_SCREENSHOT },
    message: messageFor(words.value),
    isSubmitting: false,
    ticketId: '',
  })
  const form = reactive({ ...partsOf(words), ...ownForm() })
  // Another form can set or clear the shared request. Running in sync keeps the message in step
  // with the lock. While this form submits it is left alone, for `submit` sets the message itself.
  watch(
    () => form.request,
    () => void (form.isSubmitting || (form.message = messageFor(words.value))),
    { flush: 'sync' },
  )
  const visit = usePageVisit(() => Object.assign(form, ownForm()))
  // `ticketId` keeps a filed form locked after its request has been cleared.
  const isLocked = computed(() => form.isSubmitting || form.request !== null || form.ticketId !== '')

  // The path tells uploads apart. If A is still uploading when B is chosen, A's late result finds
  // B's path in the form and is dropped.
  async function attachScreenshot(path: string): Promise<void> {
    const filename = path.split('/').at(-1) || 'screenshot.jpg'
    const own = { ...NO_SCREENSHOT, path, status: 'uploading' as const }
    form.screenshot = own
    const upload = await uploadTicketScreenshot(path, filename)
    // Another one was chosen, or somebody has removed it.
    if (form.screenshot.path !== path || form.screenshot.status !== 'uploading') return
    form.screenshot = upload.ok
      ? { path, mediaId: upload.mediaId, status: 'done', message: '' }
      : { path, mediaId: null, status: 'failed', message: upload.message }
  }

  // Cancelling leaves an earlier screenshot as it was. After a real failure the path stays too, so
  // `check` holds up a form that already had a picture, but not one without.
  function explainPickFailure({ errMsg, userMessage }: ImagePickFailure): void {
    if (/cancel/i.test(errMsg)) return
    Object.assign(form.screenshot, { status: 'failed', message: userMessage || '无法打开相册或相机' })
  }

  // Gives the first problem, or an empty string when the form can be sent. Length is counted in
  // code points of the trimmed text, as `submitTicket` does.
  function check(): string {
    const { screenshot, description, contact } = form
    if (screenshot.path && screenshot.status !== 'done') return '截图尚未上传成功，请重新选择截图'
    if (!description.trim()) return '请填写问题描述'
    if (codePointLength(description.trim()) > SUPPORT_TICKET_TEXT_LIMIT) return '问题描述不能超过 500 字'
    return contact.trim() ? '' : '请填写联系方式'
  }

  async function submit(): Promise<void> {
    if (form.isSubmitting || form.ticketId) return
    // An open request was checked when it was built, so it goes out again unchecked and unchanged.
    form.message = form.request ? '' : check()
    if (form.message) return
    // Set before the request is, or the watcher would at once report an unknown result for a
    // ticket just being sent.
    form.isSubmitting = true
    // `??=` keeps an open request with its key, by which the server can tell a repeat from a
    // second ticket. A category index outside the list falls back to "creation".
    form.request ??= {
      category: TICKET_CATEGORY_ORDER[form.categoryIndex] ?? 'creation',
      description: form.description,
      contact: form.contact,
      mediaId: form.screenshot.mediaId,
      idempotencyKey: `ticket-${Date.now().toString(36)}-${randomBase36(8)}`,
    }
    const isSameOwner = visit.capture()
    const owner = readSessionOwner()
    const sending = words.beginSending()
    const result = await tellFailure('意见反馈', submitTicket(form.request), () => true)
    // After a change of account the form belongs to somebody else, so this answer may not touch
    // it.
    if (owner !== readSessionOwner()) return
    form.isSubmitting = false
    if (!result.ok) {
      // An unknown outcome keeps the request and with it the lock. Clearing it runs the watcher,
      // which empties the message, so the failure text has to be set afterwards.
      if (result.kind !== 'unknown') form.request = null
      form.message = result.message
      return
    }
    const { ticketId } = result.data
    const receiptKey = feedbackReceipts.issue({ ticketId })
    if (!receiptKey) {
      form.message = '工单回执无效，请在我的反馈中确认提交结果'
      return
    }
    // Comes before `hasArrived`, which clears the request: between the two the form would
    // otherwise be open for changes.
    form.ticketId = ticketId
    form.screenshot = { ...NO_SCREENSHOT }
    sending.hasArrived()
    // People who have left the page aren't called back: the form says it when they return.
    if (isSameOwner()) filed({ ticketId, receiptKey })
  }

  return {
    form,
    isLocked,
    attachScreenshot,
    explainPickFailure,
    submit,
    // Also gives up an upload under way, since its path no longer matches when it ends.
    removeScreenshot: (): void => void (form.screenshot = { ...NO_SCREENSHOT }),
  }
}
