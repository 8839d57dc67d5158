import { createListeners } from '@/lib/listeners'
import type { KeyboardModule } from '@/platform/shell'
import type { Pose } from './pose'
import type { Stage } from './stage'

export interface PosedKeyboard {
  module: KeyboardModule
  open(height?: number): void
  close(): void
  /** From now on it doesn't follow the focus. Tests share a document, and it would follow theirs. */
  takeAway(): void
}

const TEXT_FIELDS =
  'textarea, [contenteditable], input:not([type=checkbox], [type=radio], [type=range], [type=button], [type=file])'

/** A phone opens and closes its keyboard only after the focus has moved. */
const REACTION_MS = 80

/** Android and HarmonyOS shrink the app's window and report the height; iOS lies over the window and only reports. */
export function poseKeyboard(pose: Pose, stage: Stage): PosedKeyboard {
  const listeners = createListeners<[height: number]>()
  let shownHeight = 0

  function show(height: number): void {
    if (height === shownHeight) return
    shownHeight = height
    stage.showKeyboard(height)
    if (pose.system !== 'ios') shrinkWindow(height)
    listeners.tell(height)
  }

  let timer: ReturnType<typeof setTimeout> | undefined
  const taken = new AbortController()

  /** From one text field to the next the keyboard stays open. */
  function followFocus(): void {
    clearTimeout(timer)
    timer = setTimeout(() => show(isTextField(document.activeElement) ? pose.keyboardHeight : 0), REACTION_MS)
  }

  if (pose.keyboard === 'touch') {
    document.addEventListener('focusin', followFocus, taken)
    document.addEventListener('focusout', followFocus, taken)
  }

  return {
    module: {
      onHeight: listeners.add,
      hide() {
        const field = document.activeElement
        if (isTextField(field) && field instanceof HTMLElement) field.blur()
        if (pose.keyboard === 'called') show(0)
      },
    },
    open: (height = pose.keyboardHeight) => show(height),
    close: () => show(0),
    takeAway() {
      taken.abort()
      clearTimeout(timer)
    },
  }
}

function isTextField(element: Element | null): boolean {
  return element?.matches(TEXT_FIELDS) === true
}

function shrinkWindow(keyboardHeight: number): void {
  const app = document.querySelector<HTMLElement>('#app')
  if (app) app.style.height = keyboardHeight > 0 ? `calc(100% - ${keyboardHeight}px)` : ''
  // A turned screen has a height of its own.
  app?.style.setProperty('--posed-keyboard', `${keyboardHeight}px`)
  window.dispatchEvent(new Event('resize'))
}
