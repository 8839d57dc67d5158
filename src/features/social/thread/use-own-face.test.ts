/*
 * Runs `useOwnFace` against a simulated phone and follows one person through a sign-in, a first
 * reading of the profile and a change of name.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { shallowRef } from 'vue'
import { rememberConsumerLoginIdentity } from '@/features/account/login-identity'
import { saveProfileDraft } from '@/features/me/profile/save-profile-draft'
import { openOwnPhone, type OwnPhone } from '../../../../tests/support/own-phone'
import { useOwnFace } from './use-own-face'

const LINWAN = '6f1d2c3e-8a41-4b7c-9d20-5e1f0a7b3c01'
const DETAILS = { gender: '' as const, birthday: null, region: '', regionCodes: [], education: [], tags: [] }

let phone: OwnPhone
// Closed after the test even when an expectation fails.
afterEach(() => phone.close())

it("shows one's present name and picture in a talk, not those from the sign-in", async () => {
  phone = await openOwnPhone('linwan')
  // This name differs from the profile's, so the fallback can't pass for a successful reading.
  rememberConsumerLoginIdentity({ userId: LINWAN, defaultNickname: '用户0001', defaultAvatarUrl: null })
  const isShown = shallowRef(true)
  const { result: face } = phone.open(() => useOwnFace(() => isShown.value))
  // The profile's answer is still under way, and the sign-in's name mustn't fill the gap.
  expect(face.value).toBeNull()
  await vi.waitFor(() => expect(face.value?.displayName).toBe('林晚'))
  expect(face.value?.avatarUrl).toContain('linwan')

  // Saving alone doesn't update the face. It is read again when `isShown` turns from false to
  // true, so the page is hidden first.
  isShown.value = false
  await saveProfileDraft({
    userId: LINWAN,
    pictures: { avatar: '', cover: '' },
    changes: { displayName: '林晚晚', bio: '', details: DETAILS },
    isCurrent: () => true,
    keep: () => undefined,
  })
  isShown.value = true
  await vi.waitFor(() => expect(face.value?.displayName).toBe('林晚晚'))
})
