import type { RootTab } from '@/lib/routes/root-tabs'

/** These two tabs have a light bar whenever they are the active one. */
const ACTIVE_IN_LIGHT_BAR = ['messages', 'profile']

export function tabIconPath(icon: RootTab['icon'], look: { isActive: boolean; isImmersive: boolean }): string {
  return `/static/root-tabs/${tabIconName(icon, look)}.svg`
}

function tabIconName(icon: RootTab['icon'], { isActive, isImmersive }: { isActive: boolean; isImmersive: boolean }) {
  if (icon === 'create') return 'create-off'
  const isLight = isActive ? ACTIVE_IN_LIGHT_BAR.includes(icon) : !isImmersive
  return `${icon}-${isLight ? 'light-' : ''}${isActive ? 'on' : 'off'}`
}
