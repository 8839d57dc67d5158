/*
 * Runs the page on which an invitee picks a photo or a voice and sends it. load reads the link,
 * brings back a picked file and fetches the invitation; submit passes the selection to send, which
 * goes on to handOver after a success and to explain after a failure. The page shows state, while
 * link, submission and invitation stay inside and are renewed by load. The loads counter drops
 * answers that belong to an older load, and keeping makes a deletion wait for writes begun before
 * it.
 */
import { shallowReactive } from 'vue'
import { readSessionOwner } from '@/features/account/session-currency'
import { tellFailure } from '@/features/account/tell-failure'
import { useVisitor } from '@/features/account/use-visitor'
import { useImagePicker } from '@/features/images/use-image-picker'
import { chineseTextOr } from '@/lib/chinese-text'
import { pause } from '@/lib/pause'
import { titleInMarks } from '@/lib/work-title'
import { anyFileChooser } from '@/platform/choose-file'
import { readNetworkType } from '@/platform/network'
import { goUp, onLoad, onUnload, usePage, usePageWays } from '@/platform/page-host'
import {
  CAST_ACCEPT_PAGE,
  castLinkQuery,
  readCastLink,
  UNREAD_WORK,
  workOf,
  type CastLink,
  type CastStatus,
} from '../cast-link'
import type { CastInvitationDetail } from '../invitation-detail'
import { fetchCastInvitation } from '../invitations'
import { findLostMaterial } from './lost-upload'
import {
  bindCastMaterialUpload,
  castSubmissionHandoff,
  checkCastMaterialSelection,
  createCastMaterialSubmission,
  isCastSubmissionBound,
  MATERIAL_RECEIVED,
  SAMPLE_SENDS_NOTHING,
  type CastMaterialSelection,
  type CastMaterialSubmission,
} from './submission'
import { forgetUnsentMaterial, keepUnsentMaterial, readUnsentMaterial } from './unsent-material'
import { uploadCastMaterial, type CastMaterialUploadResult, type CastUploadFailure } from './upload-material'
import { SAMPLE_UPLOAD_TEXTS, UPLOAD_TEXTS } from './upload-texts'

const NAMES_WAIT_MS = 1500

const NO_INVITATION = '缺少参演邀请标识'
const NO_CAPABILITY = '缺少参演授权凭据'
const LOOK_AGAIN = '素材已上传，请回查提交结果'
const UNKNOWN = '素材上传结果未知，请检查网络后重新提交'
/**
 * Closing a picker is no fault and gets no notice. It is known by the word cancel in the error's
 * text, in upper or lower case.
 */
const isCancelled = (error: unknown): boolean => /cancel/i.test(error instanceof Error ? error.message : String(error))

/** The page on which an invitee sends a photo or a voice for their role. Call it in the page's setup. */
export function useCastUploadPage() {
  const page = usePage()
  const ways = usePageWays()
  const picker = useImagePicker()
  const state = shallowReactive({
    context: UPLOAD_TEXTS,
    work: UNREAD_WORK,
    notice: null as CastStatus | null,
    reuploadReason: '',
    selection: null as Extract<CastMaterialSelection, { ok: true }> | null,
    isLoading: true,
    isUploading: false,
    canSubmit: false,
  })
  let link: CastLink = readCastLink(page.options)
  let submission: CastMaterialSubmission | undefined
  /** What the server had before the next file is sent; not known as long as it wasn't read. */
  let invitation: CastInvitationDetail | undefined
  // Number of the latest load. Whoever waits compares it afterwards: once it is 2, an answer for
  // load 1 is dropped.
  let loads = 0
  // Pending writes of the picked file. A deletion waits for them; otherwise a slow write could put
  // the file back after it was deleted.
  let keeping = Promise.resolve()

  const forgetKept = (): void => void keeping.then(forgetUnsentMaterial)
  const tell = (text: string, kind: CastStatus['kind'] = 'warning'): void => void (state.notice = { text, kind })

  async function load(): Promise<void> {
    const own = (loads += 1)
    link = readCastLink(page.options)
    const { invitationId, capability, role, isSample } = link
    // After a failed upload the file is picked already.
    const hasSent = castSubmissionHandoff.read() !== null
    // hasSent has to be read before this, as clearing makes read() give null.
    castSubmissionHandoff.clear()
    state.isLoading = true
    // After a successful upload the page starts with no file. Otherwise one still in state goes
    // before the kept copy, so a retry doesn't lose the latest choice.
    const selection = hasSent || isSample ? null : (state.selection ?? (await readUnsentMaterial(invitationId)))
    if (own !== loads) return
    // Dropped before the early returns below, so submit can't go on with the record of an earlier
    // load.
    submission = invitation = undefined
    const known = { workTitle: state.work.title, roleName: role || UPLOAD_TEXTS.roleName }
    const context = isSample ? SAMPLE_UPLOAD_TEXTS : { ...UPLOAD_TEXTS, ...known }
    // A file that is still there can be sent even if the invitation can't be read: the upload
    // needs only the link.
    const blank = { notice: null, reuploadReason: '', isUploading: false, canSubmit: selection !== null }
    Object.assign(state, { ...blank, selection, context, isLoading: false })
    if (!invitationId && !isSample) return tell(NO_INVITATION)
    submission = createCastMaterialSubmission({ invitationId, roleName: role, visualSeed: isSample })
    // The sample has its record by now, so submit gets past the check for one and gives the
    // sample's own refusal.
    if (isSample) return
    if (!capability.trim()) return tell(NO_CAPABILITY)
    state.isLoading = true
    const result = await fetchCastInvitation({ invitationId, capability })
    if (own !== loads) return
    state.isLoading = false
    if (result.ok) show(result.data.invitation)
    else tell(chineseTextOr(result.message, '暂时无法读取邀请，请重新读取'))
  }

  function nameWork(read: CastInvitationDetail): void {
    // A guest was refused what names somebody. It is read once they are known.
    if (read.state === 'account_mismatch') return
    // Set only after the check for account_mismatch. A refused guest leaves it undefined, which is
    // why readNames and the visitor's read ask again.
    invitation = read
    state.work = workOf(read)
    // An empty name leaves the one from the link, or the default, in place.
    const roleName = read.roleName || state.context.roleName
    state.context = { ...state.context, workTitle: state.work.title, roleName }
  }

  /** The invitation may not have been read before its material was sent: a guest became known, or the connection was bad. */
  async function readNames(): Promise<void> {
    // Takes the current number without raising it, so a load that begins meanwhile wins over this
    // answer.
    const own = loads
    const result = invitation ? undefined : await fetchCastInvitation(link)
    if (own === loads && result?.ok) nameWork(result.data.invitation)
  }

  function show(read: CastInvitationDetail): void {
    nameWork(read)
    // After a lost answer, or when a browser has loaded the page again, this tells that the upload arrived.
    if (read.creatorReviewState === 'pending' && read.mediaId) tell(MATERIAL_RECEIVED, 'info')
    if (read.creatorReviewState !== 'reupload_requested') return
    if (read.reviewReason) state.reuploadReason = read.reviewReason
    else tell('作者要求重新上传素材')
  }

  // A choice that is refused also drops the one before it. A choice that comes back while an
  // upload is running is stored, but canSubmit stays false.
  function select(kind: 'photo' | 'voice', path: string): void {
    const selection = checkCastMaterialSelection(kind, path)
    state.selection = selection.ok ? selection : null
    state.canSubmit = selection.ok && !state.isUploading
    if (!selection.ok) return tell(selection.message, 'fault')
    // Not awaited: the file can be sent from its own path while the copy is still being written.
    keeping = keeping.then(() => keepUnsentMaterial(link.invitationId, selection))
    tell(kind === 'photo' ? '已选择照片，可提交' : '已选择语音，可提交', 'info')
  }

  function selectPhoto(): void {
    if (state.isUploading) return
    picker.chooseUploadImage({
      purpose: 'cast-photo',
      success: (path) => select('photo', path),
      fail({ errMsg, userMessage }) {
        if (!isCancelled(errMsg)) tell(userMessage || '无法打开相册或相机', 'fault')
      },
    })
  }

  async function selectVoice(): Promise<void> {
    if (state.isUploading) return
    const choose = anyFileChooser()
    if (!choose) return tell('当前平台不支持选择语音文件，可先上传照片', 'fault')
    try {
      select('voice', await choose())
    } catch (error) {
      if (!isCancelled(error)) tell('无法选择语音文件', 'fault')
    }
  }

  async function submit(): Promise<void> {
    const { selection, isUploading, canSubmit } = state
    if (!canSubmit || isUploading) return
    if (!submission) return tell(NO_INVITATION)
    if (link.isSample) return tell(SAMPLE_SENDS_NOTHING)
    if (!selection) return tell('请先选择照片或语音素材')
    const { invitationId, capability } = link
    if (!capability.trim()) return tell(NO_CAPABILITY)
    // Both are set before the first await, so a second tap stops at the check above.
    Object.assign(state, { isUploading: true, canSubmit: false })
    tell('正在上传素材…', 'info')
    // send gives the notice's text when the upload failed and undefined otherwise.
    const sending = send(submission, { invitationId, capability, filePath: selection.filePath })
    await tellFailure(titleInMarks(state.work.title), sending, () => true)
    state.isUploading = false
    // Asks only if the invitation is still unread, for instance because the wait in send ran out.
    void readNames()
  }

  /** Gives what went wrong, if anything did. */
  async function send(
    begun: CastMaterialSubmission,
    material: Parameters<typeof uploadCastMaterial>[0],
  ): Promise<string | undefined> {
    // Read before the upload begins. If there was no network then, explain doesn't ask the server
    // whether the file arrived.
    const isOffline = (await readNetworkType()) === 'none'
    const result = await uploadCastMaterial(material)
    if (!result.ok) {
      await explain(result, isOffline)
      return state.notice?.text
    }
    // They go along to the next page, which doesn't wait long for them.
    await Promise.race([readNames(), pause(NAMES_WAIT_MS)])
    // The title is taken from state.work now; names that come after the wait miss the handover.
    await handOver(begun, result.data)
    return undefined
  }

  /** The same file may be sent again: the server knows it. */
  async function explain(failure: CastUploadFailure, isOffline: boolean): Promise<void> {
    // invitation must still be what was read before this upload, since arrival shows in a changed
    // mediaId: from m1 to m2 the file has arrived, from m1 to m1 it is missing.
    const lost = isOffline ? undefined : await findLostMaterial(link, invitation, failure)
    // Replaced only after the comparison, so the next attempt is held against what the server has
    // now.
    if (lost?.now) invitation = lost.now
    // UNKNOWN is kept for failures without a status. With one the server did answer, and the
    // failure's own message is shown.
    if (lost?.state === 'arrived') {
      forgetKept()
      tell(LOOK_AGAIN)
    } else if (lost?.state === 'unknown' && !failure.status) tell(UNKNOWN)
    else tell(chineseTextOr(failure.message, '素材上传结果无效'), failure.isFileRefused ? 'fault' : 'warning')
    state.canSubmit = true
  }

  async function handOver(sent: CastMaterialSubmission, answer: CastMaterialUploadResult): Promise<void> {
    const binding = bindCastMaterialUpload(sent, answer)
    // Stored even when refused, so another attempt goes on with the same castSubmissionId.
    submission = binding.submission
    if (!binding.ok || !isCastSubmissionBound(submission)) {
      state.canSubmit = true
      return tell(binding.ok ? LOOK_AGAIN : binding.message)
    }
    const { mediaId, componentId: transportAssetId } = answer
    const { invitationId, roleName, castSubmissionId } = submission
    const { title: workTitle } = state.work
    // Has to be written before the result page opens, which reads it on load and would otherwise
    // show a doubt.
    castSubmissionHandoff.write({ invitationId, mediaId, transportAssetId, roleName, castSubmissionId, workTitle })
    forgetKept()
    // The material just sent becomes the state to compare with. Without this, a later upload with
    // a lost answer would find this mediaId changed and take it for an arrival.
    if (invitation) invitation = { ...invitation, mediaId }
    state.reuploadReason = ''
    tell(MATERIAL_RECEIVED, 'info')
    const outcome = await ways.open('/pages/cast/cast-complete', { outcome: 'bound', mediaId, role: roleName })
    if (!outcome.ok && outcome.reason === 'failed') tell('素材已上传，结果页跳转失败，请回查')
  }

  useVisitor({
    // The link alone opens the invitation. Its answer may have been given up.
    read: () => void (invitation || state.isUploading || load()),
    forget() {
      // Till now it spoke of the file.
      if (state.selection) state.notice = null
      // The file goes from the state and from storage alike, so the next load doesn't bring it
      // back.
      Object.assign(state, { selection: null, canSubmit: false })
      forgetKept()
    },
  })
  onLoad(load)
  onUnload(forgetKept)

  return {
    state,
    picker,
    selectPhoto,
    selectVoice,
    submit,
    async retry(): Promise<void> {
      // A load during an upload would reset isUploading and replace the record that is being sent.
      if (!state.isLoading && !state.isUploading) await load()
    },
    async leave(): Promise<void> {
      // A guest goes back to the invitation itself and takes the link along, as that is what opens
      // it.
      if (readSessionOwner()) await goUp('/pages/me/my-cast-roles')
      else await goUp(CAST_ACCEPT_PAGE, castLinkQuery(link))
    },
  }
}
