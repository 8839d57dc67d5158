import { settleWithin } from '@/lib/settle-within'
import { formatMegabytes, rulesFor, type ImagePurpose } from './image-purposes'

export interface PickedFile {
  path: string
  /** In bytes, when the phone tells it. */
  size?: number
}

export interface ImagePickFailure {
  /** Holds "cancel" when the user has changed their mind. */
  errMsg: string
  code?: string
  /** To be shown as it stands. */
  userMessage?: string
}

export interface ImagePickRequest {
  /** Without one nothing is checked. */
  purpose?: ImagePurpose
  count: number
  success(paths: string[]): void
  fail(failure: ImagePickFailure): void
  isCurrent?(): boolean
}

export type ReadImageInfo = (path: string) => Promise<{ width: number; height: number }>

/** A phone may never answer for a picture that it can't read; the server checks it again anyway. */
const INFO_TIMEOUT_MS = 1500

/** Answers the request exactly once. */
export async function validatePickedImages(
  files: readonly PickedFile[],
  readInfo: ReadImageInfo | undefined,
  request: ImagePickRequest,
): Promise<void> {
  const { purpose, count } = request
  const picked = files.map(({ path, size }) => ({ path: path.trim(), size })).filter(({ path }) => path)
  const [first] = picked
  if (!first) {
    const userMessage = `请选择 1 至 ${count} 张图片。`
    return request.fail({ errMsg: 'chooseImage:fail empty', userMessage })
  }
  const problem = purpose && (findOversize(purpose, picked) ?? (await findWrongSize(purpose, first.path, readInfo)))
  if (!problem) return request.success(picked.map(({ path }) => path))
  request.fail({ errMsg: `uploadImage:fail ${problem.code}`, ...problem })
}

interface Problem {
  code: string
  userMessage: string
}

function findOversize(purpose: ImagePurpose, files: readonly PickedFile[]): Problem | undefined {
  // Large reference pictures are scaled down later.
  if (purpose === 'promo-local-reference') return undefined
  const { label, maxBytes } = rulesFor(purpose)
  const size = files.map((file) => file.size ?? 0).find((bytes) => Number.isFinite(bytes) && bytes > maxBytes)
  if (!size) return undefined
  const [current, most] = [size, maxBytes].map(formatMegabytes)
  const userMessage = `${label}文件过大：当前 ${current}MB，最大支持 ${most}MB。请压缩后重新选择。`
  return { code: 'image_too_large', userMessage }
}

async function findWrongSize(
  purpose: ImagePurpose,
  path: string,
  readInfo: ReadImageInfo | undefined,
): Promise<Problem | undefined> {
  const { label, minimum, maxPixels } = rulesFor(purpose)
  if (!readInfo || (!minimum && !maxPixels)) return undefined
  const info = await readInTime(readInfo, path)
  if (!info) return undefined
  const current = `${info.width}×${info.height}px`
  if (maxPixels && info.width * info.height > maxPixels) {
    const most = `总像素不能超过 ${maxPixels / 10_000} 万`
    const userMessage = `${label}分辨率过高：当前 ${current}，${most}。请缩小后重新选择。`
    return { code: 'image_dimensions_too_large', userMessage }
  }
  if (minimum && (info.width < minimum.width || info.height < minimum.height)) {
    const least = `至少需要 ${minimum.width}×${minimum.height}px`
    return {
      code: 'image_too_small',
      userMessage: `${label}尺寸过小：当前 ${current}，${least}。请重新选择更清晰的图片。`,
    }
  }
  return undefined
}

async function readInTime(readInfo: ReadImageInfo, path: string): Promise<{ width: number; height: number } | null> {
  const info = Promise.resolve().then(() => readInfo(path))
  return settleWithin(info, INFO_TIMEOUT_MS, () => new Error('No picture information in time')).catch(() => null)
}
