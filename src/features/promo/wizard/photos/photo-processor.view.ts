import type { ViewContext, ViewModule } from '@/platform/view-link'
import { answerPhoto, type PhotoAnswer } from './photo-answer.view'

export interface PhotoRequest {
  id: number
  /** A data address. */
  source: string
}
export interface PhotoWatched {
  request: PhotoRequest | null
}
export interface PhotoCalls {
  receivePhoto: { id: number } & PhotoAnswer
}

function openWorker(): Worker | undefined {
  if (typeof OffscreenCanvas === 'undefined') return undefined
  try {
    return new Worker(new URL('./photo-worker.view.ts', import.meta.url), { type: 'module' })
  } catch {
    // Some shells keep their pages where a worker may not be loaded from.
    return undefined
  }
}

/** Millions of pixels are drawn beside the page, so that it goes on answering. Older phones can only do it in place. */
export function promoPhotoProcessor({ call }: ViewContext<PhotoCalls>): ViewModule<PhotoWatched> {
  let worker: Worker | undefined

  function stop(): void {
    worker?.terminate()
    worker = undefined
  }

  function process({ id, source }: PhotoRequest): void {
    const answer = (given: PhotoAnswer) => call('receivePhoto', { id, ...given })
    const answerInPlace = () => void answerPhoto(source).then(answer)
    const own = openWorker()
    if (!own) return answerInPlace()
    own.addEventListener('message', ({ data }: MessageEvent<PhotoAnswer>) => answer(data))
    own.addEventListener('error', answerInPlace, { once: true })
    own.postMessage(source)
    worker = own
  }

  return {
    change(_, request) {
      stop()
      if (request) process(request)
    },
    destroy: stop,
  }
}
