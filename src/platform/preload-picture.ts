/** Loads a picture ahead, so that it shows at once later. A cancelled load tells nothing. */
export function preloadPicture(url: string, onDone: (isLoaded: boolean) => void): { cancel(): void } {
  const picture = new Image()
  picture.onload = () => onDone(true)
  picture.onerror = () => onDone(false)
  picture.src = url
  return {
    cancel() {
      picture.onload = null
      picture.onerror = null
      picture.src = ''
    },
  }
}
