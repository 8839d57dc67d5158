/**
 * Keeps the limits of a picture for each purpose in one table and puts them into words for the
 * user. The ImagePurpose type comes from the keys of that table, so adding an entry adds a
 * purpose. imageRequirementHint() states the rules before a pick, imageErrorMessage() explains a
 * refusal afterwards, and both take their numbers from the table, except for three hints with
 * fixed text.
 */
const MEGABYTE = 1_048_576

interface ImageRules {
  label: string
  /**
   * Left out where a purpose has no smallest size.
   */
  minimum?: { width: number; height: number }
  maxBytes: number
  maxPixels?: number
}

/** What a picture must be like for each thing that it is uploaded for. */
const IMAGE_PURPOSES = {
  'promo-local-reference': {
    label: '宣发参考照片',
    minimum: { width: 64, height: 64 },
    maxBytes: 8 * MEGABYTE,
    maxPixels: 40_000_000,
  },
  'profile-avatar': {
    label: '个人头像',
    minimum: { width: 64, height: 64 },
    maxBytes: 5 * MEGABYTE,
    maxPixels: 40_000_000,
  },
  'profile-cover': {
    label: '个人主页封面',
    minimum: { width: 320, height: 120 },
    maxBytes: 10 * MEGABYTE,
    maxPixels: 40_000_000,
  },
  'novel-cover': {
    label: '故事封面',
    minimum: { width: 200, height: 200 },
    maxBytes: 10 * MEGABYTE,
    maxPixels: 40_000_000,
  },
  'drama-cover': {
    label: '视频封面',
    minimum: { width: 300, height: 400 },
    maxBytes: 10 * MEGABYTE,
    maxPixels: 40_000_000,
  },
  'promo-cover': {
    label: '宣发视频封面',
    minimum: { width: 300, height: 400 },
    maxBytes: 10 * MEGABYTE,
    maxPixels: 40_000_000,
  },
  'cast-photo': {
    label: '参演照片',
    minimum: { width: 64, height: 64 },
    maxBytes: 10 * MEGABYTE,
    maxPixels: 40_000_000,
  },
  'self-photo': { label: '本人主演照片', maxBytes: 10 * MEGABYTE },
  'story-photo': {
    label: '故事照',
    minimum: { width: 64, height: 64 },
    maxBytes: 10 * MEGABYTE,
    maxPixels: 40_000_000,
  },
  'growth-photo': {
    label: '成长照',
    minimum: { width: 64, height: 64 },
    maxBytes: 10 * MEGABYTE,
    maxPixels: 40_000_000,
  },
  'asset-library-photo': {
    label: '资产参考照片',
    minimum: { width: 64, height: 64 },
    maxBytes: 10 * MEGABYTE,
    maxPixels: 40_000_000,
  },
  'red-carpet-photo': {
    label: '红毯人像',
    minimum: { width: 256, height: 256 },
    maxBytes: 8 * MEGABYTE,
    maxPixels: 36_000_000,
  },
  'ticket-screenshot': { label: '反馈截图', maxBytes: 100 * MEGABYTE },
} as const satisfies Record<string, ImageRules>

/**
 * "as const" keeps the exact keys and "satisfies" checks the entries without widening them, which
 * makes this a union of names and not just string.
 */
export type ImagePurpose = keyof typeof IMAGE_PURPOSES

/**
 * Widens the entry to ImageRules, so that minimum and maxPixels can be read for any purpose, as
 * undefined where they are left out.
 */
export const rulesFor = (purpose: ImagePurpose): ImageRules => IMAGE_PURPOSES[purpose]
export const imageMaxBytes = (purpose: ImagePurpose): number => IMAGE_PURPOSES[purpose].maxBytes

/**
 * 10485760 gives "10" and 1572864 gives "1.5".
 */
export const formatMegabytes = (bytes: number): string => (bytes / MEGABYTE).toFixed(1).replace(/\.0$/, '')

/** The line under the sheet that asks for a picture. */
export function imageRequirementHint(purpose: ImagePurpose): string {
  // The 10MB is written out here, so it has to follow maxBytes by hand; the same goes for the
  // 64×64 two lines below.
  if (purpose === 'self-photo') return '单张不超过 10MB · 请上传清晰正面照片'
  if (purpose === 'ticket-screenshot') return '建议上传清晰截图 · 过大的图片可能上传较慢'
  if (purpose === 'promo-local-reference') return '至少 64×64px · 支持 JPG、PNG、WebP · 大图会自动缩小'
  // The two purposes without a minimum have returned above, which is why TypeScript accepts
  // minimum.width. Another purpose without one needs its own line there.
  const { minimum, maxBytes } = IMAGE_PURPOSES[purpose]
  return `至少 ${minimum.width}×${minimum.height}px · 不超过 ${formatMegabytes(maxBytes)}MB · 支持 JPG、PNG、WebP`
}

/** Explains the code with which the server, or our own check, has refused a picture. */
export function imageErrorMessage(purpose: ImagePurpose, code: string, fallback: string): string {
  const { label, minimum, maxBytes, maxPixels = 40_000_000 } = rulesFor(purpose)
  switch (code) {
    case 'image_too_small':
      // Without a minimum there is no size to name, so the caller's text is used.
      if (!minimum) return fallback
      return `${label}尺寸不符合要求：至少需要 ${minimum.width}×${minimum.height}px。请重新选择更清晰的图片。`
    case 'image_too_large':
    case 'media_too_large':
    case 'payload_too_large':
      return `${label}文件过大：最大支持 ${formatMegabytes(maxBytes)}MB。请压缩后重新选择。`
    case 'image_dimensions_too_large':
      // Counted in units of ten thousand: 36_000_000 reads as 3600 万.
      return `${label}分辨率过高：总像素不能超过 ${maxPixels / 10_000} 万。请缩小后重新选择。`
    case 'unsupported_image_type':
    case 'media_unsupported':
      return `${label}格式不支持：请选择 JPG、PNG 或 WebP 图片。`
    case 'invalid_image':
      return `${label}无法识别，请重新选择有效的图片。`
    default:
      // An unknown code leaves the wording to the caller.
      return fallback
  }
}
