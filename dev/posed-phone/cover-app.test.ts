/*
 * Checks the order of events around a covered app: it is hidden before the work starts, and shown
 * again before the caller gets the picture or the error.
 */
import { expect, it } from 'vitest'
import { coverApp } from './cover-app'

it.each(['chosen', 'cancelled'])('has the app back in front before it hears that a picture was %s', async (answer) => {
  const events: unknown[] = []
  const note = () => events.push(document.hidden ? 'app hidden' : 'app shown')
  document.addEventListener('visibilitychange', note)
  const album = coverApp(async () => {
    events.push('album')
    if (answer === 'cancelled') throw new Error(answer)
    return answer
  })
  // A rejection is noted by its message, so one expectation fits both outcomes.
  await album.then(
    (picture) => events.push(picture),
    (error: Error) => events.push(error.message),
  )
  document.removeEventListener('visibilitychange', note)
  expect(events).toEqual(['app hidden', 'album', 'app shown', answer])
})
