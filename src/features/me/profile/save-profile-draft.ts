import { invalidateProfileCache } from '@/features/consume/content/public-profile'
import type { ConsumerProfile } from '@/features/account/consumer-profile'
import type { Result } from '@/lib/result'
import { updateConsumerProfile, uploadConsumerProfileMedia, type ProfileChanges } from './save-profile'

const PROFILE_PICTURES = ['avatar', 'cover'] as const
export type ProfilePicture = (typeof PROFILE_PICTURES)[number]
/** Pictures on this phone that wait to be saved; empty where there is none. */
export type PickedPictures = Readonly<Record<ProfilePicture, string>>

interface ProfileSaving {
  userId: string
  pictures: PickedPictures
  /** Null when only pictures are saved. */
  changes: ProfileChanges | null
  isCurrent(): boolean
  /** The server has this picture now, also if the rest fails. */
  keep(kind: ProfilePicture, profile: ConsumerProfile): void
}

/** Pictures go first. Null when nobody waits for the outcome any more. */
export async function saveProfileDraft(saving: ProfileSaving): Promise<Result<undefined> | null> {
  const { userId, pictures, changes, isCurrent, keep } = saving
  let kept = 0
  const fail = (message: string): Result<undefined> => {
    const fault = kept > 0 ? `部分图片已保存，${message.replace(/。$/, '')}。请重试未完成的修改。` : message
    return { ok: false, kind: 'network', message: fault }
  }
  for (const kind of PROFILE_PICTURES) {
    if (!pictures[kind]) continue
    const stored = await uploadConsumerProfileMedia(userId, kind, pictures[kind])
    if (stored.ok) invalidateProfileCache(userId)
    if (!isCurrent()) return null
    if (!stored.ok) return fail(stored.message)
    kept += 1
    keep(kind, stored.data)
  }
  const saved = changes && (await updateConsumerProfile(userId, changes))
  if (saved?.ok) invalidateProfileCache(userId)
  if (!isCurrent()) return null
  return saved?.ok === false ? fail(saved.message) : { ok: true, data: undefined }
}
