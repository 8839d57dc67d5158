import { createUuid } from './random'
import { storage } from './storage'
import { nativePlatformName, readSystemInfo, readUserAgent } from './system-info'

export interface DeviceIdentity {
  /** The same for the life of the installation. */
  deviceId: string
  platform: 'harmony' | 'android' | 'ios' | 'unknown' | 'web'
  /** How the user recognises the device in the list of signed-in devices. */
  deviceLabel: string
}

export type OsName = 'HarmonyOS' | 'Android' | 'iOS' | 'Windows' | 'macOS' | 'Linux' | ''

const DEVICE_ID_KEY = 'lumo.auth.device-id'
const MAX_TEXT_LENGTH = 64
const MAX_LABEL_LENGTH = 119

export function readDeviceIdentity(): DeviceIdentity {
  const system = readSystemInfo()
  const label = buildDeviceLabel({
    userAgent: readUserAgent(),
    platform: system?.platform,
    osName: system?.osName,
    nativePlatform: nativePlatformName(),
    deviceModel: system?.deviceModel ?? system?.model,
    deviceBrand: system?.deviceBrand ?? system?.brand,
  })
  return { deviceId: readDeviceId(), ...label }
}

let unsavedDeviceId: string | undefined

/** A full storage must not keep anybody from signing in: the id then lasts as long as the app runs. */
function readDeviceId(): string {
  try {
    const stored = storage.get(DEVICE_ID_KEY)
    if (typeof stored === 'string' && stored) return stored
    unsavedDeviceId ??= createUuid()
    storage.set(DEVICE_ID_KEY, unsavedDeviceId)
  } catch {
    unsavedDeviceId ??= createUuid()
  }
  return unsavedDeviceId
}

export interface DeviceFacts {
  userAgent?: string
  platform?: string
  osName?: string
  nativePlatform?: 'harmony' | 'android' | 'ios'
  deviceModel?: string
  deviceBrand?: string
}

const OS_OF_NATIVE_PLATFORM = { harmony: 'HarmonyOS', android: 'Android', ios: 'iOS' } as const
const PLATFORM_OF_OS: Partial<Record<OsName, DeviceIdentity['platform']>> = {
  HarmonyOS: 'harmony',
  Android: 'android',
  iOS: 'ios',
}

export function buildDeviceLabel(facts: DeviceFacts): Pick<DeviceIdentity, 'platform' | 'deviceLabel'> {
  const os = osOf(facts)
  const suffix = os && ` · ${os}`
  if (facts.platform === 'web') return { platform: 'web', deviceLabel: browserOf(facts.userAgent ?? '') + suffix }
  const fullName = Array.from(deviceName(facts))
  const name = fullName
    .slice(0, MAX_LABEL_LENGTH - suffix.length)
    .join('')
    .trimEnd()
  return { platform: PLATFORM_OF_OS[os] ?? 'unknown', deviceLabel: `Tavlo App${name && ` · ${name}`}${suffix}` }
}

function osOf({ nativePlatform, osName, platform, userAgent }: DeviceFacts): OsName {
  if (nativePlatform) return OS_OF_NATIVE_PLATFORM[nativePlatform]
  return classifyOs(osName) || classifyOs(platform) || classifyOs(userAgent)
}

function deviceName({ deviceModel, deviceBrand }: DeviceFacts): string {
  const model = sanitizeDeviceText(deviceModel)
  const brand = sanitizeDeviceText(deviceBrand)
  return model && brand && !model.toLowerCase().startsWith(brand.toLowerCase()) ? `${brand} ${model}` : model
}

// The order matters: most systems and browsers also name the ones that they descend from.
const OS_PATTERNS: ReadonlyArray<[RegExp, OsName]> = [
  [/harmony/i, 'HarmonyOS'],
  [/android/i, 'Android'],
  [/ios|iphone|ipad|ipod/i, 'iOS'],
  [/windows|win32/i, 'Windows'],
  [/mac/i, 'macOS'],
  [/linux/i, 'Linux'],
]

const BROWSER_PATTERNS: ReadonlyArray<[RegExp, string]> = [
  [/(edg|edge|edga|edgios)\//i, 'Edge'],
  [/opr\//i, 'Opera'],
  [/(firefox|fxios)\//i, 'Firefox'],
  [/(chrome|crios)\//i, 'Chrome'],
  [/safari\//i, 'Safari'],
]

export function classifyOs(text: string | undefined): OsName {
  return OS_PATTERNS.find(([pattern]) => pattern.test(text ?? ''))?.[1] ?? ''
}

function browserOf(userAgent: string): string {
  return BROWSER_PATTERNS.find(([pattern]) => pattern.test(userAgent))?.[1] ?? '网页浏览器'
}

/** A model or brand as the system reports it, made fit to be shown. */
export function sanitizeDeviceText(text: string | undefined): string {
  // oxlint-disable-next-line no-control-regex -- some phones report texts with terminators in them
  const clean = (text ?? '').replace(/[\u0000-\u001f\u007f]/g, '').trim()
  if (/^(unknown|undefined|null)$/i.test(clean)) return ''
  return Array.from(clean).slice(0, MAX_TEXT_LENGTH).join('')
}
