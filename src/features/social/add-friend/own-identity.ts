/*
 * Loads the user's own profile, then has a code issued and drawn as a picture. load() ends in
 * refreshQr(), which also works alone once the profile is ready. Two counters and the owner decide
 * whether an answer still counts: a newer call, a reset or another user makes an older one drop
 * out without a trace.
 */
import { ref, shallowRef } from 'vue'
import type { ConsumerProfile } from '@/features/account/consumer-profile'
import { isPublicUserId } from '@/features/consume/content/public-user-id'
import type { Result } from '@/lib/result'
import { whileSame } from '@/lib/while-same'
import type { ensureProfileQr, QrCardProfile } from '../qr/profile-qr-api'
import { renderQrImage } from '../qr/qr-image'
import { buildProfileQrPayload } from '../qr/qr-payload'
import type { AddFriendContext, LoadState } from './add-friend-context'

export interface IdentityOperations {
  profile(): Promise<Result<ConsumerProfile, string>>
  issueQr: typeof ensureProfileQr
  renderQr?: typeof renderQrImage
}

const NOBODY: QrCardProfile = { displayName: '', publicUserId: '', avatarInitial: '', qrReady: false }

/** The user's own name, number and code. */
export function createOwnIdentity({ actor, owner }: AddFriendContext, operations: IdentityOperations) {
  const { profile: fetchProfile, issueQr, renderQr = renderQrImage } = operations
  const card = shallowRef(NOBODY)
  const ownerState = ref<LoadState>('idle')
  const qrImageSrc = ref('')
  const qrState = ref<Exclude<LoadState, 'idle'>>('loading')
  let loads = 0
  let drawings = 0

  function begin(state: 'idle' | 'loading'): void {
    // Raising both counters makes running loads and drawings stale, so neither can write into the
    // state that is set here.
    loads += 1
    drawings += 1
    ownerState.value = state
    qrState.value = 'loading'
    qrImageSrc.value = ''
  }

  function reset(): void {
    begin('idle')
    card.value = NOBODY
  }

  const fail = (): void => void (ownerState.value = qrState.value = 'error')

  async function load(): Promise<void> {
    begin('loading')
    if (!owner()) return fail()
    const isNewest = whileSame(owner, () => loads)
    const answer = await fetchProfile().catch(() => null)
    if (!isNewest()) return
    // A profile that belongs to somebody other than the actor fails like a lost answer, so it is
    // never shown.
    if (!answer?.ok || answer.data.userId !== actor.value || !isPublicUserId(answer.data.publicUserId)) {
      return fail()
    }
    const { defaultNickname: displayName, defaultAvatarInitial: avatarInitial, publicUserId, avatarUrl } = answer.data
    card.value = { displayName, publicUserId, avatarInitial, avatarUrl, qrReady: false }
    ownerState.value = 'ready'
    await refreshQr()
  }

  /** The picture that is shown stays until the new one is there. */
  async function refreshQr(): Promise<void> {
    if (!owner() || ownerState.value !== 'ready') return
    drawings += 1
    const isNewest = whileSame(owner, () => drawings)
    // A throw and a refusal both become the empty string, which stands for failure below.
    const image = await draw().catch(() => '')
    if (!isNewest()) return
    // After a failed drawing this removes the earlier picture too, in step with the 'error' state.
    qrImageSrc.value = image
    qrState.value = image ? 'ready' : 'error'
    // A new object, because a shallowRef doesn't notice a change inside the old one.
    card.value = { ...card.value, qrReady: image !== '' }
  }

  async function draw(): Promise<string> {
    const issued = await issueQr()
    // Stays false when no code was issued, and then nothing is drawn.
    const image = issued.ok && (await renderQr(buildProfileQrPayload(issued.data)))
    return image && image.ok ? image.dataUrl : ''
  }

  return { card, ownerState, qrImageSrc, qrState, reset, load, refreshQr }
}
