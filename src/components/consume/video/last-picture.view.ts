import { drawOpening } from '../neighbour/opening-canvas.view'
import { PLAYBACK_PAINTED, videoRegionOf } from '../neighbour/opening-mark'

const HAVE_CURRENT_DATA = 2

/** A card that leaves without its video keeps the last picture of it, until nobody sees the card or it plays again. */
export function leaveLastPicture(video: HTMLVideoElement, root: HTMLElement): void {
  const region = videoRegionOf(root)
  const isSeen = video.readyState >= HAVE_CURRENT_DATA && video.style.opacity !== '0'
  const picture = region && isSeen ? drawOpening(video) : undefined
  if (!region || !picture) return
  Object.assign(picture.style, { position: 'absolute', inset: '0', objectFit: video.style.objectFit })
  // Below the place where the card's next video will be.
  const surface = [...region.children].find((part) => part.contains(root))
  region.insertBefore(picture, surface ?? null)

  const remove = (): void => {
    observer.disconnect()
    region.removeEventListener(PLAYBACK_PAINTED, remove)
    picture.remove()
  }
  const observer = new IntersectionObserver((entries) => {
    if (!entries.at(-1)?.isIntersecting) remove()
  })
  region.addEventListener(PLAYBACK_PAINTED, remove)
  observer.observe(region)
}
