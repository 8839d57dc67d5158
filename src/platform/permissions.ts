import { shellModule, type PermissionName } from './shell'
import { readSystemInfo } from './system-info'

export type { PermissionName }
export type IosPermissionStatus = 'authorized' | 'denied' | 'restricted'

let isForeground = true

export function setPermissionForeground(value: boolean): void {
  isForeground = value
}

export function isPermissionForeground(): boolean {
  return isForeground && !document.hidden
}

export function isIosApp(): boolean {
  try {
    const { family = '', platform, osName } = readSystemInfo() ?? {}
    const isApp = /^app(-|$)/i.test(family)
    return isApp && [platform, osName].some((name) => name?.toLowerCase() === 'ios')
  } catch {
    return false
  }
}

/** Nothing while the system hasn't asked yet, and on every other phone. */
export function readIosPermissionStatus(permission: PermissionName): IosPermissionStatus | undefined {
  if (!isIosApp()) return undefined
  try {
    const status = shellModule('permissions')?.status(permission)
    return status === 'undecided' ? undefined : status
  } catch {
    return undefined
  }
}

export function permissionBlock(permission: PermissionName): 'denied' | 'restricted' | undefined {
  const status = readIosPermissionStatus(permission)
  return status === 'authorized' ? undefined : status
}

/** False when the settings could not be opened. */
export async function openPermissionSettings(): Promise<boolean> {
  const permissions = shellModule('permissions')
  if (!permissions) return false
  try {
    await permissions.openSettings()
    return true
  } catch {
    return false
  }
}
