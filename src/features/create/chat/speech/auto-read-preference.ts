import { storage } from '@/platform/storage'

const KEY = 'lumo.createChat.autoRead.v1:'

/** Whether somebody wants replies read aloud without asking. They do until they say otherwise. */
export function createAutoReadPreferenceStore(userId: string) {
  const owner = userId.trim()
  if (!owner) throw new Error('auto_read_user_id_required')
  return {
    read(): boolean {
      try {
        return storage.get(KEY + owner) !== false
      } catch {
        return true
      }
    },
    write(isWanted: boolean): void {
      try {
        storage.set(KEY + owner, isWanted)
      } catch {
        // It holds until the app is closed.
      }
    },
  }
}
