/** Confirms each revision once, two frames after its text came on screen. */
export function createRenderCheck(options: {
  /** 0: nothing is to be confirmed. */
  revision(): number
  isBodyVisible(): boolean
  confirm(revision: number): void
}) {
  let confirmed = 0
  let isWaiting = false

  function check(): void {
    const revision = options.revision()
    if (isWaiting || revision === 0 || revision === confirmed || !options.isBodyVisible()) return
    isWaiting = true
    requestAnimationFrame(() => requestAnimationFrame(() => finish(revision)))
  }

  function finish(revision: number): void {
    isWaiting = false
    if (options.revision() !== revision) return check()
    if (!options.isBodyVisible()) return
    confirmed = revision
    options.confirm(revision)
  }

  return { check }
}
