import { basename } from 'node:path'
import { BaseSequencer, type TestSpecification } from 'vitest/node'

/** Files that take a minute and more. When one of them begins last, all others wait for it. */
const LONG_ROADS = [
  'story-making',
  'story-by-speaking',
  'promo-creation',
  'premiere-evening',
  'promo-losses',
  'promo-persons',
  'drama-publishing',
  'create-tab-telling',
  'accessibility',
  'create-tab-breaks',
  'keyboard',
  'premiere-tickets',
  'premiere-together',
  'told-and-published',
  'interview-end',
  'promo-photos',
]

/** A fresh clone doesn't know yet how long each file takes. */
export class LongestFirst extends BaseSequencer {
  override async sort(files: TestSpecification[]): Promise<TestSpecification[]> {
    const placeOf = ({ moduleId }: TestSpecification): number => {
      const place = LONG_ROADS.indexOf(basename(moduleId, '.test.ts'))
      return place < 0 ? LONG_ROADS.length : place
    }
    return (await super.sort(files)).sort((a, b) => placeOf(a) - placeOf(b))
  }
}
