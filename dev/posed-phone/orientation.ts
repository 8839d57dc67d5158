import type { OrientationModule } from '@/platform/shell'
import type { Pose } from './pose'
import type { Stage } from './stage'
import { turnCoordinates } from './turned-coordinates'

/** A turned phone has little room for keys. */
const TURNED_KEYBOARD_HEIGHT = 180

/**
 * Browsers refuse to turn, so the app's frame gets the size of a turned screen. It lies on its side where the window is
 * upright, as on a phone that is held so; elsewhere it stands in the middle.
 */
export function poseOrientation(pose: Pose, stage: Stage): OrientationModule {
  const style = document.head.appendChild(document.createElement('style'))
  const { statusBarHeight, safeAreaInsets, keyboardHeight } = pose
  let isFullScreen = false
  let isOnItsSide = false
  turnCoordinates(() => isOnItsSide)

  function turn(isLandscape: boolean): void {
    if (isLandscape === (style.textContent !== '')) return
    isOnItsSide = isLandscape && innerWidth < innerHeight
    style.textContent = isLandscape ? turnedFrame(isOnItsSide) : ''
    const { top, bottom } = safeAreaInsets
    const turnedInsets = { top: 0, right: top, bottom, left: top }
    Object.assign(
      pose,
      isLandscape
        ? { statusBarHeight: 0, safeAreaInsets: turnedInsets, keyboardHeight: TURNED_KEYBOARD_HEIGHT }
        : { statusBarHeight, safeAreaInsets, keyboardHeight },
    )
    window.dispatchEvent(new Event('resize'))
  }

  return {
    async lock(orientation) {
      if (pose.turning === 'fails') throw new Error('The screen stays as it is')
      if (pose.turning === 'works') turn(orientation === 'landscape-primary')
    },
    isFullScreen: () => isFullScreen,
    setFullScreen(isOn) {
      isFullScreen = isOn
      stage.showBars(!isOn)
    },
  }
}

function turnedFrame(isOnItsSide: boolean): string {
  const upright = document.querySelector<HTMLElement>('#app > *')
  const [width, height] = [upright?.offsetHeight ?? innerHeight, upright?.offsetWidth ?? innerWidth]
  const scale = Math.min(1, innerWidth / width, innerHeight / height)
  const place = isOnItsSide
    ? 'top: 0; left: 100%; transform: rotate(90deg)'
    : `top: calc(50% - ${(height * scale) / 2}px); left: calc(50% - ${(width * scale) / 2}px); transform: scale(${scale})`
  // The browser judges on the window which way a finger goes.
  const swipes = isOnItsSide ? '.video-card-pager { touch-action: pan-y !important }' : ''
  return `
    :root, body { background: #000 !important }
    #app > *, posed-phone {
      position: fixed !important; inset: auto !important; margin: 0 !important;
      width: ${width}px !important; height: ${height}px !important;
      transform-origin: 0 0 !important; ${place.replaceAll(';', ' !important;')} !important;
    }
    /* The window is still upright. */
    .app-frame { --u: 1px !important }
    #app > * { height: calc(${height}px - var(--posed-keyboard, 0px)) !important }
    ${swipes}`
}
