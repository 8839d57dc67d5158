/*
 * Turns a pose's system into what the app is told about its phone: a fixed identity for that
 * system, joined with the status bar height and safe area insets of the pose itself.
 */
import type { SystemInformation } from '@/platform/shell'
import type { Pose } from './pose'

const IDENTITIES = {
  android: { family: 'app', osName: 'android', platform: 'android', brand: 'Posed', model: 'Stage 6' },
  ios: { family: 'app', osName: 'ios', platform: 'ios', brand: 'Apple', model: 'iPhone 15' },
  harmony: { family: 'app-harmony', osName: 'harmonyos', platform: 'harmonyos', brand: 'Posed', model: 'Pad 7' },
} as const satisfies Record<Pose['system'], SystemInformation>

export function describeSystem({ system, statusBarHeight, safeAreaInsets }: Pose): SystemInformation {
  return { ...IDENTITIES[system], statusBarHeight, safeAreaInsets }
}
