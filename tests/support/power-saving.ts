/**
 * Runs in the page. A phone that saves power starts a video only inside a tap, also without sound, and from then on whenever
 * it is told to. The next video wants a tap of its own.
 */
export function savePower(): void {
  const { play } = HTMLMediaElement.prototype
  const started = new WeakSet<HTMLMediaElement>()
  const { port1: tapEnd, port2: afterTap } = new MessageChannel()
  let isInTap = false
  tapEnd.onmessage = () => (isInTap = false)
  addEventListener(
    'click',
    () => {
      isInTap = true
      afterTap.postMessage(null)
    },
    { capture: true },
  )
  HTMLMediaElement.prototype.play = async function (this: HTMLMediaElement) {
    if (isInTap) started.add(this)
    if (this instanceof HTMLVideoElement && !started.has(this)) throw new DOMException('Tap first', 'NotAllowedError')
    return play.call(this)
  }
}
