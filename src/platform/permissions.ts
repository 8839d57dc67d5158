/*
 * Asks the phone's shell what the system allows, and keeps one shared flag for whether the app is
 * in front. Status reads and requests turn a missing shell part or a thrown error into a plain
 * answer, so callers need no error handling for them. The iOS reads check the platform first, and
 * the block is worked out from that status.
 */
import { shellModule, type PermissionAnswer, type PermissionName } from './shell'
import { readSystemInfo } from './system-info'

export type { PermissionAnswer, PermissionName }
export type IosPermissionStatus = 'authorized' | 'denied' | 'restricted'

let isForeground = true

export function setPermissionForeground(value: boolean): void {
  isForeground = value
}

export function isPermissionForeground(): boolean {
  // Both must hold: the flag is only as fresh as its last setter call, while the document is asked
  // each time.
  return isForeground && !document.hidden
}

export function isIosApp(): boolean {
  try {
    const { family = '', platform, osName } = readSystemInfo() ?? {}
    const isApp = /^app(-|$)/i.test(family)
    // The family must be "app" alone or go on with a hyphen, so "app-x" counts and "apple"
    // doesn't.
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
  // Undefined doesn't mean granted: it also stands for undecided, unreadable and not iOS.
  return status === 'authorized' ? undefined : status
}

/** Whether the system has said yes already, on any phone. */
export function isPermissionGranted(permission: PermissionName): boolean {
  try {
    return shellModule('permissions')?.status(permission) === 'authorized'
  } catch {
    return false
  }
}

/** Lets the system ask. "unknown" where it can't. */
export async function requestPermission(permission: PermissionName): Promise<PermissionAnswer> {
  try {
    return (await shellModule('permissions')?.request?.(permission)) ?? 'unknown'
  } catch {
    return 'unknown'
  }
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
