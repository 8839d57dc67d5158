/*
 * Sends the file for an invitation and turns whatever comes back into a decoded result or a
 * CastUploadFailure. uploadCastMaterial checks its input, uploads with the capability as a form
 * field and gives status and body to readAnswer, which decodes a success and leaves an error
 * status to refusal. A transfer that throws becomes a failure as well, so callers look at ok
 * instead of catching. The flags and the status of a failure tell them whether another file is
 * needed and whether the server answered at all.
 */
import * as v from 'valibot'
import { apiBaseUrl } from '@/api/service-runtime'
import { guardedUploadFile } from '@/api/uploads/guarded-transfer'
import { chineseTextOr } from '@/lib/chinese-text'
import { lenientOrNull, nonEmpty } from '@/lib/decode'
import { isObjectRecord } from '@/lib/object-record'
import { parseJson } from '@/lib/parse-json'

const NOT_AN_OBJECT = 'cast_material_upload_decode_failed'
/**
 * The same text serves a value that isn't a string and an empty one, so both count as missing.
 */
const required = (field: string) => {
  const missing = `cast_material_upload_missing_${field}`
  return v.pipe(v.string(missing), v.minLength(1, missing))
}

/** The fields are checked in this order; the first that is missing names the failure. */
const uploadResultSchema = v.object(
  {
    mediaId: required('mediaId'),
    invitationId: required('invitationId'),
    componentId: required('componentId'),
    revision: v.fallback(v.number(), 0),
    etag: lenientOrNull(nonEmpty),
    creatorReviewState: v.fallback(nonEmpty, 'pending'),
  },
  // A field that is left out is reported here, too.
  ({ path }) => (path?.[0] ? `cast_material_upload_missing_${String(path[0].key)}` : NOT_AN_OBJECT),
)
export type CastMaterialUploadResult = v.InferOutput<typeof uploadResultSchema>

export interface CastUploadFailure {
  ok: false
  message: string
  /** The server can't keep any material at present. */
  blocked: boolean
  /** The file can't be taken as it is: another one has to be chosen. */
  isFileRefused: boolean
  /**
   * Absent when there was no answer: the input was refused here, or the transfer threw.
   */
  status?: number
  serverCode?: string
}

const NO_STORE = '素材存储当前不可用（服务端未就绪）'

/**
 * Faults that another file can cure. The table feeds the messages below and also decides
 * isFileRefused, so a code added here changes both.
 */
const FILE_FAULTS: Readonly<Record<string, string>> = {
  cast_reupload_same_material: '作者要求重新上传，请更换素材后再提交',
  media_unsupported: '仅支持 JPG/PNG/WebP 照片或语音片段',
  media_too_large: '素材超出大小限制（照片 10MB / 语音 20MB）',
  image_too_large: '照片超出大小限制（10MB）',
  image_too_small: '参演照片尺寸不符合要求：至少需要 64×64px，请重新选择更清晰的图片',
  invalid_image: '照片内容无法识别',
  unsupported_image_type: '仅支持 JPG/PNG/WebP 照片',
}

export const CAST_MATERIAL_ERROR_MESSAGES: Readonly<Record<string, string>> = {
  ...FILE_FAULTS,
  capability_missing: '缺少参演邀请授权凭据',
  capability_invalid: '邀请凭据无效，请通过原邀请链接进入',
  capability_expired: '参演邀请已过期',
  capability_revoked: '参演邀请已撤销',
  cast_consent_required: '需要先接受参演邀请与肖像授权',
  cast_review_final: '该参演已由作者完成审核，不能再上传素材',
  object_store_unavailable: NO_STORE,
  media_persistence_failed: '素材保存失败，请稍后重试',
}

const failure = (message: string, more: Partial<CastUploadFailure> = {}): CastUploadFailure => ({
  ok: false,
  message,
  blocked: false,
  isFileRefused: false,
  ...more,
})

export interface CastMaterialUpload {
  invitationId: string
  capability: string
  filePath: string
}

/** The capability is all that the server asks for: the holder of the link may send, without an account. */
export async function uploadCastMaterial({
  invitationId,
  capability,
  filePath,
}: CastMaterialUpload): Promise<{ ok: true; data: CastMaterialUploadResult } | CastUploadFailure> {
  if (!invitationId.trim() || !capability.trim()) return failure('缺少参演邀请信息')
  if (!filePath.trim()) return failure('未选择有效素材文件')
  const path = `/api/v1/cast-invitations/${encodeURIComponent(invitationId)}/materials`
  try {
    // The path begins with a slash, so one at the end of the base is dropped.
    const url = apiBaseUrl().replace(/\/$/, '') + path
    const { status, body } = await guardedUploadFile({ url, filePath, name: 'file', formData: { capability } })
    return readAnswer(status, body)
  } catch {
    return failure('素材上传失败，请检查网络')
  }
}

function readAnswer(status: number, body: string): { ok: true; data: CastMaterialUploadResult } | CastUploadFailure {
  // An empty body is read as an empty object. An error status without a body thus still reaches
  // refusal, while a success without one fails in the schema, as data is undefined.
  const answer = parseJson(body || '{}')
  if (answer === undefined || answer === null) return failure('素材上传结果无效', { status })
  const { data, error } = isObjectRecord(answer) ? answer : {}
  if (status < 200 || status > 299) return refusal(status, isObjectRecord(error) ? error : {})
  const result = v.safeParse(uploadResultSchema, data, { abortEarly: true })
  return result.success ? { ok: true, data: result.output } : failure(result.issues[0].message, { status })
}

/**
 * The text is chosen in order: the known message for the code, NO_STORE when blocked, then the
 * server's message or else own. A 503 without a code gives NO_STORE; a 413 without one sets
 * isFileRefused and has 素材超出大小限制 to fall back on.
 */
function refusal(status: number, { code, message }: Record<string, unknown>): CastUploadFailure {
  const serverCode = typeof code === 'string' && code ? code : undefined
  // hasOwn keeps a code such as toString from matching an inherited property.
  const known = serverCode && Object.hasOwn(CAST_MATERIAL_ERROR_MESSAGES, serverCode)
  const blocked = status === 503 || serverCode === 'object_store_unavailable'
  const isTooLarge = status === 413
  const isFileRefused = isTooLarge || (serverCode !== undefined && Object.hasOwn(FILE_FAULTS, serverCode))
  const own = isTooLarge ? '素材超出大小限制' : `素材上传失败（HTTP ${status}）`
  const text = known ? CAST_MATERIAL_ERROR_MESSAGES[serverCode] : blocked ? NO_STORE : chineseTextOr(message, own)
  return failure(text ?? own, { blocked, isFileRefused, status, ...(serverCode && { serverCode }) })
}
