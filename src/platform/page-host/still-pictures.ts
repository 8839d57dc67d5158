/**
 * Puts the last frame of each video that is seen in a page over it. The page's players end with the page, and it would
 * go black while it still moves away.
 */
export function keepVideoPictures(page: HTMLElement): void {
  for (const video of page.querySelectorAll('video')) {
    const isSeen = video.readyState >= HTMLMediaElement.HAVE_CURRENT_DATA && video.offsetWidth > 0
    if (isSeen) video.after(pictureOf(video))
  }
}

function pictureOf(video: HTMLVideoElement): HTMLCanvasElement {
  const picture = document.createElement('canvas')
  picture.width = video.videoWidth
  picture.height = video.videoHeight
  picture.getContext('2d')?.drawImage(video, 0, 0)
  const { objectFit, objectPosition, zIndex, opacity, visibility } = getComputedStyle(video)
  const { offsetLeft: left, offsetTop: top, offsetWidth: width, offsetHeight: height } = video
  Object.assign(picture.style, {
    objectFit,
    objectPosition,
    zIndex,
    opacity,
    visibility,
    position: 'absolute',
    left: `${left}px`,
    top: `${top}px`,
    width: `${width}px`,
    height: `${height}px`,
  })
  return picture
}
