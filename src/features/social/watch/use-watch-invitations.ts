/*
 * Takes a person from choosing conversations to standing in a shared room. `invite` creates the
 * room and its invitation once, keeps them in `batch`, and sends to all chosen conversations;
 * another call goes on with that batch. The room opens when every delivery still in the batch is
 * confirmed, at once or when the page is next shown. A change of account clears all of this
 * through `forget`.
 */
import { computed, shallowRef } from 'vue'
import { usePageVisit } from '@/features/account/page-visit'
import { captureSessionCurrency } from '@/features/account/session-currency'
import { requireConsumerSession } from '@/features/account/session-guard'
import { tellFailure } from '@/features/account/tell-failure'
import { chineseTextOr } from '@/lib/chinese-text'
import { currentRouteForRedirect } from '@/lib/routes/login-redirect'
import { onHide, onShow, onUnload, openPage, usePage } from '@/platform/page-host'
import { createConversationClientMessageId } from '../inbox/client-message-id'
import { fetchConversations, sendMessage } from '../inbox/inbox-api'
import type { ConversationSummary } from '../inbox/inbox-records'
import { isVisualSeedEnabled } from '../visual-seed'
import { createWatchParty, createWatchPartyInvite } from './watch-party-api'

/**
 * The message id is made once and sent unchanged with each attempt, so a repeat carries the same
 * id as the first.
 */
interface Delivery {
  conversationId: string
  clientMessageId: string
}
/**
 * Lives until the room has been opened, everybody has been refused for good, or the account
 * changes.
 */
interface Batch {
  partyId: string
  capabilityId: string
  deliveries: readonly Delivery[]
}

const RETRY_MS = 4000

/**
 * Invites friends to watch a work together. A half-finished invitation is gone on with: there is never a second room, nor a second
 * invitation.
 */
export function useWatchInvitations() {
  const page = usePage()
  const isSample = isVisualSeedEnabled(page.options)
  /** Without one, nobody is asked. */
  const releaseId = isSample ? '' : (page.options.releaseId?.trim() ?? '')
  const isAllowed = shallowRef(false)
  // Null means not loaded yet, and showing the page then loads them; an empty list is an answer
  // and isn't asked for again.
  const conversations = shallowRef<readonly ConversationSummary[] | null>(null)
  const selected = shallowRef<readonly string[]>([])
  const isBusy = shallowRef(false)
  const isRetrying = shallowRef(false)
  const status = shallowRef(releaseId ? '' : '作品链接不完整，请从作品分享页重新发起')
  const visit = usePageVisit(forget)
  let batch: Batch | null = null
  let isShown = false
  /** All have been invited, but nobody has gone there yet. */
  let mustEnter = false
  let timer: ReturnType<typeof setTimeout> | undefined

  /** Somebody else is signed in now. */
  function forget(): void {
    conversations.value = null
    selected.value = []
    batch = null
    mustEnter = false
    isBusy.value = isRetrying.value = false
  }

  async function load(): Promise<void> {
    // A retry by hand replaces the one that is waiting, so two don't run side by side.
    clearTimeout(timer)
    const isCurrent = visit.capture()
    const result = await fetchConversations()
    if (!isCurrent()) return
    if (!result.ok) {
      status.value = chineseTextOr(result.message, '会话列表加载结果未知，请重试')
      timer = setTimeout(load, RETRY_MS)
      return
    }
    conversations.value = result.data.items
    status.value = result.data.items.length > 0 ? '' : '暂无可用于发送共看邀请的会话'
  }

  async function begin(isCurrent: () => boolean): Promise<Batch | null> {
    const party = await createWatchParty(releaseId)
    if (!isCurrent()) return null
    // A failed party stands in for the invitation too, so one branch below reports either failure.
    const invite = party.ok ? await createWatchPartyInvite(party.data.partyId) : party
    if (!isCurrent()) return null
    if (!party.ok || !invite.ok) {
      const { message = '' } = invite.ok ? {} : invite
      status.value = chineseTextOr(message, '共看邀请创建结果未知，请重试')
      return null
    }
    // The selection is copied here; toggling afterwards doesn't change a batch that is under way.
    const deliveries = selected.value.map((conversationId) => ({
      conversationId,
      clientMessageId: createConversationClientMessageId({ conversationId }),
    }))
    return { partyId: party.data.partyId, capabilityId: invite.data.capabilityId, deliveries }
  }

  /** Those whom the server refuses don't keep the others out. */
  async function deliver({ partyId, capabilityId, deliveries }: Batch, isCurrent: () => boolean): Promise<void> {
    // The results keep the order of the deliveries, which the lookup by `place` relies on.
    const results = await Promise.all(
      deliveries.map((delivery) =>
        sendMessage({ ...delivery, kind: 'watch_party_invite', inviteCapabilityId: capabilityId }),
      ),
    )
    if (!isCurrent()) return
    // Confirmed deliveries stay in and final refusals drop out. Of three, with one confirmed, one
    // retryable and one refused, two remain and the status says 1/2. The next attempt sends both
    // again under their old ids.
    const rest = deliveries.filter((_, place) => results[place]?.ok || results[place]?.retryable)
    const confirmed = results.filter(({ ok }) => ok).length
    const refusal = results.find((result) => !result.ok)
    // With nobody left the batch is given up, and the next attempt starts with a new room.
    if (rest.length === 0) {
      batch = null
      status.value = chineseTextOr(refusal && !refusal.ok ? refusal.message : '', '对方暂不接收邀请')
      return
    }
    batch = { partyId, capabilityId, deliveries: rest }
    if (confirmed < rest.length) {
      status.value = `已有 ${confirmed}/${rest.length} 个邀请获服务端确认；请重试以完成剩余投递`
      return
    }
    status.value = '全部共看邀请已获服务端确认，正在进入房间'
    // Set before the call, which does nothing without it. On a hidden page it stays set, and
    // `onShow` finishes the job.
    mustEnter = true
    await enterRoom()
  }

  /** A hidden page leads there when it is shown again. */
  async function enterRoom(): Promise<void> {
    if (!batch || !mustEnter || !isShown) return
    // Cleared before the wait, so showing the page again meanwhile doesn't open the room twice.
    mustEnter = false
    const { ok } = await openPage('/pages/social/watch-room', { partyId: batch.partyId })
    // If opening fails the batch is kept: another `invite` repeats the same deliveries and then
    // tries the same room.
    if (ok) batch = null
    status.value = ok ? '' : '暂时无法打开，请重试'
  }

  const canCreate = computed(() => !isBusy.value && releaseId !== '' && selected.value.length > 0)

  function turnAway(): void {
    clearTimeout(timer)
    isShown = false
  }

  onShow(() => {
    isShown = true
    isAllowed.value = requireConsumerSession(currentRouteForRedirect(page))
    if (isAllowed.value && releaseId && !conversations.value) void load()
    // Does nothing unless a finished batch is waiting for the page to come back.
    void enterRoom()
  })
  onHide(turnAway)
  onUnload(turnAway)

  return {
    isAllowed,
    isSample,
    conversations,
    selected,
    status,
    canCreate,
    isBusy,
    canRetry: releaseId !== '',
    isRetrying,
    async retry(): Promise<void> {
      const isCurrent = visit.capture()
      isRetrying.value = true
      await load()
      // After a change of account `forget` has already reset this, and it may belong to the next
      // person's retry.
      if (isCurrent()) isRetrying.value = false
    },
    toggle(conversationId: string): void {
      const isChosen = selected.value.includes(conversationId)
      selected.value = isChosen
        ? selected.value.filter((id) => id !== conversationId)
        : [...selected.value, conversationId]
    },
    async invite(): Promise<void> {
      if (!canCreate.value) return
      // Also when the phone was put away for a moment: else a second room would be made.
      const isCurrent = captureSessionCurrency()
      isBusy.value = true
      const inviting = async (): Promise<string | null> => {
        // A batch left from an earlier attempt is used as it is; otherwise one is created, or
        // stays null if that fails.
        batch ??= await begin(isCurrent)
        if (batch && isCurrent()) await deliver(batch, isCurrent)
        // Done means that entering waits for the page to be shown, or that the room has opened,
        // which leaves no batch and an empty status. Otherwise the status is handed on as the
        // failure.
        const isDone = mustEnter || (batch === null && status.value === '')
        return isDone ? null : status.value
      }
      await tellFailure('共看邀请', inviting(), () => true)
      if (isCurrent()) isBusy.value = false
    },
  }
}
