/*
 * Samples a screen's geometry until three readings in a row agree, and gives up after the time
 * limit. Only one preparation is alive at a time: `prepare` first ends the one before it.
 */
import { nextTick } from 'vue'
import { pause } from '@/lib/pause'

const SAMPLE_INTERVAL_MS = 32
const LIMIT_MS = 1500
const EQUAL_SAMPLES = 3

/** Waits until a screen stands still. `readGeometry` gives nothing while it can't be ready yet. */
export function createAgreementPreparation(readGeometry: () => Promise<number[] | undefined>) {
  let end: ((isReady: boolean) => void) | undefined

  async function sample(isOver: () => boolean): Promise<boolean> {
    const startedAt = performance.now()
    let reference: number[] | undefined
    let count = 0
    while (!isOver()) {
      await nextTick()
      const geometry = await readGeometry()
      // Compared with the first reading of the run, not the last one. Drifting by 0.8 px a sample,
      // the third reading is 1.6 px off and starts a new run at 1.
      const isStill = geometry !== undefined && reference !== undefined && isSameGeometry(reference, geometry)
      count = geometry ? (isStill ? count + 1 : 1) : 0
      if (!isStill) reference = geometry
      if (count >= EQUAL_SAMPLES) return true
      if (performance.now() - startedAt >= LIMIT_MS) return false
      await pause(SAMPLE_INTERVAL_MS)
    }
    return false
  }

  function cancel(): void {
    end?.(false)
    end = undefined
  }

  return {
    cancel,
    /** False when the screen kept moving, when it was cancelled, and when another preparation began. */
    prepare(): Promise<boolean> {
      cancel()
      return new Promise((resolve) => {
        let isOver = false
        const finish = (isReady: boolean): void => {
          isOver = true
          resolve(isReady)
        }
        end = finish
        // A failed reading counts as not ready. A result that comes after a cancel changes
        // nothing, since the promise has settled already.
        sample(() => isOver).then(finish, () => finish(false))
      })
    },
  }
}

function isSameGeometry(one: number[], other: number[]): boolean {
  // The length check comes first; differences of up to 1 px pass as equal.
  return one.length === other.length && one.every((value, index) => Math.abs(value - (other[index] ?? NaN)) <= 1)
}
