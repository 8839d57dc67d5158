/*
 * Copies a recording into the app's own files, reloads the page, and reads a part of it back
 * through its local URL. The path is the one thing carried over the reload by the test.
 */
import { expect, it } from 'vitest'
import { openApp } from './support/app'

it('keeps a recording over a restart, and can play it', async () => {
  const { page } = await openApp()
  const path = await page.evaluate(async () => {
    const take = URL.createObjectURL(new Blob(['a voice'], { type: 'audio/wav' }))
    const copy = await window.tavloShell?.modules.nativeFiles?.copy(take, '_doc/takes', '1.wav')
    return copy?.fullPath ?? ''
  })
  await page.reload()
  await page.waitForFunction(() => window.tavloShell?.ready.then(() => true))
  const file = await page.evaluate(async (kept) => {
    const found = await window.tavloShell?.modules.nativeFiles?.open(kept)
    // Both ends of a range count: bytes 2 to 6 of the seven in "a voice" are "voice", answered
    // with status 206 for a part.
    const played = await fetch(found?.localUrl ?? '', { headers: { Range: 'bytes=2-6' } })
    return { size: found?.size, status: played.status, piece: await played.text() }
  }, path)
  expect(file).toEqual({ size: 7, status: 206, piece: 'voice' })
})
