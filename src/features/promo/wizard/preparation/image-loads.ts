import { decodePersonImage } from '../../characters/person-media'
import type { PromoMediaRef } from '../../workbench/records/fields'
import { createPriorityPool, type Priority } from './priority-pool'
import type { PromoRenditionSize } from './preparation-types'

const AT_A_TIME = 3

export interface ImageOrder {
  medium: PromoMediaRef
  size: PromoRenditionSize
  read(): Promise<string>
  /** The screen that asked still wants it. */
  isWanted(): boolean
  priority: Priority
}

interface KeptImage {
  url: Promise<string>
  /** Of all who wait for it. */
  priorities: Set<Priority>
}

/** Nobody wanted the picture any more when its turn came. */
class StaleImageError extends Error {}

export const promoMediaKey = ({ media_version_ref, sha256, byte_count, role = '' }: PromoMediaRef): string =>
  JSON.stringify([media_version_ref, sha256, byte_count, role])

const keyOf = (medium: PromoMediaRef, size: PromoRenditionSize): string => JSON.stringify([promoMediaKey(medium), size])

/** Reads every picture once, for all who show it, and keeps those that can be shown. */
export function createImageLoads(guard: () => void) {
  const run = createPriorityPool(AT_A_TIME)
  const kept = new Map<string, KeptImage>()
  let generation = 0

  function start(key: string, { read, isWanted }: ImageOrder): KeptImage {
    const own = generation
    const priorities = new Set<Priority>()
    const task = async (): Promise<string> => {
      guard()
      if (own !== generation || !isWanted()) throw new StaleImageError('stale image')
      return decodePersonImage(await read())
    }
    const url = run(task, () => Math.max(...Array.from(priorities, (priority) => priority()))).catch(
      (error: unknown) => {
        if (kept.get(key) === image) kept.delete(key)
        throw error
      },
    )
    const image = { url, priorities }
    kept.set(key, image)
    return image
  }

  async function load(order: ImageOrder): Promise<string> {
    guard()
    const key = keyOf(order.medium, order.size)
    const image = kept.get(key) ?? start(key, order)
    image.priorities.add(order.priority)
    try {
      return await image.url
    } catch (error) {
      if (!(error instanceof StaleImageError) || !order.isWanted()) throw error
    } finally {
      image.priorities.delete(order.priority)
    }
    // The first to ask has left; this one still wants the picture.
    return load(order)
  }

  return {
    load,
    /** Takes a picture that was read earlier. */
    seed(medium: PromoMediaRef, size: PromoRenditionSize, url: string): void {
      kept.set(keyOf(medium, size), { url: Promise.resolve(url), priorities: new Set() })
    },
    clear(): void {
      generation += 1
      kept.clear()
    },
  }
}
