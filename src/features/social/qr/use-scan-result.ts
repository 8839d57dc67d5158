/*
 * Shows the person left by the scan page and lets the user ask them to be friends. The person is
 * taken once at setup and kept only if the one who scanned is the one signed in. From then on that
 * actor is compared again at session changes, on show, and around the request, so a switch of
 * account empties the page. `relation` holds the phase of the request, and the label and button
 * state follow from it.
 */
import { computed, shallowRef } from 'vue'
import { getConsumerLoginIdentity } from '@/features/account/login-identity'
import { requireConsumerSession } from '@/features/account/session-guard'
import { subscribeSessionChanges } from '@/features/account/session-currency'
import { chineseTextOr } from '@/lib/chinese-text'
import { currentRouteForRedirect } from '@/lib/routes/login-redirect'
import { onShow, onUnload, openPage, usePage } from '@/platform/page-host'
import { askToBeFriends } from '../relations/friend-asking'
import { beginRelationAction, initialRelationAction, type RelationAction } from '../relations/relation-action'
import { takeScannedUser } from './scanned-user'

const LABELS: Partial<Record<RelationAction['phase'], string>> = { unknown: '申请待确认', blocked: '暂不可申请' }

/** The person who was scanned just now. Another user on this phone never sees them. */
export function useScanResult() {
  const page = usePage()
  // Nobody signed in gives '', which matches no stashed person, since stashing refuses an empty
  // actor.
  const actorId = getConsumerLoginIdentity()?.userId ?? ''
  // Empties the stash even when the person turns out to belong to somebody else, so they can't
  // turn up on a later page either.
  const scanned = takeScannedUser()
  const isOwn = scanned !== null && scanned.actorId === actorId
  const profile = shallowRef(isOwn ? scanned.scannedUser : null)
  const relation = shallowRef(initialRelationAction({ kind: 'friend-request', subjectId: profile.value?.userId ?? '' }))
  const statusMessage = shallowRef(isOwn ? '' : '请返回重新扫码，查看对方资料')
  const isAllowed = shallowRef(false)
  let isAlive = true

  const isSameActor = (): boolean => isAlive && getConsumerLoginIdentity()?.userId === actorId
  function forgetForOthers(): void {
    // Does nothing once the profile is gone, so the first message about a missing scan isn't
    // replaced by the one about a switched account.
    if (!profile.value || isSameActor()) return
    profile.value = null
    statusMessage.value = '账号已切换，请重新扫码'
  }
  const stopListening = subscribeSessionChanges(forgetForOthers)
  onUnload(() => {
    isAlive = false
    stopListening()
  })
  onShow(() => {
    isAllowed.value = requireConsumerSession(currentRouteForRedirect(page))
    forgetForOthers()
  })

  const isSelf = computed(() => profile.value?.userId === actorId)
  const requestSent = computed(() => relation.value.phase === 'pending')
  // An undefined label means that asking is open. Any text disables the button and also stops
  // `add`, so an unknown outcome isn't asked a second time from here.
  const actionLabel = computed(() => (isSelf.value ? '这是我自己' : LABELS[relation.value.phase]))

  async function add(): Promise<void> {
    if (!profile.value || actionLabel.value || !isSameActor()) return
    // Decides whether the present phase may start a request; `add` stops here if not. The begun
    // state is stored before waiting, so the page shows it as submitting.
    const begun = beginRelationAction(relation.value)
    if (!begun.ok) return
    relation.value = begun.state
    const settled = await askToBeFriends(begun.state, profile.value.name)
    // The answer belongs to whoever asked. After a switch or once the page is unloaded it is
    // dropped.
    if (!isSameActor()) return
    relation.value = settled
    statusMessage.value = messageOf(relation.value)
  }

  return {
    profile,
    statusMessage,
    isAllowed,
    requestSent,
    actionLabel,
    add,
    requestPending: computed(() => relation.value.phase === 'submitting'),
    requestDisabled: computed(() => actionLabel.value !== undefined),
    openProfile: () => void openPage('/pages/consume/user-profile', { userId: profile.value?.userId ?? '' }),
  }
}

function messageOf({ phase, message }: RelationAction): string {
  // A missing message counts as '' and leads to the fallback text.
  return phase === 'pending' ? '好友申请已发送，等待对方确认' : chineseTextOr(message ?? '', '申请暂不可用')
}
