import { readFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { readStill } from '../films/films'
import type { Person } from '../people'
import type { World } from '../world'
import { sampleShelf, type ShelvedAsset } from './library-samples'

/** What a write was answered with. A repetition gets the same. */
export interface GivenAnswer {
  status: number
  body: unknown
}

export interface Shelf {
  /** The newest first. */
  assets: ShelvedAsset[]
  /** Grows with every write. */
  revision: number
  /** By the keys of their requests. */
  answers: Map<string, GivenAnswer>
  /** Writes that were taken, but not carried out yet. */
  waiting: Map<string, () => void>
}

export interface Libraries {
  shelves: Map<string, Shelf>
  /** Writes wait until this is over. */
  isHeld: boolean
}

// Kept with the world that it belongs to, which outlives an edit of these modules.
export function librariesOf(world: World): Libraries {
  const holder: World & { libraries?: Libraries } = world
  return (holder.libraries ??= { shelves: new Map(), isHeld: false })
}

/** Only creators have made something already. */
export function shelfOf(world: World, { userId, isCreator }: Person): Shelf {
  const { shelves } = librariesOf(world)
  const shelf = shelves.get(userId) ?? {
    assets: isCreator ? sampleShelf(userId) : [],
    revision: 1,
    answers: new Map(),
    waiting: new Map(),
  }
  shelves.set(userId, shelf)
  return shelf
}

// A `new URL()` would be rewritten to a web address in tests that pose a browser.
const PICTURES = join(dirname(fileURLToPath(import.meta.url)), 'pictures')

export function readThumbnail(picture: string): string {
  const bytes = readStill(picture) ?? readFileSync(join(PICTURES, `${picture}.jpg`))
  return `data:image/jpeg;base64,${Buffer.from(bytes).toString('base64')}`
}
