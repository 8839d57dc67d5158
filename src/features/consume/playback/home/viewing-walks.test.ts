import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { createChance, seedsOr } from '../../../../../tests/support/chance'
import { openPhoneFeed } from '../../../../../tests/support/phone-feed'

const LOOK_MS = 250
/** So long a video may stand still without a word. */
const SILENCE_MS = 1750

beforeEach(() => void vi.useFakeTimers({ now: Date.parse('2026-12-01T08:00:00Z') }))
afterEach(() => void vi.useRealTimers())

/** Somebody swipes, scrubs, leaves and comes back, while the network goes, addresses end and the list changes. */
async function watchAtRandom(seed: number) {
  const chance = createChance(seed)
  const phone = openPhoneFeed(chance)
  const { feed, video } = phone
  const trail: string[] = []
  /** What the viewer wants, and what they know. `mayStartOver`: the video may begin anew. */
  const viewer = { wants: true, isHere: true, isDragging: false, second: 0, mayStartOver: true, silentMs: 0 }
  /**
   * What lies over the feed: a list that hides it, and a sheet behind which a preview has ended. `hasJustGone`: a video that was
   * loading behind the list hasn't shown its first picture yet.
   */
  const above = { isHidden: false, hasJustGone: false, hasEnd: false }
  let askedBeforeHide = 0
  let hadFailed = false

  phone.onActivation(() => {
    viewer.mayStartOver = true
    if (viewer.isHere) Object.assign(viewer, { wants: true, isDragging: false, second: 0, silentMs: 0 })
  })
  phone.onPreviewEnded(() => {
    const answer = chance.pick(['replay', 'replay', 'stay'] as const)
    if (answer === 'stay') {
      viewer.wants = false
      above.hasEnd = true
    }
    return answer
  })

  function faults(): string[] {
    const { message, canRetry, showLoading, isLoadingLong, playbackRequested } = feed.getSnapshot()
    const { wants, isHere, isDragging, silentMs } = viewer
    const source = video.source()
    const isPlaying = video.isPlaying()
    const isSeen = isHere && !above.isHidden
    const checks: [boolean, string][] = [
      [!isHere && source !== undefined, 'a hidden feed holds a video'],
      [!isHere && phone.requestCount() > askedBeforeHide, 'a hidden feed asks the server'],
      [source !== undefined && source.mediaId !== phone.work()?.releaseId, 'the video belongs to another entry'],
      [isHere && playbackRequested !== wants, 'it took a wish wrongly'],
      [isPlaying && !(isSeen && wants), 'it plays against the wish'],
      [isPlaying && isDragging, 'it plays under the finger'],
      [isPlaying && message !== null, 'it plays, and says that it can not'],
      [canRetry && message === null, 'it offers a retry without a word'],
      [showLoading && !(isHere && wants && message === null), 'it says that it loads, and does not'],
      [showLoading && isPlaying && !video.isWaiting() && !above.hasJustGone, 'it says that it loads, and plays'],
      [isLoadingLong && !showLoading, 'it loads for long, and does not load'],
      [silentMs > SILENCE_MS, 'it stands still without a word'],
    ]
    return checks.filter(([isFault]) => isFault).map(([, text]) => text)
  }

  /** Whether the video goes on where it was. */
  function followPlace(): string[] {
    const seconds = video.seconds()
    const wasAt = viewer.second
    const isThere = Math.abs(seconds - wasAt) <= 1
    const isFromStart = seconds <= 1 && (viewer.mayStartOver || wasAt >= 59)
    Object.assign(viewer, { second: seconds, mayStartOver: false })
    return isThere || isFromStart ? [] : [`it was at ${wasAt}, and goes on at ${seconds}`]
  }

  function look(passedMs = 0): void {
    const { message, showLoading } = feed.getSnapshot()
    if (passedMs > 0) above.hasJustGone = false
    // After two refused addresses the viewer begins anew.
    if (message === '播放地址已失效，请重试') viewer.mayStartOver = true
    if (message === '当前短剧无法观看' && viewer.isHere) viewer.wants = false
    const isStill = !video.isPlaying() || video.isWaiting()
    const isSeen = viewer.isHere && !above.isHidden
    const isWaiting = isStill && isSeen && viewer.wants && !viewer.isDragging && phone.hasVideo()
    viewer.silentMs = isWaiting && !message && !showLoading ? viewer.silentMs + passedMs : 0
    const found = [...faults(), ...(video.isPlaying() ? followPlace() : [])]
    expect(found, trail.slice(-12).join('\n')).toEqual([])
  }

  async function pass(ms: number): Promise<void> {
    for (let passed = 0; passed < ms; passed += LOOK_MS) {
      await vi.advanceTimersByTimeAsync(LOOK_MS)
      look(LOOK_MS)
    }
    if (ms > 0) note(`${ms} ms`)
  }

  function note(deed: string): void {
    const { player, descriptorState, message, showLoading } = feed.getSnapshot()
    const shown = [video.shown(), player.state, descriptorState.status, message, showLoading && 'loading']
    trail.push(
      `${deed}: ${shown.filter(Boolean).join(', ')} ${JSON.stringify({ ...viewer, ...above, ...phone.describe() })}`,
    )
  }

  /** What has ended behind a sheet is wanted again once nothing lies over it, or the feed was left. */
  function wantAgain(): boolean {
    const isWanted = above.hasEnd && feed.getSnapshot().player.state === 'ended'
    above.hasEnd = false
    viewer.wants ||= isWanted
    return isWanted
  }

  function closeSheet(): void {
    if (!viewer.isHere || viewer.isDragging) return
    if (wantAgain()) viewer.second = 55
    feed.goOnAfterEnd()
  }

  function coverWithList(): void {
    if (!viewer.isHere || viewer.isDragging) return
    above.isHidden = !above.isHidden
    above.hasJustGone = !above.isHidden
    feed.setCovered(above.isHidden)
  }

  function hide(): void {
    if (!viewer.isHere) return
    wantAgain()
    const keepsPlace = chance.isIn(0.4)
    hadFailed = feed.getSnapshot().player.state === 'failed'
    feed.hide(keepsPlace)
    askedBeforeHide = phone.requestCount()
    viewer.mayStartOver ||= !keepsPlace
    Object.assign(viewer, { isHere: false, isDragging: false })
  }

  function show(): void {
    if (viewer.isHere) return
    feed.show()
    viewer.isHere = true
    // A video that had failed waits for a tap.
    if (hadFailed) viewer.wants = feed.getSnapshot().playbackRequested
  }

  function toggle(): void {
    const isPaused = feed.getSnapshot().player.state === 'paused'
    if (feed.togglePlayback()) viewer.wants = isPaused || !viewer.wants
  }

  function retry(): void {
    const { canRetry, isLoadingLong } = feed.getSnapshot()
    if (viewer.isHere && (canRetry || isLoadingLong)) feed.retry()
  }

  function drag(): void {
    const isStarting = viewer.wants && ['ready', 'paused'].includes(feed.getSnapshot().player.state)
    if (!isStarting) viewer.isDragging = feed.beginSeekGesture()
  }

  function move(): void {
    const target = chance.pick([3, 20, 44]) ?? 0
    if (feed.seekActiveTo(target)) viewer.second = target
  }

  function drop(): void {
    if (!viewer.isDragging) return
    viewer.second = chance.pick([0, 5, 31, 50]) ?? 0
    viewer.isDragging = false
    feed.endSeekGesture(viewer.second)
  }

  const swipe = (): void => void (viewer.isHere && phone.swipe(chance.pick([1, 1, -1]) ?? 1))

  async function tryAgain(): Promise<void> {
    for (let tries = 0; tries < 3 && !video.isPlaying(); tries += 1) {
      retry()
      if (!viewer.wants) toggle()
      await pass(20_000)
    }
  }

  /** With a good network and a server that answers, everybody sees what they want. */
  async function end(): Promise<void> {
    phone.recover()
    drop()
    show()
    if (above.isHidden) coverWithList()
    await pass(21_000)
    if (!viewer.wants || feed.getSnapshot().message !== null) await tryAgain()
    // It may have moved to a new address a moment ago.
    if (!video.isPlaying()) await pass(1000)
    const isTold = feed.getSnapshot().message !== null || !phone.work()
    expect(phone.hasVideo() ? video.isPlaying() : isTold, trail.slice(-5).join('\n')).toBe(true)
    feed.dispose()
    const before = phone.requestCount()
    await vi.advanceTimersByTimeAsync(60_000)
    expect([video.source(), vi.getTimerCount(), phone.requestCount()]).toEqual([undefined, 0, before])
  }

  const usual = [swipe, toggle, drag, move, drop, drop, hide, show, show, retry, closeSheet, coverWithList]
  const behindList = [hide, show, show, coverWithList]
  phone.start()
  for (let step = 0; step < 40; step += 1) {
    const deed = chance.pick(chance.isIn(0.6) ? (above.isHidden ? behindList : usual) : phone.events)
    deed?.()
    note(deed?.name ?? '')
    look()
    await pass(chance.pick([0, 0, 250, 500, 3000, 12_000]) ?? 0)
  }
  await end()
}

// Of any four, these miss the fewest lines that somebody takes out of the playback.
// After a change of it, let some thousand others watch: SEEDS=1-3000
it.each(seedsOr([18, 107, 209, 222]))('shows everybody what they want to see, where they were: %i', watchAtRandom)
