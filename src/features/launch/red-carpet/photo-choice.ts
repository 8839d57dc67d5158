/*
 * Lets a viewer pick a photo and give or withdraw consent, writing both to the shared core. A pick
 * needs consent first, and withdrawing it during a pick ends that pick.
 */
import type { GenerationCore } from './generation-core'
import { isPhotoUnderWay, type PhotoSource, type RedCarpetPhotoPicker } from './generation-state'

/** The photo that souvenirs are made of, and the consent to it. Neither changes while they are made. */
export function createPhotoChoice(picker: RedCarpetPhotoPicker, core: GenerationCore) {
  async function pick(source: PhotoSource): Promise<void> {
    if (!core.hasOwner() || !core.isVisible()) return
    // The phase from before the pick is kept, so that a cancelled or failed one goes back to it
    // with the earlier photo untouched.
    const { phase, consent } = core.state()
    if (!consent || phase === 'picking') return
    if (isPhotoUnderWay(core.state())) {
      core.change({ message: '请先确认或取消当前任务，再重新选择照片' })
      return
    }
    core.beginAction()
    picker.cancel()
    core.change({ phase: 'picking', message: '' })
    const isWanted = core.capture()
    const picked = await picker.pick(source)
    if (!isWanted()) return
    if (picked.kind === 'cancelled') core.change({ phase })
    else if (picked.kind === 'failed') core.change({ phase, message: picked.message })
    else {
      const { kind: _kind, ...photo } = picked
      // A new photo lets go of the old key and job, so nothing is looked up for it before it is
      // ordered.
      core.change({ phase: 'selected', photo, requestKey: null, job: null, message: '' })
    }
  }

  function setConsent(consent: boolean): void {
    if (!core.isCurrent() || !core.isVisible() || isPhotoUnderWay(core.state())) return
    const { phase, photo } = core.state()
    if (consent || phase !== 'picking') {
      core.change({ consent })
      return
    }
    core.beginAction()
    picker.cancel()
    core.change({ consent, phase: photo ? 'selected' : 'idle' })
  }

  return { pick, setConsent }
}
