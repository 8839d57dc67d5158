import { computed, nextTick, onScopeDispose, ref, shallowRef, watch } from 'vue'
import type { ChatDisplayMessage } from '../../chat/messages/display-message'
import type { ConversationView, LoadHistoryPage } from './screen-types'

interface OlderHistoryOptions {
  view: () => ConversationView
  /** The list is on the screen, and not still finding its place. */
  isPresented: () => boolean
  load: LoadHistoryPage
  /** Somebody wants to read what comes above. */
  onAsk: () => void
  onEnd: () => void
}

const SAY_FOR_MS = 1800
const ARM_WITHIN_MS = 1800
export const LOAD_FAILED = '历史加载失败，请重试。'

interface Request {
  id: number
  /** Somebody waits for it. */
  isVisible: boolean
  /** The rows in view have been noted: older ones may come in above them. */
  isArmed: boolean
  hasStarted: boolean
}

/** Loads older messages above those that are being read, and says what has come of it. */
export function useOlderHistory({ view, isPresented, load, onAsk, onEnd }: OlderHistoryOptions) {
  const request = shallowRef<Request>()
  const revision = ref(0)
  const feedback = ref('')
  const retryText = ref('')
  const hasReachedStart = ref(false)
  /** The rows that were there when somebody began to wait. */
  const known = shallowRef<ReadonlySet<string>>()
  let lastId = 0
  let feedbackTimer: ReturnType<typeof setTimeout> | undefined
  let armTimer: ReturnType<typeof setTimeout> | undefined

  const mayAsk = (): boolean => {
    const { pageVisible, historyPagingReady, hasOlder } = view()
    return pageVisible && historyPagingReady && hasOlder && isPresented()
  }

  function ask(isVisible: boolean): void {
    if (!mayAsk() || (isVisible && known.value)) return
    if (isVisible) {
      onAsk()
      say('')
      known.value = new Set(view().messages.map(({ id }) => id))
    }
    if (request.value) return
    request.value = { id: ++lastId, isVisible, isArmed: false, hasStarted: false }
    clearTimeout(armTimer)
    armTimer = setTimeout(() => {
      request.value = undefined
      finish(false, '消息列表暂未就绪。')
    }, ARM_WITHIN_MS)
  }

  function arm(id: number): void {
    if (request.value?.id !== id) return
    clearTimeout(armTimer)
    request.value.isArmed = true
    void run(request.value)
  }

  /** Another load may be in the way; then this one follows it. */
  async function run(own: Request): Promise<void> {
    if (!own.isArmed || own.hasStarted || view().loadingOlder) return
    own.hasStarted = true
    const isCurrent = (): boolean => request.value === own && view().pageVisible
    let error = ''
    const isLoaded = await load(
      own.isVisible ? undefined : 'background',
      () => isCurrent() && isPresented(),
      () => isCurrent() && known.value !== undefined,
    ).catch(() => {
      error = LOAD_FAILED
      return false
    })
    await nextTick()
    if (request.value !== own) return
    request.value = undefined
    revision.value += 1
    finish(isLoaded, error || (isLoaded ? '' : (view().olderError ?? '')))
    await nextTick()
    onEnd()
  }

  function finish(isLoaded: boolean, error: string): void {
    const { hasOlder, messages } = view()
    if (!error && !hasOlder) hasReachedStart.value = true
    const before = known.value
    if (!before) return
    known.value = undefined
    retryText.value = error
    if (error || (!isLoaded && hasOlder)) return
    const count = countAbove(messages, before)
    const start = hasOlder ? '' : '已到最早消息'
    if (count > 0) say(`已加载 ${count} 条更早消息${start && `，${start}`}`)
    else say(start || '本页没有新增消息')
  }

  function say(text: string): void {
    clearTimeout(feedbackTimer)
    retryText.value = ''
    feedback.value = text
    if (text) feedbackTimer = setTimeout(() => void (feedback.value = ''), SAY_FOR_MS)
  }

  /** The reader has gone back to the newest row. What is being loaded still comes in. */
  function leave(): void {
    if (known.value && !request.value?.hasStarted) reset()
    else say('')
  }

  /** Another chat, another person, or a hidden page. */
  function reset(): void {
    clearTimeout(armTimer)
    say('')
    known.value = undefined
    request.value = undefined
  }

  watch(
    () => view().loadingOlder,
    (isLoading) => void (!isLoading && request.value && run(request.value)),
  )
  // A chat that goes on an older one shows its own rows first.
  watch(
    () => view().deferredHistoryPrefix && mayAsk(),
    (isWanted) => isWanted && ask(false),
    { immediate: true, flush: 'post' },
  )
  onScopeDispose(reset)

  const retryLabel = computed(() => {
    const text = retryText.value || view().olderError || ''
    return !text || text === LOAD_FAILED ? '加载失败，点此重试' : `${text} 点击重试`
  })

  return {
    request,
    revision,
    feedback,
    retryText,
    retryLabel,
    hasReachedStart,
    isWaiting: computed(() => known.value !== undefined),
    ask: (): void => ask(true),
    arm,
    leave,
    reset,
    forgetStart: (): void => void (hasReachedStart.value = false),
  }
}

/** New rows above one that was there before. Greetings and notices are no messages. */
function countAbove(messages: readonly ChatDisplayMessage[], before: ReadonlySet<string>): number {
  const newest = messages.map(({ id }) => before.has(id)).lastIndexOf(true)
  const above = newest < 0 ? messages : messages.slice(0, newest)
  return above.filter(({ id, kind, assetNotice }) => !before.has(id) && kind !== 'welcome' && !assetNotice).length
}
