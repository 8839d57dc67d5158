let frame: HTMLElement | null = null

/** The box that holds the whole app: the phone's screen, or a phone-wide part of a desktop window. */
export function appFrame(): HTMLElement | null {
  return frame
}

export function setAppFrame(element: HTMLElement | null): void {
  frame = element
}

export function readFrameSize(): { width: number; height: number } {
  if (!frame) return { width: window.innerWidth, height: window.innerHeight }
  return { width: frame.clientWidth, height: frame.clientHeight }
}
