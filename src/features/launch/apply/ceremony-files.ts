import { isObjectRecord } from '@/lib/object-record'
import type { CeremonyNativeBridge } from './ceremony-native'
import { isValidCeremonyRecording, type CeremonyRecording } from './ceremony-recording'
import type { abortMediaUploadSession } from './premiere-application-api'

export type CeremonyFileStore = Pick<CeremonyNativeBridge, 'deleteRecording'> &
  Partial<Pick<CeremonyNativeBridge, 'statRecording'>>

interface CeremonyFilesOptions {
  accountId: string
  fileStore: CeremonyFileStore
  abortUpload: typeof abortMediaUploadSession
}

export type CeremonyFiles = ReturnType<typeof createCeremonyFiles>

/** The files with somebody's voice, on the phone and on their way to the server. */
export function createCeremonyFiles({ accountId, fileStore, abortUpload }: CeremonyFilesOptions) {
  return {
    /** What the phone tells of a file now: null when it is gone, and the take itself when nothing can be told. */
    async look(take: CeremonyRecording): Promise<CeremonyRecording | null> {
      try {
        const current = await fileStore.statRecording?.(take.savedFilePath, accountId)
        return isValidCeremonyRecording(current) ? current : take
      } catch (error) {
        return isFileGone(error) ? null : take
      }
    },

    async remove({ savedFilePath }: CeremonyRecording): Promise<void> {
      try {
        await fileStore.deleteRecording(savedFilePath, accountId)
      } catch (error) {
        if (!isFileGone(error)) throw error
      }
    },

    async endUpload(uploadSessionId: string): Promise<void> {
      const result = await abortUpload(uploadSessionId)
      if (!result.ok && !isUploadOver(result)) throw new Error(result.message || 'upload abort failed')
    },
  }
}

/** Phones say it in several ways. */
export function isFileGone(error: unknown): boolean {
  if (isObjectRecord(error) && error.code === 13_900_002) return true
  return error instanceof Error && /missing|not found|enoent|不存在/i.test(error.message)
}

/** One that has ended by itself can't be aborted, and needn't be. */
const isUploadOver = ({ status, state }: { status?: number; state?: unknown }): boolean =>
  [404, 409, 410].includes(status ?? 0) || ['completed', 'expired', 'failed'].includes(String(state))
