const STUCK_MS = 5000
/** After a rebind the video must really have moved before it can count as stuck again. */
const RECOVERED_SECONDS = 2

export interface PlayingPlace {
  readonly surfaceId: string
  readonly positionSeconds: number
}

/** Notices a video that says it plays and doesn't move. `readPlace` gives nothing while it may stand still. */
export function createStallWatchdog(readPlace: () => PlayingPlace | null, onStuck: (place: PlayingPlace) => void) {
  let timer: ReturnType<typeof setTimeout> | undefined
  let watched: PlayingPlace | undefined
  let isRecovering = false
  let lowestSeconds: number | undefined

  function stopTimer(): void {
    clearTimeout(timer)
    timer = undefined
  }

  function update(): void {
    const place = readPlace()
    if (!place) {
      stopTimer()
      lowestSeconds = undefined
      return
    }
    if (isRecovering && !hasRecovered(place)) return stopTimer()
    if (timer !== undefined && isSamePlace(place, watched)) return
    stopTimer()
    watched = place
    timer = setTimeout(() => check(place), STUCK_MS)
  }

  function hasRecovered({ positionSeconds }: PlayingPlace): boolean {
    lowestSeconds = Math.min(lowestSeconds ?? positionSeconds, positionSeconds)
    if (positionSeconds - lowestSeconds < RECOVERED_SECONDS) return false
    isRecovering = false
    return true
  }

  function check(place: PlayingPlace): void {
    timer = undefined
    if (!isSamePlace(place, readPlace())) return
    isRecovering = true
    lowestSeconds = undefined
    onStuck(place)
  }

  return {
    update,
    reset(): void {
      stopTimer()
      isRecovering = false
      lowestSeconds = undefined
    },
  }
}

function isSamePlace(one: PlayingPlace, other: PlayingPlace | null | undefined): boolean {
  return one.surfaceId === other?.surfaceId && one.positionSeconds === other.positionSeconds
}
