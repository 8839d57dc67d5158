/*
 * Draws the phone's own parts once from the pose, in a shadow tree at the end of the body, and
 * returns the handles that change them. These set custom properties, classes or a height, and the
 * stylesheet decides how that looks. The clock runs by itself from then on.
 */
import type { Pose } from './pose'
import stageStyle from './stage.css?inline'

/** What a phone draws around and over the app: status bar, splash, soft keyboard. */
export interface Stage {
  setInk(color: string): void
  closeSplash(): void
  /** The status bar and the line at the bottom. Full screen hides them. */
  showBars(isShown: boolean): void
  /** 0: not at all. */
  dim(share: number): void
  /** 0 closes it. */
  showKeyboard(height: number): void
}

const SIGNS = `
  <svg viewBox="0 0 18 12">
    <rect y="8" width="3" height="4" rx="1"/><rect x="5" y="5.5" width="3" height="6.5" rx="1"/>
    <rect x="10" y="3" width="3" height="9" rx="1"/><rect x="15" width="3" height="12" rx="1"/>
  </svg>
  <svg viewBox="0 0 16 12" class="waves">
    <path d="M1 4.2a10 10 0 0 1 14 0M3.6 7a6.2 6.2 0 0 1 8.8 0"/><circle cx="8" cy="10.2" r="1.5"/>
  </svg>
  <svg viewBox="0 0 27 12">
    <rect x=".5" y=".5" width="23" height="11" rx="3.5" class="battery"/>
    <rect x="2.5" y="2.5" width="15" height="7" rx="1.8"/><rect x="25" y="4" width="1.5" height="4" rx=".75"/>
  </svg>`

const KEY_ROWS = ['qwertyuiop', 'asdfghjkl', 'zxcvbnm']

export function drawStage(pose: Pose): Stage {
  const host = document.createElement('posed-phone')
  host.setAttribute('aria-hidden', 'true')
  // In a tree of its own, so that the app's styles and the tests' selectors don't reach it.
  const root = host.attachShadow({ mode: 'open' })
  root.innerHTML = `<style>${stageStyle}</style>
    <div class="${pose.system}">
      <div class="keyboard" style="height: ${pose.keyboardHeight}px">${drawKeys()}</div>
      <div class="splash"><img src="/static/app-startup/brand-logo.png" alt=""></div>
      <div class="status-bar" style="height: ${pose.statusBarHeight}px">
        <time></time><i class="camera"></i><span class="signs">${SIGNS}</span>
      </div>
      ${pose.safeAreaInsets.bottom > 0 ? '<i class="home-line"></i>' : ''}
    </div>`
  document.body.append(host)

  const find = (selector: string): HTMLElement | null => root.querySelector<HTMLElement>(selector)
  // Without the logo file the splash stays plain instead of showing a broken picture. Error events
  // of images don't bubble, so the listener is on the image.
  find('.splash img')?.addEventListener('error', (event) => (event.target as HTMLElement).remove())
  // Has to come before the clock is looked up: with the bar gone, find gives null and keepTime
  // stops at once.
  if (pose.statusBarHeight === 0) find('.status-bar')?.remove()
  keepTime(find('time'))

  return {
    setInk: (color) => host.style.setProperty('--ink', color),
    closeSplash() {
      const splash = find('.splash')
      splash?.classList.add('closing')
      // The splash stays 260 ms with its closing class before it goes. Later calls find nothing
      // and do nothing.
      setTimeout(() => splash?.remove(), 260)
    },
    dim: (share) => host.style.setProperty('--dimming', String(share)),
    showBars: (isShown) => host.classList.toggle('full-screen', !isShown),
    showKeyboard(height) {
      const keyboard = find('.keyboard')
      // At 0 the last height is kept and just the class goes, so the keys don't collapse while
      // closing.
      if (height > 0) keyboard?.style.setProperty('height', `${height}px`)
      keyboard?.classList.toggle('open', height > 0)
    },
  }
}

function drawKeys(): string {
  const rows = KEY_ROWS.map((letters) => Array.from(letters, (letter) => `<span>${letter}</span>`).join(''))
  const lastRow = '<span class="special">123</span><span class="space">空格</span><span class="special">换行</span>'
  return [...rows, lastRow].map((keys) => `<div>${keys}</div>`).join('')
}

function keepTime(clock: HTMLElement | null): void {
  if (!clock) return
  clock.textContent = new Date().toLocaleTimeString('zh-CN', { hour: '2-digit', minute: '2-digit', hour12: false })
  // Waits for the next full minute: 45 s into one, 60,000 - 45,000 leaves 15,000 ms. Measuring
  // anew each time keeps delays from adding up.
  setTimeout(() => keepTime(clock), 60_000 - (Date.now() % 60_000))
}
