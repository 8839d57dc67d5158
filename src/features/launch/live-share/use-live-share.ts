/*
 * Keeps a page in step with the showing of a premiere by polling its status and binding or
 * unbinding the stream to match. `poll` asks, `take` and `takeFailure` turn the answer into a
 * phase, a player action and the next timer, and a separate timer stops the stream at the
 * announced change. Requests are made only while the page is shown and has a premiere id, one at a
 * time. `leave` ends timers, request and stream together when the page hides, unloads or changes
 * service. A viewer's pause is remembered across polls, so that an answer doesn't start the stream
 * against it.
 */
import { computed, shallowRef, watch } from 'vue'
import { isWorthRetrying } from '@/api/api-client-error'
import { apiBaseUrl, captureConsumerScope, consumerServiceContext } from '@/api/service-runtime'
import { isTapAwaited } from '@/components/consume/player-states'
import {
  fetchPremiereLiveShare,
  premiereLiveIdFromQuery,
  premiereLiveSharePath,
  type PremiereLiveShareResult,
  type PremiereLiveShareStatus,
} from '@/features/share/premiere-live-share'
import { createLatestRequestRunner } from '@/lib/latest-request'
import { monotonicNowMs, serverNowMs } from '@/platform/clock'
import { onHide, onLoad, onShow, onUnload } from '@/platform/page-host'
import { createLiveSharePlayer } from './live-share-player'

const SHORTEST_POLL_MS = 250
/**
 * It also stands in for the time left when the server names no next change.
 */
const LONGEST_POLL_MS = 30_000
/**
 * This is both the wait after a failed look and the least time between two starts of a failed
 * stream.
 */
const RETRY_MS = 5000

/**
 * `ready` means only that the server's state is known: the showing may be waiting, live or ended.
 */
export type LiveSharePhase = 'loading' | 'ready' | 'syncing' | 'unavailable' | 'error'

const STATUS_TEXTS: Record<Exclude<LiveSharePhase, 'ready'>, string> = {
  unavailable: '这场首映礼暂不可观看',
  error: '直播暂时无法读取，请重试',
  loading: '正在读取首映礼直播…',
  syncing: '正在同步放映进度',
}

/** Follows the showing of a premiere that anybody with a link may watch. `onSwitch`: the app talks to another service. */
export function useLiveShare(onSwitch: () => void) {
  const premiereId = shallowRef('')
  const status = shallowRef<PremiereLiveShareStatus | null>(null)
  const phase = shallowRef<LiveSharePhase>('loading')
  const isPausedByViewer = shallowRef(false)
  const requests = createLatestRequestRunner()
  const player = createLiveSharePlayer(
    () => premiereId.value,
    () => `${apiBaseUrl().replace(/\/$/, '')}${premiereLiveSharePath(premiereId.value)}/stitched.m3u8`,
  )
  let isShown = false
  let isAsking = false
  let pollTimer: ReturnType<typeof setTimeout> | undefined
  let changeTimer: ReturnType<typeof setTimeout> | undefined
  /** When the showing changes. */
  let changeAtMs: number | null = null
  // Before any start, the distance to the last one can't hold a start back.
  let startedAtMs = -Infinity

  const isLive = computed(() => phase.value === 'ready' && status.value?.state === 'live')
  // Both states let the viewer's tap start the stream anew, but only `failed` lets a poll do so.
  const isBroken = computed(() => ['failed', 'ended'].includes(player.snapshot.value.state))
  const statusText = computed(() => {
    if (phase.value !== 'ready') return STATUS_TEXTS[phase.value]
    return status.value?.state === 'ended' ? '正片放映已结束' : '等待正片放映'
  })
  const surfaceMessage = computed(() => {
    const { state } = player.snapshot.value
    return state === 'ended' ? STATUS_TEXTS.syncing : state === 'failed' ? '直播连接中断' : null
  })

  function start(): void {
    const streamKey = status.value?.streamKey
    // The end is checked against the server's clock too, so a change timer that fires late can't
    // let a stream begin after its time.
    if (!isLive.value || !streamKey || changeAtMs === null || serverNowMs() >= changeAtMs) return
    startedAtMs = monotonicNowMs()
    player.start(streamKey)
  }

  /** The network is back, or the server: the stream begins again by itself, though not at every try. */
  const mayStartAgain = (): boolean =>
    player.snapshot.value.state === 'failed' && monotonicNowMs() >= startedAtMs + RETRY_MS

  function forgetChange(): void {
    clearTimeout(changeTimer)
    changeAtMs = null
  }

  // The poll timer is left alone: each caller clears it or sets the next look itself.
  function stop(next: LiveSharePhase): void {
    forgetChange()
    phase.value = next
    isPausedByViewer.value = false
    player.stop()
  }

  function pollIn(ms: number): void {
    clearTimeout(pollTimer)
    pollTimer = setTimeout(() => void poll(), ms)
  }

  async function poll(): Promise<void> {
    clearTimeout(pollTimer)
    // While a request is under way nothing is queued; its answer sets the next timer, in place of
    // the one just cleared.
    if (!isShown || isAsking || !premiereId.value) return
    isAsking = true
    const scope = captureConsumerScope()
    const { current, value } = await requests.run((signal) => fetchPremiereLiveShare(premiereId.value, signal))
    // `isAsking` is not touched here, because `leave` has already reset it and a newer request may
    // hold it now.
    if (!current) return
    isAsking = false
    if (!isShown || captureConsumerScope() !== scope) return
    if (value.ok) take(value.data)
    else takeFailure(value)
  }

  function takeFailure(failure: Extract<PremiereLiveShareResult, { ok: false }>): void {
    // Without a known change there is no time left, so a failure then stops the stream at once.
    const leftMs = changeAtMs === null ? 0 : changeAtMs - serverNowMs()
    // Viewers don't notice a failed look: the stream may well go on.
    if (isWorthRetrying(failure) && isLive.value && leftMs > 0) return pollIn(Math.min(RETRY_MS, leftMs))
    status.value = null
    stop(failure.status === 404 ? 'unavailable' : 'error')
    // A 404 ends the polling until the page is shown again, the service changes or `retry` is
    // called.
    if (phase.value === 'error') pollIn(RETRY_MS)
  }

  function take(next: PremiereLiveShareStatus): void {
    status.value = next
    const { state, nextChangeAt, streamKey } = next
    const nextMs = nextChangeAt === null ? null : Date.parse(nextChangeAt)
    const leftMs = nextMs === null ? LONGEST_POLL_MS : nextMs - serverNowMs()
    // A live stream is played only with an end that still lies ahead; otherwise the page waits and
    // asks again after 250 ms.
    if (state === 'live' && (nextMs === null || leftMs <= 0)) {
      stop('syncing')
      return pollIn(SHORTEST_POLL_MS)
    }
    // The old change timer must go before a new one is set, or it would stop the stream at an
    // outdated time.
    forgetChange()
    phase.value = 'ready'
    if (state === 'live') {
      changeAtMs = nextMs
      changeTimer = setTimeout(takeChange, leftMs)
      // A stream that is bound and hasn't failed is left alone, so ordinary polls don't interrupt
      // it.
      if (!player.isBoundTo(streamKey) || mayStartAgain()) {
        // The new stream isn't loaded for a paused viewer; `togglePlayback` starts it on the next
        // tap.
        if (isPausedByViewer.value) player.stop()
        else start()
      }
    } else {
      isPausedByViewer.value = false
      player.stop()
    }
    // Read after the player was told what to do, so a stream just started again no longer counts
    // as failed. With 90 s left the next look is after 30 s, or after 5 s while the stream is
    // failed; with 100 ms left it is after 250 ms.
    const longestMs = player.snapshot.value.state === 'failed' ? RETRY_MS : LONGEST_POLL_MS
    if (state !== 'ended') pollIn(Math.min(longestMs, Math.max(SHORTEST_POLL_MS, leftMs)))
  }

  function takeChange(): void {
    // The stream goes before the question is asked, so a slow answer can't let it run past the
    // change.
    stop('syncing')
    void poll()
  }

  function togglePlayback(): void {
    // A tap pauses only when a picture has been seen and the player isn't itself waiting for a
    // tap.
    const isWatched = player.snapshot.value.firstFrameObserved && !isTapAwaited(player.snapshot.value)
    const streamKey = status.value?.streamKey
    if (!isLive.value || !streamKey) return
    if (!isPausedByViewer.value && !isBroken.value && isWatched) {
      isPausedByViewer.value = true
      return void player.pause()
    }
    isPausedByViewer.value = false
    if (!isBroken.value && player.isBoundTo(streamKey)) player.play()
    else start()
  }

  // Aborting makes a pending answer no longer current, and only then is the way free for the next
  // request.
  function leave(): void {
    clearTimeout(pollTimer)
    requests.abort()
    isAsking = false
    stop(premiereId.value ? 'loading' : 'unavailable')
  }

  // The answer to this look decides: it may restart a failed stream, bind another or end the
  // showing.
  watch(
    () => player.snapshot.value.state,
    (state) => {
      if (isShown && (state === 'ended' || state === 'failed')) void poll()
    },
  )

  const stopFollowingService = consumerServiceContext?.subscribe(() => {
    // Everything of the old service is stopped before `onSwitch` runs, and the premiere id is
    // kept, so the new service is asked about the same premiere.
    leave()
    onSwitch()
    status.value = null
    void poll()
  })

  // The invitation is left out of the check, since other keys can make a link invalid. An empty id
  // then blocks every poll.
  onLoad(({ inv: _invitation, ...query }) => {
    premiereId.value = premiereLiveIdFromQuery(query) ?? ''
    if (!premiereId.value) phase.value = 'unavailable'
  })
  onShow(() => {
    isShown = true
    void poll()
  })
  onHide(() => {
    isShown = false
    leave()
  })
  onUnload(() => {
    isShown = false
    leave()
    stopFollowingService?.()
    player.dispose()
  })

  return {
    premiereId,
    status,
    phase,
    isLive,
    isBroken,
    isPausedByViewer,
    statusText,
    surfaceMessage,
    surface: player.surface,
    command: player.command,
    snapshot: player.snapshot,
    retry: () => void poll(),
    start,
    togglePlayback,
  }
}
