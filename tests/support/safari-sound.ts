/**
 * Runs in the page, before any of its scripts. Safari gives sound to a video, not to a page: to one that is made, muted or played
 * within a tap.
 */
export function giveSoundLikeSafari(): void {
  const free = new WeakSet<HTMLMediaElement>()
  const isTapped = (): boolean => window.event?.type === 'click' && window.event.isTrusted

  const create = document.createElement.bind(document)
  document.createElement = (name: string, options?: ElementCreationOptions) => {
    const element = create(name, options)
    if (element instanceof HTMLMediaElement && isTapped()) free.add(element)
    return element
  }

  const { prototype } = HTMLMediaElement
  const muted = Object.getOwnPropertyDescriptor(prototype, 'muted')
  Object.defineProperty(prototype, 'muted', {
    get: muted?.get,
    set(this: HTMLMediaElement, isMuted: boolean) {
      if (isMuted !== this.muted && isTapped()) free.add(this)
      muted?.set?.call(this, isMuted)
    },
  })
  const { play } = prototype
  prototype.play = async function (this: HTMLMediaElement) {
    if (isTapped()) free.add(this)
    if (!this.muted && !free.has(this)) throw new DOMException('Wants a tap', 'NotAllowedError')
    return play.call(this)
  }
}
