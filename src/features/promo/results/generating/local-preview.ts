import { createListeners } from '@/lib/listeners'

/** A video on the phone that was uploaded just now. */
export interface TrailerLocalPreview {
  assetId: string
  tempFilePath: string
  /** What it became on the server. */
  mediaId?: string
  generation?: number
  /** Called once, when nobody looks at the file any more. */
  release(): void
}

let offered: TrailerLocalPreview | undefined
const listeners = createListeners<[preview: TrailerLocalPreview]>()

/** Hands a video over to the page that follows it, whether that is open already or opens next. */
export function offerLocalPreview(preview: TrailerLocalPreview): void {
  offered?.release()
  offered = preview
  listeners.tell(preview)
}

/** The page that takes it gives it back. */
export function takeLocalPreview(assetId: string): TrailerLocalPreview | undefined {
  if (offered?.assetId !== assetId) return undefined
  const taken = offered
  offered = undefined
  return taken
}

export const onLocalPreview = listeners.add
