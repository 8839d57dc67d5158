/*
 * Offers reporting and blocking for a target and works out who is behind it before either is
 * allowed. State is rebuilt whenever the target, the account or the session changes, and a
 * generation counter discards answers meant for an earlier state. The owner or the other
 * participant is looked up at once for an active inline target, otherwise when the menu or a block
 * needs it. Blocking then asks for confirmation, sends the request and reports success or an
 * unconfirmed result.
 */
import { computed, onScopeDispose, reactive, watch } from 'vue'
import { getConsumerSession } from '@/api/consumer-auth'
import { getAccountState } from '@/features/account/account-state'
import { captureSessionCurrency } from '@/features/account/session-currency'
import { requireConsumerSession } from '@/features/account/session-guard'
import { tellFailure } from '@/features/account/tell-failure'
import { showActionSheet, showModal, showToast } from '@/platform/messages'
import { openPage, waysFromHere } from '@/platform/page-host'
import { blockUser, type BlockTarget } from './block-user'
import { onPersonBlocked } from './blocked-people'
import { safetyConnections } from './safety-connections'

export interface SafetyTarget extends Omit<BlockTarget, 'userId'> {
  userId?: string | null
  /** The owner of the page vouches that `userId` is the work's author. */
  ownerConfirmed: boolean
  active: boolean
  inline: boolean
}

const HOME = '/pages/consume/home'

/**
 * An id that starts with "anon:" is present but doesn't identify an author, so it counts as
 * unknown.
 */
const isKnownUser = (userId: string | null | undefined): boolean => Boolean(userId) && !userId?.startsWith('anon:')

/** Reporting and blocking for one target; `onBlocked` runs once the server has confirmed a block. */
export function useSafetyActions(target: () => SafetyTarget, onBlocked: () => void) {
  const state = reactive({
    isReporting: false,
    isBlocking: false,
    isBlocked: false,
    userId: '',
    viewerId: '',
    isOwn: false,
    isOwnerKnown: false,
  })
  /** Moves with the target and the session: what still arrives for an earlier one is void. */
  let generation = 0

  // Both ids are empty when nobody is signed in and the person is unknown; without the check for
  // '' those two would match and pass as the viewer's own.
  const isSelf = computed(() => state.isOwn || (state.userId !== '' && state.userId === state.viewerId))
  const isOpen = computed(() => state.isOwnerKnown && !isSelf.value)
  const canReport = computed(() => isOpen.value && target().source !== 'profile' && target().targetId !== '')
  // A release or comment can be blocked by its target id alone. Other sources need a user id,
  // which for a private talk may first come from resolveOwner.
  const canBlock = computed(() => {
    const { source, targetId } = target()
    const hasAuthor = (source === 'release' || source === 'comment') && targetId !== ''
    return isOpen.value && (state.userId !== '' || hasAuthor)
  })

  // Takes everything from the target anew and voids what is under way. A release with the user
  // "anon:5" and no confirmation starts with an unknown owner, so reporting and blocking stay
  // closed until resolveOwner succeeds.
  function reset(): void {
    const { source, userId, ownerConfirmed, inline, active } = target()
    generation += 1
    Object.assign(state, {
      isReporting: false,
      isBlocking: false,
      isBlocked: false,
      userId: userId ?? '',
      viewerId: getAccountState().getAccountId() ?? '',
      isOwn: false,
      isOwnerKnown: source !== 'release' || ownerConfirmed || isKnownUser(userId),
    })
    if (inline && active) void resolveOwner()
  }

  async function resolveOwner(): Promise<void> {
    const { source, targetId, capabilityToken } = target()
    const current = generation
    if (!targetId) return
    if (source === 'release' && !state.isOwnerKnown) {
      // A missing connection and a failed lookup both give undefined, which leaves the owner
      // unknown.
      const owner = await safetyConnections.fetchReleaseOwner?.(targetId, capabilityToken).catch(() => undefined)
      if (!owner || current !== generation) return
      Object.assign(state, { userId: owner.ownerUserId ?? '', isOwn: owner.isOwn, isOwnerKnown: true })
    }
    if (source === 'private' && !state.userId) {
      const people = (await safetyConnections.fetchParticipants?.(targetId).catch(() => [])) ?? []
      // The other person is clear just in a talk of two that includes the viewer: for viewer "a"
      // and people "a" and "b" it is "b". In any other case the user id stays empty.
      if (current !== generation || people.length !== 2 || !people.includes(state.viewerId)) return
      state.userId = people.find((userId) => userId !== state.viewerId) ?? ''
    }
  }

  function report(): void {
    if (canReport.value && requireConsumerSession(HOME)) state.isReporting = true
  }

  async function block(): Promise<void> {
    if (state.isBlocking || state.isBlocked || !requireConsumerSession(HOME)) return
    const current = generation
    await resolveOwner()
    // The lookup may have outlasted the target, and going on would ask about somebody else.
    if (current !== generation) return
    if (!canBlock.value) return void showToast({ text: '用户信息暂不可用，请稍后重试' })
    const { source, targetId, capabilityToken } = target()
    // Copied before the dialog opens, so what is sent is what the user was asked about.
    const asked: BlockTarget = { source, targetId, capabilityToken, userId: state.userId }
    const answer = await showModal({
      title: '拉黑该用户？',
      content: '拉黑后双方无法继续私信。你可以在“设置 → 隐\u2060私 → 黑名单”中解除。',
      confirmText: '拉黑',
    })
    // The dialog can stay open for long, so the target and a block already running are checked
    // again after it.
    if (answer === 'confirmed' && current === generation && !state.isBlocking) await sendBlock(asked, current)
  }

  async function sendBlock(asked: BlockTarget, current: number): Promise<void> {
    state.isBlocking = true
    // Captured before the request, so that the later checks refer to the session and page where
    // the block was started.
    const [isSameSession, ways] = [captureSessionCurrency(), waysFromHere()]
    // At once: a talk with somebody who is blocked closes by itself, and the comment that these actions belong to is gone.
    const stopListening = onPersonBlocked(() => {
      if (isSameSession()) ways.toast({ text: '已加入黑名单', icon: 'success' })
    })
    // Both outcomes resolve: null means confirmed and a text is the problem to tell, so a
    // rejection never leaves sendBlock.
    const blocking = blockUser(asked).then(
      () => null,
      () => '未确认，请到黑名单核对',
    )
    const problem = await tellFailure('拉黑', blocking, () => current === generation)
    stopListening()
    // reset has already cleared isBlocking for the new target, so a late answer must leave the
    // state alone.
    if (current !== generation) return
    state.isBlocking = false
    if (problem && ways.isHere()) return showUnconfirmed()
    if (problem) return
    state.isBlocked = true
    onBlocked()
  }

  async function showUnconfirmed(): Promise<void> {
    const content = '请重试，或到黑名单核对。'
    const answer = await showModal({ title: '拉黑未确认', content, confirmText: '查看黑名单' })
    if (answer === 'confirmed') void openPage('/pages/me/privacy-blacklist')
  }

  async function openMenu(): Promise<void> {
    if (state.isBlocking || !requireConsumerSession(HOME)) return
    const current = generation
    // The flag also keeps a second menu or block from starting during the lookup. It has to be
    // cleared before the sheet opens, because block returns at once while it is set.
    state.isBlocking = true
    await resolveOwner()
    if (current !== generation) return
    state.isBlocking = false
    const actions = [
      ...(canReport.value ? [{ label: '举报', run: report }] : []),
      ...(canBlock.value && !state.isBlocked ? [{ label: '拉黑用户', run: block }] : []),
    ]
    if (actions.length > 0) {
      // The index refers to the actions as they were listed, and the generation check keeps a
      // choice from running against a newer target.
      const chosen = await showActionSheet(actions.map(({ label }) => label))
      if (chosen !== undefined && current === generation) void actions[chosen]?.run()
    } else if (!isSelf.value) {
      showToast({ text: state.isBlocked ? '该用户已在黑名单中' : '用户信息暂不可用，请重试' })
    }
  }

  watch(
    () => {
      const { source, targetId, userId, active, capabilityToken, ownerConfirmed } = target()
      return [source, targetId, userId, active, capabilityToken, ownerConfirmed]
    },
    reset,
    { immediate: true },
  )
  // The viewer's id is a copy in the state, so a change of account has to run reset to refresh it.
  const removers = [
    getAccountState().subscribe(reset),
    getConsumerSession().subscribe(({ type }) => type === 'session_invalidated' && reset()),
  ]
  onScopeDispose(() => {
    // Raising the counter voids lookups and blocks that finish after the scope is gone.
    generation += 1
    for (const remove of removers) remove()
  })

  return { state, isSelf, canReport, canBlock, report, block, openMenu }
}
