import type { OrientationModule } from '@/platform/shell'
import type { Pose } from './pose'
import type { Stage } from './stage'

/**
 * Browsers refuse to turn, so the app's frame gets the size of a turned screen, made smaller where the window is narrower.
 */
export function poseOrientation(pose: Pose, stage: Stage): OrientationModule {
  const style = document.head.appendChild(document.createElement('style'))
  const { statusBarHeight, safeAreaInsets } = pose
  let isFullScreen = false

  function turn(isLandscape: boolean): void {
    if (isLandscape === (style.textContent !== '')) return
    style.textContent = isLandscape ? turnedFrame() : ''
    const { top, bottom } = safeAreaInsets
    const turnedInsets = { top: 0, right: top, bottom, left: top }
    Object.assign(
      pose,
      isLandscape ? { statusBarHeight: 0, safeAreaInsets: turnedInsets } : { statusBarHeight, safeAreaInsets },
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

function turnedFrame(): string {
  const upright = document.querySelector('#app > *')?.getBoundingClientRect()
  const [width, height] = [upright?.height ?? innerHeight, upright?.width ?? innerWidth]
  const scale = Math.min(1, innerWidth / width, innerHeight / height)
  return `
    :root, body { background: #000 !important }
    #app > * {
      position: absolute !important; inset: 50% auto auto 50% !important; margin: 0 !important;
      width: ${width}px !important; height: ${height}px !important;
      transform: translate(-50%, -50%) scale(${scale});
    }`
}
