/**
 * The system's own screens, such as its album, send the app to the background. It is back before they answer, and what
 * it does on its return may well get in the way of the answer.
 */
export async function coverApp<Answer>(work: () => Promise<Answer>): Promise<Answer> {
  setHidden(true)
  try {
    return await work()
  } finally {
    setHidden(false)
  }
}

function setHidden(isHidden: boolean): void {
  if (isHidden) {
    Object.defineProperty(document, 'hidden', { configurable: true, value: true })
    Object.defineProperty(document, 'visibilityState', { configurable: true, value: 'hidden' })
  } else {
    Reflect.deleteProperty(document, 'hidden')
    Reflect.deleteProperty(document, 'visibilityState')
  }
  document.dispatchEvent(new Event('visibilitychange'))
}
