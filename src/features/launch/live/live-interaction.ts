import type { Ref } from 'vue'

export type LiveInteraction = 'flower' | 'applause' | 'share'

export interface LiveInteractionController {
  flower(): Promise<boolean>
  applause(): Promise<boolean>
  openViewerShare(): void
  shareOpen: Readonly<Ref<boolean>>
}

interface LiveInteractionOptions {
  action: LiveInteraction
  loadController(): Promise<LiveInteractionController>
  /** Whether the room still wants the result. */
  isCurrent(): boolean
  showLoadFailure(action: LiveInteraction): void
}

/** The controller is loaded with the first flower; by then the room may have moved on. */
export async function runPremiereLiveInteractionAction(options: LiveInteractionOptions): Promise<boolean> {
  const { action, isCurrent } = options
  let controller: LiveInteractionController
  try {
    controller = await options.loadController()
  } catch {
    if (isCurrent()) options.showLoadFailure(action)
    return false
  }
  if (!isCurrent()) return false
  if (action !== 'share') return controller[action]()
  controller.openViewerShare()
  return controller.shareOpen.value
}
