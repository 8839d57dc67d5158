/*
 * Uploads a recording part by part and keeps two maps by part number: grants, the addresses to
 * upload to, and confirmed, the parts that the server holds. A session's answer fills both through
 * adopt; upload then reads a part's bytes, hashes them and runs put under the retry. A part enters
 * confirmed after the server has acknowledged it, and list gives the parts in the form that
 * finalize takes.
 */
import { decodePartGrants, type UploadPartGrant } from '@/api/uploads/upload-session-decode'
import { sha256Hex } from '@/lib/sha256'
import type { RetriedOperation } from './checkpointed-retry'
import type { ConfirmedPart, RecordingCalls, RecordingSession } from './recording-session'
import type { createUploadMetrics } from './upload-metrics'

export interface RecordingPartsOptions {
  calls: RecordingCalls
  metrics: ReturnType<typeof createUploadMetrics>
  readRange(path: string, offset: number, length: number): Promise<Uint8Array> | Uint8Array
  putPart(part: {
    uploadUrl: string
    headers: Record<string, string>
    bytes: Uint8Array
    timeoutMs: number
  }): Promise<{ etag: string }>
  retry<T>(key: string, operate: RetriedOperation<T>): Promise<T>
  isStopped(): boolean
  assertActive(): void
}

/** The parts of a recording: which of them the server has, and how the others get there. */
export function createRecordingParts(options: RecordingPartsOptions) {
  const { calls, metrics, retry } = options
  const grants = new Map<number, UploadPartGrant>()
  const confirmed = new Map<number, ConfirmedPart>()

  // The time left is asked for anew before each call, because renewing and uploading use up the
  // same try; it throws once nothing is left.
  async function put(partNumber: number, bytes: Uint8Array, sha256: string, timeLeftMs: () => number) {
    const grant = grants.get(partNumber) ?? (await calls.renew(partNumber, timeLeftMs()))
    if (!grant) throw new Error('voice_upload_grant_missing')
    grants.set(partNumber, grant)
    // Counted before the bytes go out, so a try that fails counts as well.
    metrics.countPut(bytes.length, options.isStopped())
    const { uploadUrl, headers } = grant
    const { etag } = await options.putPart({ uploadUrl, headers, bytes, timeoutMs: timeLeftMs() })
    options.assertActive()
    const part = { partNumber, etag, sha256 }
    await calls.confirm(part, timeLeftMs())
    // Noted last: if confirm fails, the part stays open and the next try asks the server about it.
    confirmed.set(partNumber, part)
  }

  return {
    adopt({ parts, confirmedParts = [] }: RecordingSession): void {
      for (const grant of decodePartGrants(parts)) grants.set(grant.partNumber, grant)
      for (const part of confirmedParts) confirmed.set(part.partNumber, part)
    },
    isConfirmed: (partNumber: number): boolean => confirmed.has(partNumber),
    // The map keeps the order of confirmation, which may differ from the order of the parts.
    list: (): ConfirmedPart[] => [...confirmed.values()].sort((one, other) => one.partNumber - other.partNumber),

    async upload(partNumber: number, filePath: string, fileBytes: number, partBytes: number): Promise<void> {
      if (confirmed.has(partNumber)) return
      // Parts count from 1. With 12 bytes in parts of 5, part 3 starts at 10 and has 2 bytes; part
      // 4 would have -3 and is refused.
      const offset = (partNumber - 1) * partBytes
      const sizeBytes = Math.min(partBytes, fileBytes - offset)
      const bytes = sizeBytes > 0 ? await options.readRange(filePath, offset, sizeBytes) : new Uint8Array()
      if (sizeBytes <= 0 || bytes.length !== sizeBytes) throw new Error('voice_upload_file_changed')
      const sha256 = sha256Hex(bytes)
      await retry(`part:${partNumber}`, async (attempt, timeLeftMs) => {
        // An earlier try may have delivered the bytes although its answer was lost, so the server
        // is asked before they are sent again. The number can be above 0 on the first call here,
        // since tries are counted across restarts.
        const held = attempt > 0 ? await calls.reconcile({ partNumber, sizeBytes, sha256 }, timeLeftMs()) : null
        if (held) {
          confirmed.set(partNumber, held)
          metrics.counts.recoveredParts += 1
          return
        }
        // An address that was tried may be used up.
        if (attempt > 0) grants.delete(partNumber)
        await put(partNumber, bytes, sha256, timeLeftMs)
      })
    },
  }
}
