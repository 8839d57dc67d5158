/*
 * Drives the telemetry with made-up player snapshots and compares the names of the events that
 * each snapshot sets off. The cases build on the order of their calls, since what was told before
 * decides what is told next. The last group checks apart from that which texts count as a build
 * identity.
 */
import { afterEach, expect, it } from 'vitest'
import { BUILD_SETTINGS } from '@/lib/build-settings'
import type { StagePlayerSnapshot } from './live/live-controller-types'
import { createPremiereDeviceTelemetry, readPremiereBuildIdentity } from './premiere-device-telemetry'

const identity = { premiereId: 'p1', programItemId: 'i1', mediaId: 'm1', mediaGeneration: 1, deliveryId: 'd1' }
const item = { ...identity, itemType: 'episode_clip' }
const build = {
  packageName: 'tavlo',
  versionName: '1.2.0',
  versionCode: 12,
  releaseId: 'r-1',
  sourceSha: 'a'.repeat(40),
  bindingSha256: 'b'.repeat(64),
}

type Told = { event: string; positionSeconds?: number; itemType?: string }

/**
 * The sink strips the prefix and parses the rest, so a line that isn't JSON fails the case at
 * once. `observe` returns only the events of its own call, by cutting `lines` at the length it had
 * before.
 */
function openTelemetry(enabled = true) {
  const lines: Told[] = []
  const sink = (line: string) => lines.push(JSON.parse(line.replace(/^LUMO_PREMIERE /, '')) as Told)
  const telemetry = createPremiereDeviceTelemetry({ enabled, sink, buildIdentity: build })
  const observe = (positionSeconds: number, change: Partial<StagePlayerSnapshot> = {}): string[] => {
    const film = {
      identity,
      durationSeconds: 48,
      positionSeconds,
      firstFrameObserved: true,
      audioBound: false,
      isTapAwaited: false,
    }
    const from = lines.length
    telemetry.observePlayer({ ...film, state: 'playing', unavailableReason: null, ...change })
    return lines.slice(from).map(({ event }) => event)
  }
  return { telemetry, lines, observe }
}

// The settings object is shared by the cases, so what one of them writes has to be cleared again.
afterEach(() => void Object.assign(BUILD_SETTINGS, { LUMO_DIAGNOSTICS_BUILD_IDENTITY: '' }))

it('tells each thing once, and the position by whole seconds, also backwards', () => {
  const { telemetry, lines, observe } = openTelemetry()
  telemetry.setAuthoritativeItem(item)
  expect(observe(12.1)).toEqual(['device-identity', 'bound', 'first-frame', 'progress'])
  // 12.9 falls in second 12, just as 12.1 did, and tells nothing. 13 and 5.5 each differ from the
  // second before, and the direction doesn't matter.
  expect([observe(12.9), observe(13), observe(5.5)]).toEqual([[], ['progress'], ['progress']])
  telemetry.setAuthoritativeItem({ ...item, itemType: 'promo' })
  expect(observe(6)).toEqual(['progress'])
  expect(lines.at(-1)).toMatchObject({ itemType: 'promo', positionSeconds: 6 })
  const [failed, ended] = [{ state: 'unavailable' }, { state: 'ended' }] as const
  // A failure is told for each snapshot that carries it, while the end is remembered and told
  // once. The position stays in second 6, so no progress mixes in.
  expect([observe(6, failed), observe(6, failed)]).toEqual([['failed'], ['failed']])
  expect([observe(6, ended), observe(6, ended)]).toEqual([['ended'], []])
  // Another program item is another film, so binding and first frame come again. The device line
  // doesn't, as it is told once per telemetry.
  telemetry.setAuthoritativeItem({ ...item, programItemId: 'i2' })
  expect(observe(0, { identity: { ...identity, programItemId: 'i2' } })).toEqual(['bound', 'first-frame', 'progress'])
})

it('keeps quiet unless it is switched on, and about films that are not on', () => {
  const { telemetry, observe } = openTelemetry(false)
  telemetry.setAuthoritativeItem(item)
  expect(observe(1)).toEqual([])
  // The item set while it was off still counts, so no second call is needed before the film is
  // heard.
  telemetry.setEnabled(true)
  expect(observe(1, { identity: { ...identity, mediaGeneration: 2 } })).toEqual([])
  expect(observe(1)).toContain('bound')
  telemetry.setEnabled(false)
  // Switching off forgot the item, and switching on doesn't bring it back.
  telemetry.setEnabled(true)
  expect(observe(2)).toEqual([])
  for (const wrong of [{ itemType: 'credits' }, { mediaId: 'm/1' }]) {
    telemetry.setAuthoritativeItem({ ...item, ...wrong })
    expect(observe(3)).toEqual([])
  }
})

// Padding with spaces leaves the JSON valid, so that row fails by its length of 1025 alone. The 7
// parses too, but is no object.
it.each([
  ['as it is', JSON.stringify(build), build],
  ['with a digest in capitals', JSON.stringify({ ...build, sourceSha: 'A'.repeat(40) }), undefined],
  ['that is too long', JSON.stringify(build).padEnd(1025), undefined],
  ['that is no record', '7', undefined],
])('reads the identity of a build %s', (_name, setting, expected) => {
  Object.assign(BUILD_SETTINGS, { LUMO_DIAGNOSTICS_BUILD_IDENTITY: setting })
  expect(readPremiereBuildIdentity()).toEqual(expected)
})
