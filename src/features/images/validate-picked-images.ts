import type { PictureHead } from '@/lib/picture-head'
import { settleWithin } from '@/lib/settle-within'
import { formatMegabytes, imageErrorMessage, rulesFor, type ImagePurpose } from './image-purposes'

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
export type ReadImageHead = (path: string) => Promise<PictureHead>

/** A phone may never answer for a picture that it can't read; the server checks it again anyway. */
const INFO_TIMEOUT_MS = 1500

/** Answers the request exactly once. */
export async function validatePickedImages(
  files: readonly PickedFile[],
  readInfo: ReadImageInfo | undefined,
  request: ImagePickRequest,
  readHead?: ReadImageHead,
): Promise<void> {
  const { purpose, count } = request
  const picked = files.map(({ path, size }) => ({ path: path.trim(), size })).filter(({ path }) => path)
  const [first] = picked
  if (!first) {
    const userMessage = `请选择 1 至 ${count} 张图片。`
    return request.fail({ errMsg: 'chooseImage:fail empty', userMessage })
  }
  const problem =
    purpose &&
    (findOversize(purpose, picked) ??
      (await findBadHead(purpose, picked, readHead)) ??
      (await findWrongSize(purpose, first.path, readInfo)))
  if (!problem) return request.success(picked.map(({ path }) => path))
  request.fail({ errMsg: `uploadImage:fail ${problem.code}`, ...problem })
}

interface Sides {
  width: number
  height: number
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

/** Larger ones make a phone run out of memory as soon as it shows them. */
const MOST_SHOWN_PIXELS = 200_000_000

/** Refuses what would fail later, or take the app down, before any of it is drawn. */
async function findBadHead(
  purpose: ImagePurpose,
  files: readonly PickedFile[],
  readHead: ReadImageHead | undefined,
): Promise<Problem | undefined> {
  if (!readHead) return undefined
  const heads = await Promise.all(files.map(({ path }) => readInTime(readHead, path)))
  if (heads.some((head) => head?.format === 'other')) {
    const code = 'unsupported_image_type'
    return { code, userMessage: imageErrorMessage(purpose, code, '') }
  }
  const { maxPixels = MOST_SHOWN_PIXELS } = rulesFor(purpose)
  const large = heads.find((head) => head?.size && head.size.width * head.size.height > maxPixels)?.size
  return large && tooManyPixels(purpose, large, maxPixels)
}

function tooManyPixels(purpose: ImagePurpose, { width, height }: Sides, maxPixels: number): Problem {
  const limit = `当前 ${width}×${height}px，总像素不能超过 ${maxPixels / 10_000} 万`
  const userMessage = `${rulesFor(purpose).label}分辨率过高：${limit}。请缩小后重新选择。`
  return { code: 'image_dimensions_too_large', userMessage }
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
  if (maxPixels && info.width * info.height > maxPixels) return tooManyPixels(purpose, info, maxPixels)
  if (minimum && (info.width < minimum.width || info.height < minimum.height)) {
    const least = `至少需要 ${minimum.width}×${minimum.height}px`
    return {
      code: 'image_too_small',
      userMessage: `${label}尺寸过小：当前 ${info.width}×${info.height}px，${least}。请重新选择更清晰的图片。`,
    }
  }
  return undefined
}

async function readInTime<Info>(read: (path: string) => Promise<Info>, path: string): Promise<Info | null> {
  const info = Promise.resolve().then(() => read(path))
  return settleWithin(info, INFO_TIMEOUT_MS, () => new Error('No picture information in time')).catch(() => null)
}
