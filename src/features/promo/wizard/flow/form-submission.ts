/*
 * Checks the open form and sends it, by one path for persons and another for props and scenes.
 * Both run inside send, which marks the form as sending, ties the work to the current draft and
 * remembers a draft that was cut off before anything was ordered. readAgain uses that memory to
 * submit once more. After a wait, the code asks isCurrent before it touches the form, since
 * another draft may be open by then.
 */
import { watch } from 'vue'
import { composePersonDescription } from '../../characters/person-description'
import { encodeUtf8 } from '@/lib/encoding'
import { sha256Hex } from '@/lib/sha256'
import { showToast } from '@/platform/messages'
import { toPromoWorkbenchError } from '../../workbench/workbench-error'
import { checkPromoYearOrEra, type PromoAssetDraft } from '../asset-form/asset-draft'
import type { FlowForm, FormParts, PreparePhoto } from './asset-form'

/**
 * Compared with the string's length: 2000 passes, 2001 is refused.
 */
const MOST = 2000
const UNFINISHED = '人物生成未完成，请重试'
const HISTORY_MISSING = '人物资料暂未准备好，请重试'

interface SubmissionParts extends FormParts {
  form: FlowForm
}

export type FormSubmission = ReturnType<typeof createFormSubmission>

/** Sends what was put into the form: persons to their library, props and scenes to their controller. */
export function createFormSubmission(parts: SubmissionParts, preparePhoto: PreparePhoto) {
  const { core, sheets, facts, persons, objects } = parts
  const { form, sending, captureDraft } = parts.form
  const { flow } = core

  /** What is wrong with the form. Empty when it can be sent. */
  function findProblem(text: string): string {
    // The checks run in order and the first problem wins, so the creator sees one message at a
    // time.
    const { origin, year, era, references, authorized } = form.draft
    const kind = facts.current?.kind
    // A scene has neither year nor era to check.
    const time = kind === 'scene' ? '' : checkPromoYearOrEra(year, era)
    if (time) return time
    // Props and scenes are drawn from the asset's own description, so a blank one can't be mended
    // in the form.
    if (kind !== 'character' && !facts.current?.description.trim()) return '资产介绍缺失，请返回资产页重新读取'
    if (kind === 'character' && (!text || text.length > MOST)) return '请将人物描述调整到 2000 字以内'
    if (text.length > MOST) return '描述最多 2000 字，请调整后重试'
    if (origin === 'photo' && !references.face) return '请先选择照片'
    // Consent is asked only for the photo of a person, not for that of a prop or scene.
    return origin === 'photo' && kind === 'character' && !authorized ? '请先确认肖像授权' : ''
  }

  /** The server knows the photo under its key. It is sent once, however often the form is. */
  async function preparePortrait(requirementId: string) {
    const { sha256, byte_count, content_base64 } = await preparePhoto(form.draft.references.face ?? '')
    // The key comes from the asset and the photo's hash. The same photo for the same asset gives
    // the same key again, while another asset or another photo gives a new one.
    const operation_key = `person-photo-${sha256Hex(encodeUtf8(`${requirementId}|${sha256}`))}`
    return { operation_key, requirement_id: requirementId, sha256, byte_count, content_base64 }
  }

  // Works in a fixed order: history, photo key, comparison with the known order, restart if
  // needed, upload, and only then the order itself.
  async function drawPerson(requirementId: string, isCurrent: () => boolean, signal: AbortSignal): Promise<void> {
    const say = (text: string): void => void (isCurrent() && showToast({ text }))
    // Must come before generationInput is read, as that is what the new input is compared with.
    if (!persons.restored) await persons.prepareHistory()
    if (!persons.restored) return say(HISTORY_MISSING)
    const { description, shared_requirements: shared } = describePerson()
    const known = persons.generationInput
    const portrait = form.draft.origin === 'photo' ? await preparePortrait(requirementId) : undefined
    if (!isCurrent()) return
    // Two missing photos count as the same, since both sides become the empty string. A photo
    // against none counts as different.
    const isSamePhoto = (known?.source_upload ?? '') === (portrait?.operation_key ?? '')
    const isSame = known?.description === description && isSamePhoto
    // Nobody's photo leaves the phone for a person who can't be drawn.
    if (persons.pending && !isSame && !(await persons.restartUnstartedCreation(isCurrent))) return say(UNFINISHED)
    // A photo that the known order already names isn't uploaded again. The signal ends the upload
    // when the creator leaves the draft.
    if (portrait && !isSamePhoto) await flow.workbench?.uploadPhoto({ ...portrait, portrait_authorized: true }, signal)
    if (!isCurrent()) return
    // Read before and after the order. If a run has ended in between, the two differ and no second
    // message is shown here.
    const finished = parts.personRuns.finished()
    const hasBegun = await persons.prepareGenerate(description, portrait?.operation_key, isCurrent, shared)
    if (!hasBegun && finished === parts.personRuns.finished()) say(persons.error || UNFINISHED)
  }

  const describePerson = () => composePersonDescription(facts.current?.description ?? '', form.draft)

  /** What was on its way when the app was left, before anything was ordered. */
  let cutOff: PromoAssetDraft | undefined

  /** Sends the form. Leaving the page ends the waiting: a photo on a dead line must not hold up the next one. */
  async function send(
    act: (isCurrent: () => boolean, givenUp: AbortSignal) => Promise<void>,
    hasOrdered: () => boolean,
  ): Promise<void> {
    // Held on to here, because form.draft may be another one when the work ends.
    const { draft } = form
    const isCurrent = captureDraft()
    const end = sending.begin()
    const upload = new AbortController()
    // Runs synchronously, so the form is free as soon as its draft is no longer current. Otherwise
    // submit would refuse the next draft while the old upload still hangs.
    const stop = watch(
      isCurrent,
      () => {
        upload.abort()
        end()
      },
      { flush: 'sync' },
    )
    try {
      await act(isCurrent, upload.signal)
    } finally {
      // The watcher goes first, so a later change of draft can't abort or end a send that is over.
      stop()
      end()
    }
    // Kept only if the draft was left and nothing had been ordered. After an order, sending the
    // form again could order twice.
    cutOff = isCurrent() || hasOrdered() ? undefined : draft
  }

  async function submitPerson(requirementId: string): Promise<void> {
    if (persons.busy || persons.resuming || persons.restarting || persons.formGenerating) return
    // The outcome of an earlier order is still open, so it is read back instead of placing
    // another.
    if (persons.generationReadback) {
      form.error = ''
      return void (await persons.recoverGeneration())
    }
    form.error = findProblem(describePerson().description)
    if (form.error) return
    await send(
      (isCurrent, givenUp) =>
        drawPerson(requirementId, isCurrent, givenUp).catch((error: unknown) => void (isCurrent() && fail(error))),
      () => persons.pending,
    )
  }

  function fail(error: unknown): void {
    const { kind, message } = toPromoWorkbenchError(error)
    // Only an invalid input can be mended in the form, so only its message is shown there. A
    // refusal of access goes to noteFailure, and the rest gets a passing message.
    form.error = kind === 'invalid' ? message : ''
    if (kind === 'forbidden') parts.noteFailure(error)
    else if (kind !== 'invalid') showToast({ text: UNFINISHED })
  }

  async function submitObject(): Promise<void> {
    const { draft } = form
    // A retry resumes the order that exists. It therefore skips the checks and doesn't prepare the
    // photo again.
    const isRetry = objects.generationPhase(draft) === 'retry'
    const base = facts.current?.description.trim() ?? ''
    const text = facts.current?.kind === 'scene' ? base : composePersonDescription(base, draft).description
    form.error = isRetry ? '' : findProblem(text)
    if (form.error) return
    const drawObject = async (isCurrent: () => boolean): Promise<void> => {
      const input = { draft, current: isCurrent, useOnSuccess: objects.useOnCreate }
      const hasPhoto = !isRetry && draft.origin === 'photo'
      const photo = hasPhoto ? await preparePhoto(draft.references.face ?? '') : undefined
      if (!isCurrent()) return
      const isDone = isRetry
        ? await objects.resumeGeneration(input)
        : await objects.generate(text, { input, ...(photo && { photo }) })
      // The sheet may by now belong to another draft, so it is closed only for the one that was
      // sent.
      if (isDone && isCurrent()) sheets.isFormOpen = false
    }
    await send(
      (isCurrent) =>
        drawObject(isCurrent).catch((error: unknown) => {
          if (isCurrent()) form.error = toPromoWorkbenchError(error).message || '照片上传未完成，请重试'
        }),
      () => objects.pending || objects.generationPhase(draft) !== 'idle',
    )
  }

  return {
    async submit(): Promise<void> {
      const { current } = facts
      // A second tap while the first is being sent does nothing.
      if (!current || sending.isOn()) return
      await (current.kind === 'character' ? submitPerson(current.id) : submitObject())
    },
    /** The form was open when the app was left: goes on with it, or looks how far its picture is. */
    async readAgain(): Promise<void> {
      const { draft } = form
      const { current } = facts
      // Compared by identity: a new draft with the same contents isn't taken for the one that was
      // cut off.
      if (sheets.isFormOpen && current && draft === cutOff && !sending.isOn()) {
        return current.kind === 'character' ? submitPerson(current.id) : submitObject()
      }
      if (!sheets.isFormOpen || objects.generationPhase(draft) !== 'retry') return
      const isCurrent = captureDraft()
      // Closes the sheet only if the picture is done and the same draft is still open.
      if ((await objects.resumeGeneration({ draft, current: isCurrent }, 'read')) && isCurrent()) {
        sheets.isFormOpen = false
      }
    },
  }
}
