/*
 * Two phones join the same stream at different times and have to show the same second of it. The
 * expected second is worked out from the start time that the service reports, and each phone's
 * record of its film is held against it. The record of seeks also shows that a phone is not
 * corrected too often.
 */
import { expect, it } from 'vitest'
import { openApp } from './support/app'
import { openPremierePhone, type PremierePhone } from './support/premiere-phone'

interface Evening {
  room: string
  row?: { startMs: number }
}

/** A premiere of one stream that has begun some seconds ago, and the second of it that everybody should see. */
async function beginEvening(secondsAgo: number) {
  const desk = await openApp({ path: '/pages/launch/conference' })
  const { room, row } = (await desk.service.call('POST', '/dev/premieres', {
    kind: 'stitched',
    inSeconds: -secondsAgo,
  })) as Evening
  const startMs = row?.startMs ?? 0
  // With a start at 1,000,000 ms, the moment 1,020,000 ms gives 20 - 3 = 17.
  const secondAt = (atMs: number): number => (atMs - startMs) / 1000 - 3
  const enter = (seekMs = 0) => openPremierePhone({ as: 'chenmo', meets: desk, path: room, seekMs })
  return { enter, secondAt }
}

const isTogether = async (phone: PremierePhone, secondAt: (atMs: number) => number): Promise<boolean> => {
  // Without a record both numbers are 0, which is far too old, so the answer is false and the poll
  // goes on.
  const [atMs, second] = (await phone.readFilm()).seen.at(-1) ?? [0, 0]
  // The last entry must be fresh, too: a film that stands still would otherwise pass with an old
  // entry that was right in its time.
  return Date.now() - atMs < 1000 && Math.abs(secondAt(atMs) - second) < 2
}

it.each([0, 3000])('shows one second on two phones that join at different ones; a seek takes %s ms', async (seekMs) => {
  const { enter, secondAt } = await beginEvening(8)
  const first = await enter(seekMs)
  await expect.poll(first.readSecond, { timeout: 60_000 }).toBeGreaterThan(12)
  const second = await enter(seekMs)
  await expect.poll(second.readSecond, { timeout: 60_000 }).toBeGreaterThan(35)
  for (const phone of [first, second]) {
    // One that was held up is led back at its next correction.
    await expect.poll(() => isTogether(phone, secondAt), { timeout: 20_000 }).toBe(true)
    const { seen, soughtAtMs } = await phone.readFilm()
    // Whoever joins late must not be shown the beginning first.
    expect(seen[0]?.[1]).toBeGreaterThan(5)
    // Seeks at 1000, 11500 and 22000 ms give two pauses of 10500. With fewer than two seeks there
    // is no pause, and `Infinity` lets the check pass.
    const pauses = soughtAtMs.slice(1).map((atMs, index) => atMs - (soughtAtMs[index] ?? 0))
    expect(Math.min(...pauses, Infinity)).toBeGreaterThan(9900)
  }
})
