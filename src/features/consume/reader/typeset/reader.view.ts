/*
 * Links the page's view to one reader engine: each watched value that changes goes to the
 * operation of the same name, and the engine reports back through `call`.
 */
import type { ViewContext, ViewModule } from '@/platform/view-link'
import { createReaderEngine, type ReaderEngine } from './reader-engine.view'
import type { ReaderViewCalls, ReaderViewWatched } from './reader-view-records'

/** Sets the text of a chapter in the page's view, and turns its pages. */
export function readerView({ page, call }: ViewContext<ReaderViewCalls>): ViewModule<ReaderViewWatched> {
  let engine: ReaderEngine | undefined

  const operations: { [Name in keyof ReaderViewWatched]: (value: ReaderViewWatched[Name]) => void } = {
    update(ticket) {
      const host = page.find(ticket.id)
      // Made once, by the first ticket whose element is found. Until then every operation passes
      // without effect.
      if (host) engine ??= createReaderEngine(host, call)
      engine?.update(ticket)
    },
    updateSpeech: ({ mark }) => engine?.updateSpeech(mark),
    capturePosition: (requestId) => engine?.captureListeningPosition(requestId),
  }

  return { change: (name, value) => operations[name](value), destroy: () => engine?.destroy() }
}
