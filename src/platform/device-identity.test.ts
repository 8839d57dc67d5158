/*
 * Checks how facts about a device become the label in the list of devices, and how the device id
 * survives a storage that refuses to write.
 */
import { expect, it, vi } from 'vitest'
import { buildDeviceLabel, classifyOs, readDeviceIdentity, type DeviceFacts } from './device-identity'

const WINDOWS_CHROME = 'Mozilla/5.0 (Windows NT 10.0; Win64; x64) AppleWebKit/537.36 Chrome/150.0 Safari/537.36'

// The second row shows that a brand which already begins the model isn't repeated, whatever its
// case. The Edge row also names Chrome and Safari, so it depends on the order of the patterns.
it.each<[DeviceFacts, string]>([
  [{ nativePlatform: 'harmony', deviceModel: 'Pad 7', deviceBrand: 'ACME' }, 'Tavlo App · ACME Pad 7 · HarmonyOS'],
  [{ nativePlatform: 'harmony', deviceModel: 'ACME Pad 7', deviceBrand: 'acme' }, 'Tavlo App · ACME Pad 7 · HarmonyOS'],
  [{ nativePlatform: 'harmony', deviceModel: 'Unknown', deviceBrand: 'ACME' }, 'Tavlo App · HarmonyOS'],
  [{ osName: 'android', deviceModel: 'Pad\u0000 7 ' }, 'Tavlo App · Pad 7 · Android'],
  [{}, 'Tavlo App'],
  [{ platform: 'web', userAgent: WINDOWS_CHROME }, 'Chrome · Windows'],
  [{ platform: 'web', userAgent: `${WINDOWS_CHROME} Edg/150.0` }, 'Edge · Windows'],
  [{ platform: 'web', userAgent: '' }, '网页浏览器'],
])('calls the device of %j "%s"', (facts, label) => {
  expect(buildDeviceLabel(facts).deviceLabel).toBe(label)
})

it('cuts a long name, never the system behind it', () => {
  const { deviceLabel } = buildDeviceLabel({
    nativePlatform: 'android',
    deviceModel: '机'.repeat(80),
    deviceBrand: '牌'.repeat(80),
  })
  const name = deviceLabel.slice('Tavlo App · '.length)
  // Brand and model are each cut to 64. " · Android" takes 10 of the 119, which leaves 109: 64 for
  // the brand, a space and 44 for the model.
  expect(name).toHaveLength(119)
  expect(name.endsWith('机 · Android')).toBe(true)
})

it('takes an iPhone for one although it names other systems too', () => {
  expect(classifyOs('Mozilla/5.0 (iPhone; CPU iPhone OS 18_0 like Mac OS X)')).toBe('iOS')
})

it('keeps the device id, also for this run when storage is full', () => {
  localStorage.clear()
  const full = vi.spyOn(Storage.prototype, 'setItem').mockImplementation(() => {
    throw new Error('full')
  })
  const { deviceId } = readDeviceIdentity()
  expect(readDeviceIdentity().deviceId).toBe(deviceId)
  full.mockRestore()
  // With storage working again, this call writes the id that was so far only remembered.
  readDeviceIdentity()
  expect(JSON.parse(localStorage.getItem('lumo.auth.device-id') ?? '')).toBe(deviceId)
})
