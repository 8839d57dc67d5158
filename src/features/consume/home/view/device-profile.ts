import { readSystemInfo, type SystemInformation } from '@/platform/system-info'

const APP_FAMILIES = ['app', 'app-plus', 'app-harmony']

/** Whether whole dramas go by the phone maker's own word: on HarmonyOS, and on Android by Huawei. */
export function deviceProfile(system: SystemInformation | undefined = readSystemInfo()): boolean {
  const family = system?.family?.toLowerCase() ?? ''
  if (!APP_FAMILIES.includes(family)) return false
  const names = textOf(system?.osName, system?.platform)
  const versions = textOf(system?.system, system?.romName)
  if (family === 'app-harmony' || /^harmony(os)?$/m.test(names)) return true
  if (/^ios$/m.test(names)) return false
  const isAndroid = /^android$/m.test(names) || /android|emui|harmonyos/.test(versions)
  const isHuawei = /huawei|华为/.test(textOf(system?.brand, system?.deviceBrand)) || /emui|harmonyos/.test(versions)
  return isAndroid && isHuawei
}

/** One line for each. */
const textOf = (...texts: (string | undefined)[]): string => texts.join('\n').toLowerCase()
