import { removeOldDrafts } from './answer-draft'
import { answerRecoveryStore } from './answer-recovery'

/** Phones are lent, and links are opened by several people. So each visit to an invitation ends what earlier ones have left. */
export async function forgetOldWords(): Promise<void> {
  try {
    removeOldDrafts()
    await answerRecoveryStore.removeOldTexts()
  } catch {
    // The storage is out of order. The next visit tries again.
  }
}
