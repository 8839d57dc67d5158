/** True in a page once its first video plays. */
export const VIDEO_PLAYS = `document.querySelector('video')?.currentTime > 0`

/** For pages: `timeUntilShown(find)` gives how many milliseconds pass until the video that `find` gives shows a picture. */
export const SHOWN_VIDEO = `
  const timeUntilShown = (findVideo) => new Promise((resolve) => {
    const startedAt = performance.now()
    const look = () => {
      const video = findVideo()
      const isShown = video?.readyState > 1 && video.style.opacity !== '0'
      if (isShown) resolve(performance.now() - startedAt)
      else requestAnimationFrame(look)
    }
    look()
  })
  const findWatched = (route) =>
    document.querySelector('[data-route="pages/consume/' + route + '"] .card-frame:not([inert]) [data-home-webview-video-root] video')
`
