/*
 * Opens a picker, has the chosen files checked and answers through the callbacks of the request.
 * pickFrom() handles one source: it weighs the platform and the build setting, then runs
 * chooseImages() with the phone's choosers or with the document picker in place of chooseMedia.
 * chooseImages() stops at a blocked camera, turns whatever a chooser throws into a failure, and
 * passes files on to validatePickedImages(). The document picker answers in JSON through
 * callbacks, which pickFrom() wraps in a promise.
 */
import * as v from 'valibot'
import { promptPermissionSettings } from '@/components/permission/permission-prompts'
import { readBuildSetting } from '@/lib/build-settings'
import { decodeOrNull } from '@/lib/decode'
import { isObjectRecord } from '@/lib/object-record'
import { permissionBlock } from '@/platform/permissions'
import {
  chooseMediaPictures,
  choosePictures,
  openPictureDocuments,
  readPictureFileHead,
  readPictureInfo,
  type ChosenPicture,
  type PictureChoice,
  type PictureDocuments,
} from '@/platform/pictures'
import { readSystemInfo } from '@/platform/system-info'
import { imageMaxBytes, type ImagePurpose } from './image-purposes'
import {
  defaultImagePickerMode,
  resolveAlbumPickerMode,
  resolveImagePickerMode,
  type PickerMode,
  type PictureSource,
} from './picker-modes'
import {
  validatePickedImages,
  type ImagePickFailure,
  type ImagePickRequest,
  type ReadImageHead,
  type ReadImageInfo,
} from './validate-picked-images'

/**
 * A chooser reports a failed pick by rejecting, with any value. Taking the set as a parameter lets
 * pickFrom() swap one chooser and keep the rest of PHONE.
 */
export interface ImageChoosers {
  choose(choice: PictureChoice): Promise<ChosenPicture[]>
  chooseMedia(choice: PictureChoice): Promise<ChosenPicture[]>
  readInfo?: ReadImageInfo
  readHead?: ReadImageHead
}

const PHONE: ImageChoosers = {
  choose: choosePictures,
  chooseMedia: chooseMediaPictures,
  readInfo: readPictureInfo,
  readHead: readPictureFileHead,
}
const CANCELLED: ImagePickFailure = { errMsg: 'chooseImage:fail cancel' }
const NO_CAMERA = '未获得相机权限，请在系统设置中允许后重试。'
const UNAVAILABLE = '暂时无法打开图片选择，请稍后重试或拍照。'

/** Opens a chooser and checks what comes back. Answers through the request; never rejects. */
export async function chooseImages(
  mode: PickerMode,
  request: ImagePickRequest,
  sources: readonly PictureSource[] = ['album', 'camera'],
  platformMode: PickerMode = mode,
  choosers: ImageChoosers = PHONE,
): Promise<void> {
  // Only a single source tells which permission a refusal is about; with both offered, the error
  // is passed on as it is.
  const onlySource = sources.length === 1 ? sources[0] : undefined
  // Looks at platformMode, not mode: on Android the setting can turn mode into "legacy-image"
  // while the platform stays "system-media", and the picture is then still compressed.
  const keepsOriginal = request.purpose === 'promo-local-reference' && platformMode !== 'system-media'
  const quality = keepsOriginal ? 'original' : 'compressed'
  // 2.9 becomes 2, and 0 or -1 becomes 1.
  const choice: PictureChoice = { count: Math.max(1, Math.trunc(request.count)), sources, quality }
  const cameraBlock = mode === 'legacy-image' && onlySource === 'camera' ? permissionBlock('camera') : undefined
  if (cameraBlock) {
    await promptPermissionSettings(cameraBlock, 'camera-photo', request.isCurrent)
    // Whatever the user does in the prompt, this pick ends as cancelled and has to be started
    // again.
    return request.fail(CANCELLED)
  }
  let files: ChosenPicture[]
  try {
    files = await (mode === 'system-media' ? choosers.chooseMedia(choice) : choosers.choose(choice))
  } catch (error) {
    const failure = failureOf(error)
    if (onlySource === 'camera' && isRefusal(failure)) return request.fail({ ...failure, userMessage: NO_CAMERA })
    const mayBeBlocked = mode === 'legacy-image' && onlySource === 'album'
    // Falls back to the original failure when the album isn't the only source or no photo block is
    // found.
    return request.fail((mayBeBlocked && explainPhotoBlock(failure)) || failure)
  }
  await validatePickedImages(files, choosers.readInfo, request, choosers.readHead)
}

/**
 * An object with an errMsg is kept whole, with its other fields. An Error gives its message, and
 * anything else becomes a string.
 */
function failureOf(error: unknown): ImagePickFailure {
  if (isObjectRecord(error) && typeof error.errMsg === 'string') return error as unknown as ImagePickFailure
  return { errMsg: error instanceof Error ? error.message : String(error) }
}

/** Only iPhones tell beforehand what isn't allowed. */
const isRefusal = ({ errMsg }: ImagePickFailure): boolean =>
  /permission|denied|auth.*(deny|reject)|eacces|权限|无权/is.test(errMsg) && !/cancel|取消/i.test(errMsg)

/**
 * Needs both signs, a text that reads like a refusal and a block reported by the phone. Otherwise
 * it gives undefined and the caller keeps its own failure.
 */
function explainPhotoBlock(failure: ImagePickFailure): ImagePickFailure | undefined {
  const block = isRefusal(failure) ? permissionBlock('photo') : undefined
  if (!block) return undefined
  const userMessage =
    block === 'restricted' ? '照片访问受设备限制。' : '请在Tavlo的照片权限中允许访问需要使用的照片，再返回选择。'
  return { errMsg: 'chooseImage:fail photo access', userMessage }
}

/** Lets the user pick from one place. Gives what ends the pick, where the phone keeps files for it. */
export function pickFrom(source: PictureSource, request: ImagePickRequest): PictureDocuments | undefined {
  const setting = readBuildSetting('LUMO_ANDROID_IMAGE_PICKER')
  const platformMode = defaultImagePickerMode(readSystemInfo())
  // The document picker needs a purpose, which sets its byte limit. A request without one takes
  // the ordinary way.
  if (resolveAlbumPickerMode(source, platformMode === 'system-media', setting) !== 'document' || !request.purpose) {
    void chooseImages(resolveImagePickerMode(platformMode, setting), request, [source], platformMode)
    return undefined
  }
  let documents: PictureDocuments | undefined
  const { purpose } = request
  // The count is the one that chooseImages() has already made whole and at least 1.
  const chooseMedia = ({ count }: PictureChoice): Promise<ChosenPicture[]> =>
    new Promise((resolve, reject) => {
      documents = pickImagesWithDocumentPicker(count, purpose, resolve, reject)
    })
  // chooseImages() reaches chooseMedia before its first await, and a promise runs its executor at
  // once, so documents is set before the return below. An await put ahead of the chooser would
  // make this return undefined.
  void chooseImages('system-media', request, ['album'], platformMode, { ...PHONE, chooseMedia })
  return documents
}

/**
 * Keyed by the error that the picker answers. A reason without an entry, such as "cancel", gets no
 * message.
 */
const DOCUMENT_PROBLEMS: Readonly<Record<string, (count: number) => string>> = {
  size: () => '图片文件过大，请压缩后重新选择。',
  type: () => '请选择图片文件。',
  count: (count) => `最多选择 ${count} 张图片。`,
  unavailable: () => UNAVAILABLE,
}

/**
 * A size of the wrong type, such as "5", is dropped without losing the file.
 */
const documentSchema = v.pipe(
  v.object({ tempFilePath: v.string(), size: v.fallback(v.optional(v.number()), undefined) }),
  v.transform(({ tempFilePath, size }): ChosenPicture => ({ path: tempFilePath, size })),
)
/**
 * The error form is tried first, so an answer with both keys counts as an error. One file without
 * a path spoils the whole list.
 */
const documentsSchema = v.pipe(
  v.string(),
  v.parseJson(),
  v.union([v.object({ error: v.string() }), v.object({ files: v.array(documentSchema) })]),
)

/**
 * Returns the handle of the open picker, or undefined after calling fail. The callbacks may run
 * before it returns.
 */
export function pickImagesWithDocumentPicker(
  count: number,
  purpose: ImagePurpose,
  success: (files: ChosenPicture[]) => void,
  fail: (failure: ImagePickFailure) => void,
): PictureDocuments | undefined {
  const open = openPictureDocuments()
  if (!open) {
    fail({ errMsg: 'chooseImage:fail unavailable' })
    return undefined
  }
  try {
    return open({ count, maxBytes: imageMaxBytes(purpose) }, (json) => {
      const result = decodeOrNull(documentsSchema, json)
      if (result && 'files' in result) return success(result.files)
      // An answer that can't be read has no error of its own and counts as invalid_result.
      const reason = result?.error ?? 'invalid_result'
      fail({ errMsg: `chooseImage:fail ${reason}`, userMessage: DOCUMENT_PROBLEMS[reason]?.(count) })
    })
  } catch {
    fail({ errMsg: 'chooseImage:fail unavailable', userMessage: UNAVAILABLE })
    return undefined
  }
}
