/**
 * Makes the Chinese texts for a failed read, with the known sizes in megabytes.
 */
export const READ_FAILED = '读取视频失败'

interface ReadSizes {
  /** What the picker said. */
  pickedBytes?: number
  fileBytes?: number
  /** What was read. */
  bufferBytes?: number
  elapsedMs?: number
}

export function formatPromoFileReadError(kind: string, sizes: ReadSizes): string {
  const picked = megabytes(sizes.pickedBytes)
  if (kind === 'timeout') {
    // 400 ms would round to 0 and is shown as 1s; 75,000 ms gives 75s.
    const seconds = Math.max(1, Math.round((sizes.elapsedMs ?? 0) / 1000))
    return `读取超时 ${seconds}s 相册=${picked} 文件=${megabytes(sizes.fileBytes)}`
  }
  const buffer = megabytes(sizes.bufferBytes)
  if (kind === 'too_large') return `读取结果 缓冲=${buffer} 超过 100MB（相册 ${picked}）`
  return `${READ_FAILED} 相册=${picked} 缓冲=${buffer}`
}

/**
 * An absent size turns into -1 and so into "-", while 0 counts as known and gives 0.0MB.
 */
function megabytes(bytes = -1): string {
  return Number.isFinite(bytes) && bytes >= 0 ? `${(bytes / 1_048_576).toFixed(1)}MB` : '-'
}
