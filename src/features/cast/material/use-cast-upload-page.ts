import { shallowReactive } from 'vue'
import { useImagePicker } from '@/features/images/use-image-picker'
import { chineseTextOr } from '@/lib/chinese-text'
import { anyFileChooser } from '@/platform/choose-file'
import { goBack, onLoad, openPage, usePage } from '@/platform/page-host'
import { readCastLink, UNREAD_WORK, workOf, type CastLink, type CastStatus } from '../cast-link'
import type { CastInvitationDetail } from '../invitation-detail'
import { fetchCastInvitation } from '../invitations'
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
import { uploadCastMaterial, type CastMaterialUploadResult, type CastUploadFailure } from './upload-material'
import { SAMPLE_UPLOAD_TEXTS, UPLOAD_TEXTS } from './upload-texts'

const NO_CAPABILITY = '缺少参演授权凭据'
const LOOK_AGAIN = '素材已上传，请回查提交结果'
const isCancelled = (error: unknown): boolean => /cancel/i.test(error instanceof Error ? error.message : String(error))

/** A refusal is certain. After anything else the server may have the file. */
const mayHaveArrived = ({ status = 0, blocked }: CastUploadFailure): boolean =>
  !blocked && (status < 400 || status >= 500)

/** The page on which an invitee sends a photo or a voice for their role. Call it in the page's setup. */
export function useCastUploadPage() {
  const page = usePage()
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

  const tell = (text: string, kind: CastStatus['kind']): void => void (state.notice = { text, kind })

  async function load(): Promise<void> {
    link = readCastLink(page.options)
    const { invitationId, capability, role, isSample } = link
    castSubmissionHandoff.clear()
    submission = invitation = undefined
    const context = isSample ? SAMPLE_UPLOAD_TEXTS : { ...UPLOAD_TEXTS, roleName: role || UPLOAD_TEXTS.roleName }
    const blank = { notice: null, reuploadReason: '', selection: null, isUploading: false, canSubmit: false }
    Object.assign(state, { ...blank, context, isLoading: false })
    if (!invitationId && !isSample) return tell('缺少参演邀请标识', 'danger')
    submission = createCastMaterialSubmission({ invitationId, roleName: role, visualSeed: isSample })
    if (isSample) return
    if (!capability.trim()) return tell(NO_CAPABILITY, 'danger')
    state.isLoading = true
    const result = await fetchCastInvitation({ invitationId, capability })
    state.isLoading = false
    if (result.ok) show(result.data.invitation)
    else tell(chineseTextOr(result.message, '暂时无法读取邀请，请重新读取'), 'warning')
  }

  function show(read: CastInvitationDetail): void {
    invitation = read
    state.work = workOf(read)
    const roleName = read.roleName || state.context.roleName
    state.context = { ...state.context, workTitle: state.work.title, roleName }
    if (read.creatorReviewState !== 'reupload_requested') return
    state.reuploadReason = read.reviewReason || '作者要求重新上传素材'
    tell('作者要求重新上传素材', 'warning')
  }

  function select(kind: 'photo' | 'voice', path: string): void {
    const selection = checkCastMaterialSelection(kind, path)
    state.selection = selection.ok ? selection : null
    state.canSubmit = selection.ok && !state.isUploading
    if (!selection.ok) return tell(selection.message, 'danger')
    tell(kind === 'photo' ? '已选择照片，可提交' : '已选择语音，可提交', 'info')
  }

  function selectPhoto(): void {
    if (state.isUploading) return
    picker.chooseUploadImage({
      purpose: 'cast-photo',
      success: (path) => select('photo', path),
      fail({ errMsg, userMessage }) {
        if (!isCancelled(errMsg)) tell(userMessage || '无法打开相册或相机', 'danger')
      },
    })
  }

  async function selectVoice(): Promise<void> {
    if (state.isUploading) return
    const choose = anyFileChooser()
    if (!choose) return tell('当前平台不支持选择语音文件，可先上传照片', 'warning')
    try {
      select('voice', await choose())
    } catch (error) {
      if (!isCancelled(error)) tell('无法选择语音文件', 'danger')
    }
  }

  async function submit(): Promise<void> {
    const { selection, isUploading, canSubmit } = state
    if (!submission || !canSubmit || isUploading) return
    if (link.isSample) return tell(SAMPLE_SENDS_NOTHING, 'danger')
    if (!selection) return tell('请先选择照片或语音素材', 'danger')
    Object.assign(state, { isUploading: true, canSubmit: false })
    tell('正在上传素材…', 'info')
    const { invitationId, capability } = link
    const result = await uploadCastMaterial({ invitationId, capability, filePath: selection.filePath })
    if (result.ok) await handOver(submission, result.data)
    else await explain(result)
    state.isUploading = false
  }

  /** The same file may be sent again: the server knows it. */
  async function explain(failure: CastUploadFailure): Promise<void> {
    const isThere = mayHaveArrived(failure) && (await hasNewMaterial())
    if (isThere) tell(LOOK_AGAIN, 'warning')
    else tell(chineseTextOr(failure.message, '素材上传结果无效'), failure.blocked ? 'warning' : 'danger')
    state.canSubmit = true
  }

  async function hasNewMaterial(): Promise<boolean> {
    const before = invitation
    const { invitationId, capability } = link
    const result = before && (await fetchCastInvitation({ invitationId, capability }))
    if (!result?.ok || !result.data.invitation.mediaId) return false
    return result.data.invitation.mediaId !== before?.mediaId
  }

  async function handOver(sent: CastMaterialSubmission, answer: CastMaterialUploadResult): Promise<void> {
    const binding = bindCastMaterialUpload(sent, answer)
    submission = binding.submission
    if (!binding.ok || !isCastSubmissionBound(submission)) {
      state.canSubmit = true
      return binding.ok ? tell(LOOK_AGAIN, 'warning') : tell(binding.message, 'danger')
    }
    const { mediaId, componentId: transportAssetId } = answer
    const { roleName, castSubmissionId } = submission
    castSubmissionHandoff.write({ mediaId, transportAssetId, roleName, castSubmissionId })
    if (invitation) invitation = { ...invitation, mediaId }
    state.reuploadReason = ''
    tell(MATERIAL_RECEIVED, 'info')
    const outcome = await openPage('/pages/cast/cast-complete', { outcome: 'bound', mediaId, role: roleName })
    if (!outcome.ok && outcome.reason === 'failed') tell('素材已上传，结果页跳转失败，请回查', 'warning')
  }

  onLoad(load)

  return {
    state,
    picker,
    selectPhoto,
    selectVoice,
    submit,
    async retry(): Promise<void> {
      if (!state.isLoading && !state.isUploading) await load()
    },
    async leave(): Promise<void> {
      const outcome = await goBack()
      if (!outcome.ok && outcome.reason === 'failed') await openPage('/pages/me/my-cast-roles')
    },
  }
}
