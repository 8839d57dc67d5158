import { ownerIdOf, works } from './catalogue/works'
import { findCreation } from './creation/creation-world'
import { manuscriptsOf } from './creation/stories/manuscripts'
import type { Person } from './people'
import { filmsOf } from './promo/films/films'
import type { World } from './world'

/**
 * Who has published a story or a promo video is a creator from then on. Reviews end by themselves, so it is looked up whenever
 * somebody asks. `Person.isCreator` tells who was one when the world began.
 */
export function isCreator(world: World, account: Person): boolean {
  if (account.isCreator || works.some((work) => ownerIdOf(work) === account.userId)) return true
  const creation = findCreation(world)
  if (!creation) return false
  const hasToldStory = manuscriptsOf(creation, account.userId).some(({ release }) => release)
  return hasToldStory || filmsOf({ creation, account }).some(({ releaseId }) => releaseId)
}
