import { whenLatePartsCome } from '../load-late-parts'
import type { EntryVideoWarmer, EpisodeHandoffPreparer } from './episode-handoff'

/** Nothing is got ready for the full player before the feed's own first picture. After an earlier tap, it loads all itself. */
export function createLateHandoffPreparer(entryVideo?: EntryVideoWarmer): EpisodeHandoffPreparer {
  let preparer: EpisodeHandoffPreparer | undefined
  whenLatePartsCome(({ createEpisodeHandoffPreparer }) => (preparer = createEpisodeHandoffPreparer(entryVideo)))
  return {
    update: (...facts) => preparer?.update(...facts),
    clear: () => preparer?.clear(),
    handoff: (...episode) => preparer?.handoff(...episode),
  }
}
