import { computed, onScopeDispose, shallowRef } from 'vue'
import { usePageVisit } from '@/features/account/page-visit'
import { captureSessionCurrency } from '@/features/account/session-currency'
import { requireConsumerSession } from '@/features/account/session-guard'
import { chineseTextOr } from '@/lib/chinese-text'
import { currentRouteForRedirect } from '@/lib/routes/login-redirect'
import { onHide, onShow, usePage } from '@/platform/page-host'
import type { InboxFailure } from '../inbox/inbox-result'
import { isVisualSeedEnabled } from '../visual-seed'
import { applyWatchPartyEvents, doubtRoomLog, openRoomLog, takeRoomSnapshot, type RoomLog } from './room-log'
import {
  fetchWatchPartyEvents,
  fetchWatchPartySnapshot,
  joinWatchParty,
  sendWatchPartyCommand,
  type WatchPartyCommand,
} from './watch-party-api'

const SYNC_MS = 4000
const MOST_ROUNDS = 20

type Wish = Pick<WatchPartyCommand, 'kind' | 'text'>
interface Pending {
  command: WatchPartyCommand
  /** Runs once the server has it, after any of the attempts. */
  confirmed(): void
}
const isSameWish = (one: Wish, other: Wish): boolean => one.kind === other.kind && one.text === other.text

/** A room where people watch something together. It is asked after as long as the page is shown. */
export function useWatchRoom() {
  const page = usePage()
  const isSample = isVisualSeedEnabled(page.options)
  /** Without one, nobody is asked. */
  const partyId = isSample ? '' : (page.options.partyId?.trim() ?? '')
  const capability = page.options.capability?.trim() ?? ''
  const isAllowed = shallowRef(false)
  const log = shallowRef<RoomLog | null>(null)
  const status = shallowRef(partyId ? '' : '房间链接不完整，请返回后重新打开')
  /** Why the last command didn't leave. It stays until the next one: the room itself may be fine. */
  const refusal = shallowRef('')
  const isCommanding = shallowRef(false)
  const visit = usePageVisit(leaveRoom)
  let pending: Pending | null = null
  let nextSequence = 1
  let mayLoad = partyId !== ''
  let syncing: Promise<void> | undefined
  let isWantedAgain = false
  let timer: ReturnType<typeof setInterval> | undefined

  /** The room belongs to the person who has opened it, and goes when another one signs in. */
  function leaveRoom(): void {
    log.value = null
    pending = null
    mayLoad = false
    clearInterval(timer)
    refusal.value = ''
    status.value = '登录状态已变化，请返回后重新打开'
  }

  const wordsOf = ({ message }: Pick<InboxFailure, 'message'>): string =>
    chineseTextOr(message, '共看房间暂时无法更新，请稍后重试')

  function tell(failure: Pick<InboxFailure, 'message'>): void {
    status.value = wordsOf(failure)
  }

  function doubt(room: RoomLog, reason: Pick<InboxFailure, 'message'>): void {
    log.value = doubtRoomLog(room, reason.message)
    tell(reason)
  }

  async function load(isCurrent: () => boolean): Promise<void> {
    const result = capability ? await joinWatchParty(partyId, capability) : await fetchWatchPartySnapshot(partyId)
    if (!isCurrent()) return
    if (!result.ok) {
      mayLoad = result.retryable
      return tell(result)
    }
    log.value = openRoomLog(result.data)
    nextSequence = Math.max(nextSequence, result.data.lastSequence + 1)
    status.value = ''
  }

  /** Takes the events after the last known one. Gives false when the room can't be trusted. */
  async function readEvents(isCurrent: () => boolean): Promise<boolean> {
    const room = log.value
    if (!room) return false
    const events = await fetchWatchPartyEvents(partyId, room.snapshot.lastSequence)
    if (!isCurrent()) return false
    if (!events.ok) {
      doubt(room, events)
      return false
    }
    log.value = applyWatchPartyEvents(room, events.data)
    if (log.value.phase === 'unknown') tell(log.value)
    return log.value.phase === 'ready'
  }

  async function catchUp(isCurrent: () => boolean): Promise<void> {
    if (!(await readEvents(isCurrent))) return
    const server = await fetchWatchPartySnapshot(partyId)
    if (!isCurrent()) return
    if (!server.ok) return tell(server)
    for (let round = 0; round < MOST_ROUNDS; round += 1) {
      const known = log.value?.snapshot.lastSequence ?? 0
      if (!log.value || known >= server.data.lastSequence) break
      if (!(await readEvents(isCurrent))) return
      if (log.value.snapshot.lastSequence === known) {
        return doubt(log.value, { message: '共看快照领先于可恢复事件，已停止继续操作' })
      }
    }
    if (!log.value) return
    if (log.value.snapshot.lastSequence < server.data.lastSequence) {
      return doubt(log.value, { message: '共看事件恢复超过安全上限，已停止继续操作' })
    }
    log.value = takeRoomSnapshot(log.value, server.data)
    nextSequence = Math.max(nextSequence, log.value.snapshot.lastSequence + 1)
    status.value = ''
  }

  /** One at a time, and one more if somebody has asked meanwhile. */
  function sync(): Promise<void> {
    if (syncing) isWantedAgain = true
    return (syncing ??= runSync())
  }

  async function runSync(): Promise<void> {
    do {
      isWantedAgain = false
      const isCurrent = visit.capture()
      if (log.value) await catchUp(isCurrent)
      else if (mayLoad) await load(isCurrent)
    } while (isWantedAgain)
    syncing = undefined
  }

  async function send(wanted: Pending, isCurrent: () => boolean): Promise<boolean> {
    pending = wanted
    const result = await sendWatchPartyCommand(wanted.command)
    if (!isCurrent()) return false
    if (result.ok || !result.retryable) pending = null
    if (result.ok) {
      nextSequence = Math.max(nextSequence, wanted.command.clientSequence + 1)
      refusal.value = ''
      wanted.confirmed()
      return true
    }
    refusal.value = wordsOf(result)
    return false
  }

  /** Gives whether it was sent. Before anything new, what nobody knows the end of is sent again as it was. */
  async function command(wish: Wish, confirmed = () => {}): Promise<boolean> {
    if (log.value?.phase !== 'ready' || isCommanding.value) return false
    // What became of it counts also when the phone was put away meanwhile.
    const isCurrent = captureSessionCurrency()
    const isHere = visit.capture()
    isCommanding.value = true
    const open = pending
    const isRepeated = open !== null && isSameWish(open.command, wish)
    let dropped = ''
    if (open && !isRepeated && !(await send(open, isCurrent))) {
      if (pending) {
        isCommanding.value = false
        if (isCurrent()) refusal.value = '上一条共看命令结果未知，请等待恢复或用相同内容重试'
        return false
      }
      dropped = `“${open.command.text ?? '我准备好了'}”未能发出：${refusal.value}`
    }
    const next = isRepeated ? open : { command: { partyId, clientSequence: nextSequence, ...wish }, confirmed }
    const isSent = isCurrent() && (await send(next, isCurrent))
    // Its words may have left the field, so nothing else tells of them.
    if (dropped && isCurrent()) refusal.value = [dropped, refusal.value].filter(Boolean).join('；')
    isCommanding.value = false
    if (isHere()) void sync()
    return isSent
  }

  onShow(() => {
    isAllowed.value = requireConsumerSession(currentRouteForRedirect(page))
    clearInterval(timer)
    if (!isAllowed.value || !partyId) return
    void sync()
    timer = setInterval(sync, SYNC_MS)
  })
  onHide(() => clearInterval(timer))
  onScopeDispose(() => clearInterval(timer))

  return {
    isAllowed,
    isSample,
    status: computed(() => status.value || refusal.value),
    snapshot: computed(() => log.value?.snapshot ?? null),
    canCommand: computed(() => log.value?.phase === 'ready' && !isCommanding.value),
    declareReady: () => command({ kind: 'ready', text: null }),
    async chat(text: string, confirmed?: () => void): Promise<boolean> {
      const words = text.trim()
      if (words) return command({ kind: 'chat', text: words }, confirmed)
      refusal.value = '共看聊天内容不能为空'
      return false
    },
  }
}
