interface LongPressSettings {
  afterMs: number
  /** A finger that moves farther scrolls. */
  slopPx: number
}

/** Tells a finger that rests from one that taps or scrolls. The tap that ends a long press, or a scroll, is not a tap. */
export function createLongPress({ afterMs, slopPx }: LongPressSettings) {
  let timer: ReturnType<typeof setTimeout> | undefined
  let start: { x: number; y: number } | undefined
  let isTapTaken = false

  function stop(): void {
    clearTimeout(timer)
    start = undefined
  }

  function take(): void {
    stop()
    isTapTaken = true
  }

  return {
    stop,
    take,
    /** The next tap is one again: not every press, and no menu key, ends in a tap. */
    forget: (): void => void (isTapTaken = false),
    begin({ touches }: TouchEvent, onPress: () => void): void {
      stop()
      isTapTaken = false
      const touch = touches[0]
      if (!touch) return
      start = { x: touch.clientX, y: touch.clientY }
      timer = setTimeout(() => {
        take()
        onPress()
      }, afterMs)
    },
    move({ touches }: TouchEvent): void {
      const touch = touches[0]
      if (touch && start && Math.hypot(touch.clientX - start.x, touch.clientY - start.y) > slopPx) take()
    },
    /** Whether a tap is one. Asked once for each. */
    isTap(): boolean {
      const isTap = !isTapTaken
      isTapTaken = false
      return isTap
    },
  }
}
