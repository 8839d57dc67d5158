import type { StoryInfoCore } from './story-info-core'

/** Locks the page while its cover is worked on. */
export function createCoverLock(core: StoryInfoCore) {
  const works = new Set<{ isWanted: () => boolean }>()

  /** Call it also when something may no longer be wanted. */
  const update = (): void => void (core.state.isCoverBusy = [...works].some(({ isWanted }) => isWanted()))

  /** Until the work has ended, or as soon as nobody wants it any more. */
  async function hold<T>(isWanted: () => boolean, doWork: () => Promise<T>): Promise<T> {
    const work = { isWanted }
    works.add(work)
    core.writes += 1
    update()
    try {
      return await doWork()
    } finally {
      works.delete(work)
      update()
    }
  }

  return { hold, update }
}
