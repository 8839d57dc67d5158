import { forgetAllWords } from '@/features/account/kept-words'
import { forgetUnsentTexts } from '@/features/create/chat/records/forget-texts'
import type { CeremonyCleanupResult } from '@/features/launch/apply/draft-cleanup'
import { createCeremonyDraftStore } from '@/features/launch/apply/draft-store'
import { abortMediaUploadSession } from '@/features/launch/apply/premiere-application-api'
import type { AccountClosure } from './account-closure'
import { closureFailure, type ClosureResult } from './closure-failures'

/** A closure ends its owner's access. Their uploads end with the account, so a refusal counts as done. */
const abortUpload: typeof abortMediaUploadSession = async (uploadSessionId) => {
  const result = await abortMediaUploadSession(uploadSessionId)
  const isForbidden = !result.ok && result.status === 401
  return isForbidden ? { ok: true, data: { uploadSessionId, aborted: true } } : result
}

/** The voices that somebody has recorded for premieres, on this phone. */
export const clearCeremonyRecordingsForAccount = async (accountId: string): Promise<CeremonyCleanupResult> =>
  createCeremonyDraftStore({ accountId, abortUpload }).clear()

/**
 * They go as soon as a closure is asked for, and unsent words with them. What fails can be tried again, and what is gone stays
 * gone.
 */
export async function cleanupClosureRecordings(
  closure: AccountClosure,
  fallbackAccountId = '',
  clear = clearCeremonyRecordingsForAccount,
): Promise<ClosureResult<AccountClosure>> {
  const failed = (message: string): ClosureResult<AccountClosure> => ({
    ...closureFailure('local_cleanup', message),
    closure,
  })
  const accountId = closure.userId || fallbackAccountId.trim()
  if (!accountId) return failed('无法确认当前账号，首映录音未清理，请重试')
  forgetAllWords(accountId)
  forgetUnsentTexts(accountId)
  try {
    const outcome = await clear(accountId)
    return outcome.ok ? { ok: true, data: closure } : failed(outcome.message)
  } catch {
    return failed('本机首映录音清理失败，请重试')
  }
}
