/*
 * Feeds deviceProfile one system description per row and checks the boolean it returns.
 */
import { expect, it } from 'vitest'
import { deviceProfile } from './device-profile'

// The family is checked first, so the web row gives false although its Android name and Huawei
// brand would pass the later tests.
it.each([
  ['the web build, whatever phone it runs on', { family: 'web', osName: 'android', brand: 'HUAWEI' }, false],
  ['HarmonyOS, whoever made it', { family: 'app-harmony', brand: 'Other' }, true],
  ['HarmonyOS as an Android app sees it', { family: 'app', osName: 'HarmonyOS' }, true],
  ['an iPhone', { family: 'app', platform: 'ios', brand: 'Apple' }, false],
  ['Android by Huawei', { family: 'app-plus', platform: 'Android', deviceBrand: '华为' }, true],
  ['Android with EMUI', { family: 'app', osName: 'android', romName: 'EMUI 12' }, true],
  ['another Android', { family: 'app', osName: 'android', brand: 'Other', system: 'Android 14' }, false],
])('%s', (_name, system, expected) => {
  expect(deviceProfile(system)).toBe(expected)
})
